// Decides on every tick which directory servers are due, has them extracted, publishes the result
// and tells the dashboard how each of them is. Everything runs on the main thread.
#pragma once

#include "command_line.h"

#include "admindb/directories/directory_servers.h"

#include <QTimer>

struct ServerRecords {
    std::vector<DB_LDAPServer> all;
    qint64 authServerId = 0; // the one that users log on with
    bool extractsFromAuthServer = false;

    bool isAuthenticationOnly(const DB_LDAPServer& server) const
    {
        return server.id == authServerId && !extractsFromAuthServer;
    }
    std::vector<DB_LDAPServer> forExtraction() const;
};

// Also deletes the working rows of servers that are no longer extracted from. Throws when the
// preferences or the servers can't be read.
ServerRecords fetchServerRecords(const ZT::DatabaseConnectionPtr& connection);

class LDAPTimer : public QTimer {
public:
    // Runs the first tick, in which every server is due. Needs no database: what is to be done at
    // the start waits for the first tick that has one.
    explicit LDAPTimer(const ImporterOptions& options);

private:
    void checkIfExtractionIsRequired();
    void finishStart();
    void deleteOrphans(const ZT::DatabaseConnectionPtr& connection);
    void tick(const ZT::DatabaseConnectionPtr& connection);
    bool isSelected(const DB_LDAPServer& server) const;

    const qint64 m_onlyServerId;
    bool m_deleteOrphans;
    bool m_hasStarted = false;
    bool m_isMoveNeeded = false; // outlives a tick that couldn't move
};
