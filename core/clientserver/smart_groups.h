// The client server's smart groups: what requests may ask about them, and what keeps them up to
// date.
#pragma once

#include "clientserver/cache/cycle.h"
#include "runtime/ids.h"
#include "smartgroups/match_list.h"

#include <QObject>

#include <memory>

class SmartFilterSchedule;
class ZTServerApplication;

namespace gpb_server {
class ClientIdentitySet;
class Preferences;
} // namespace gpb_server

// Any thread may call these two; neither asks the database.
QList<SmartFilterMatch> fetchSmartFilterMatchesByUCGID(ucgid_t client);
// For the next pass.
void addIdentitiesForClient(ucgid_t client, const gpb_server::ClientIdentitySet& identities);

// One in a process, on the main thread, as a child of the application. It takes part in the cycles
// of the server's cache by itself.
class SmartGroupService : public QObject, private CycleStep {
public:
    // Once the inventory service has answered and gPrefs are set, before the first cycle.
    explicit SmartGroupService(ZTServerApplication& application);
    ~SmartGroupService() override;

    // After the first cycle. False when the server mustn't serve: what the groups need hasn't been
    // answered, or the process has been asked to end.
    [[nodiscard]] bool evaluateAtStart();
    // From now on the admin server may ask for refreshes.
    void serveRefreshes();
    void applyPreferences(const gpb_server::Preferences& preferences);

    // Every second, outside any transaction.
    void check(bool hasExchanged);

private:
    bool readModel(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle) override;

    ZTServerApplication& m_application;
    const std::unique_ptr<SmartFilterSchedule> m_schedule;
};
