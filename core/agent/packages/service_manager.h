// Starts and stops units of systemd and makes sure that it has worked. Every call waits, for up to
// three tries; failures are logged. The client daemon itself starts and stops nothing, and
// succeeds.
#pragma once

#include "runtime/process/process_executor.h"

#include <chrono>

enum class ServiceActiveState { Active, Activating, Deactivating, Inactive, Failed, Unknown };
enum class ExpectedServiceState { Running, Stopping, Stopped };

struct ServiceControl {
    QString systemctl = QStringLiteral("/bin/systemctl");
    int statusMs = 5000;
    int commandMs = 30000;
    int firstRetryMs = 5000; // then twice as long
    QString systemdRun = QStringLiteral("/usr/bin/systemd-run");
};

class ServiceManager {
public:
    explicit ServiceManager(const QStringList& units, const ServiceControl& control = {});

    // Whether all units are in that state afterwards; false without any unit. One that isn't
    // installed counts as stopped.
    [[nodiscard]] bool start() const;
    [[nodiscard]] bool stop() const;
    [[nodiscard]] bool restart() const { return stop() && start(); }

    // Has systemd start the units after that time, whatever becomes of this process, unless it is
    // called off. Doesn't try again.
    void startLater(std::chrono::seconds delay) const;
    void callOffLateStart() const;

    [[nodiscard]] bool verify(ExpectedServiceState expected) const;
    ServiceActiveState activeState(const QString& unit) const;

private:
    struct Change;

    ProcessOutcome runSystemctl(const QStringList& arguments, int timeoutMs) const;
    bool changeAll(const Change& change) const;
    bool changeOne(const Change& change, const QString& unit) const;

    const QStringList m_units;
    const ServiceControl m_control;
};
