/*
 * Follows what a running admin server reports of its changes, on the message bus and in its audit
 * trail. The constructor subscribes, then logs on until the packet of its latest logon comes back,
 * which shows that the way is open. After that packets() collects messages through receive(), and
 * records() reads the trail anew and skips what it has counted before.
 */
#include "support/change_feed.h"

#include "proto/messages.h"
#include "runtime/names/nats_subjects.h"
#include "support/admin_requests.h"
#include "support/admin_server.h"

namespace {

void check(natsStatus status)
{
    if (status != NATS_OK)
        throw std::runtime_error(natsStatus_GetText(status));
}

} // namespace

ChangeFeed::ChangeFeed(AdminServer& server) : m_server(server)
{
    natsOptions* created = nullptr;
    check(natsOptions_Create(&created));
    // Owns the options from here on, so they are freed even when a check below throws.
    const NatsOptions options(created);
    check(natsOptions_SetURL(created, "tls://127.0.0.1:20022"));
    check(natsOptions_SkipServerVerification(created, true));
    check(natsOptions_SetTimeout(created, 30000));
    check(natsOptions_LoadCertificatesChain(created, qPrintable(natsServerCertificatePath()),
                                            qPrintable(natsServerKeyPath())));
    natsConnection* connection = nullptr;
    check(natsConnection_Connect(&connection, created));
    m_connection.reset(connection);
    natsSubscription* subscription = nullptr;
    check(natsConnection_SubscribeSync(&subscription, connection,
                                       nats_subjects::kServerChangePackets));
    m_subscription.reset(subscription);
    // Waits for the bus to reply, so it knows the subscription before the first logon is
    // announced.
    check(natsConnection_Flush(connection));

    // The server may still be connecting, and earlier packets may be on their way: logons are
    // announced until the latest of them has arrived.
    for (int attempt = 0; attempt < 10; ++attempt) {
        const QString key = server.openSession("feed");
        server.logOn(key);
        std::vector<gpb_server::ChangePacket> seen;
        while (receive(seen, 3000)) {
            // Packets from earlier attempts or other sessions don't match this key's hash; they
            // are read and dropped.
            if (seen.back().change_owner_session_key_hash() == sha256Hex(key).toStdString()) {
                // Called only to move m_recordsSeen past the records written so far.
                records();
                return;
            }
        }
    }
    throw std::runtime_error("the server publishes no change packets");
}

bool ChangeFeed::receive(std::vector<gpb_server::ChangePacket>& packets, int timeoutMs)
{
    natsMsg* received = nullptr;
    if (natsSubscription_NextMsg(&received, m_subscription.get(), timeoutMs) != NATS_OK)
        return false;
    const NatsMessage message(received);
    gpb_server::ChangeVectorResponse response;
    // An empty change list is an error too, so after true the caller may use back().
    if (!parseJsonIntoMessage({natsMsg_GetData(received), natsMsg_GetDataLength(received)},
                              response) ||
        response.change().empty())
        throw std::runtime_error("a message holds no change packets");
    packets.insert(packets.end(), response.change().begin(), response.change().end());
    return true;
}

std::vector<gpb_server::ChangePacket> ChangeFeed::packets(size_t count)
{
    std::vector<gpb_server::ChangePacket> packets;
    // The 30 s hold for each message, not for the whole wait. A message is added whole, so a count
    // of 2 may give 3.
    while (packets.size() < count && receive(packets, 30000)) {
    }
    return packets;
}

QStringList ChangeFeed::records()
{
    const QStringList fresh = changeRecordsIn(m_server.auditTrail()).mid(m_recordsSeen);
    m_recordsSeen += fresh.size();
    return fresh;
}
