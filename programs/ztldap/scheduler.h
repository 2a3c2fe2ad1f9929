// Decides on every tick which directory servers are due, has them extracted, publishes the result
// and tells the dashboard how each of them is. Everything runs on the main thread.
#pragma once

#include "command_line.h"

#include "admindb/directories/directory_servers.h"

#include <QTimer>

#include <map>
#include <set>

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

// Throws when the preferences or the servers can't be read.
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
    // These two give false when the tick has to end, since a status couldn't be stored.
    bool extract(const ZT::DatabaseConnectionPtr& connection, DB_LDAPServer& server);
    bool publish(const ZT::DatabaseConnectionPtr& connection, ServerRecords& servers);
    bool isSelected(const DB_LDAPServer& server) const;

    const qint64 m_onlyServerId;
    bool m_deleteOrphans;
    bool m_hasStarted = false;

    // These outlive a tick that couldn't move.
    bool m_isMoveNeeded = false;
    std::map<qint64, QDateTime> m_unpublished; // when each server was read that waits for the move
    int m_failedMoves = 0;                     // in a row
    QDeadlineTimer m_nextMove;

    // What the others have brought doesn't wait for any server but these.
    std::set<qint64> m_quickServers;
};
