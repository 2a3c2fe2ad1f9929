// Tells the dashboard service how the server's machine is doing: disk, memory and the load of each
// processor. It reports for as long as that service is online, except during a model update or a
// revert. Lives on the main thread, and never waits there.
#pragma once

#include "runtime/host/cpu_load.h"

#include <QFutureWatcher>
#include <QTimer>

class RestrictionManager;

class DashBoardManager : public QObject {
public:
    // `locks` must outlive the event loop. DashBoardClient already follows its service.
    DashBoardManager(const RestrictionManager& locks, QObject* parent,
                     std::chrono::milliseconds reportPeriod = std::chrono::seconds(30),
                     std::chrono::milliseconds samplePeriod = std::chrono::seconds(1));

private:
    enum class Model { AtRest, Updating, Unknown };

    static Model probeModel();
    void onServiceStatusChanged(bool online);
    void runReport();
    void onModelProbed();
    void sendServerData();

    const RestrictionManager& m_locks;
    QTimer m_reportTimer; // both run exactly while the service is online
    QTimer m_sampleTimer;
    CpuLoadSampler m_sampler;
    QList<quint32> m_cpuLoads;
    QList<quint32> m_reportedLoads; // as they were when the report was due
    QFutureWatcher<Model> m_probe;
};
