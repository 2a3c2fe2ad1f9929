// What a running admin server tells the world of its changes.
//
//     AdminServer server;
//     auto console = server.logOn(server.openSessionWithAllKeys("anna"));
//     ChangeFeed feed(server);
//     console->ask(…);
//     const auto packets = feed.packets(2);
//     const QStringList records = feed.records();
#pragma once

#include "messaging/nats_handles.h"

#include <QStringList>

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

class AdminServer;

class ChangeFeed {
public:
    // Returns when the server's packets reach it; what has happened before is left out.
    explicit ChangeFeed(AdminServer& server);

    // Waits for `count` packets, and gives those since the last call: more when their message had
    // more, fewer after 30 s. That none has come shows when the next one is the first.
    std::vector<gpb_server::ChangePacket> packets(size_t count);
    // The audit records of changes since the last call, each from "Request id: " to its end. A
    // request's records are written before it is answered.
    QStringList records();

    natsConnection* bus() const { return m_connection.get(); } // for other subjects

private:
    bool receive(std::vector<gpb_server::ChangePacket>& packets, int timeoutMs);

    AdminServer& m_server;
    NatsHandle<natsConnection, natsConnection_Destroy> m_connection;
    NatsHandle<natsSubscription, natsSubscription_Destroy> m_subscription;
    qsizetype m_recordsSeen = 0;
};
