// One connection to a server of the message bus, from the attempt to its end.
#pragma once

#include "messaging/nats_handles.h"

#include <QByteArray>
#include <QStringList>

#include <chrono>
#include <functional>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace msg::nats {

struct ConnectionSettings {
    QStringList servers; // in order of preference, relays first, the main server last
    QByteArray name;
    QByteArray ca; // PEM texts
    QByteArray expectedHostName;
    QByteArray certificateChain;
    QByteArray privateKey;

    // The CA alone is taken over without a new connection.
    bool needsNewConnection(const ConnectionSettings& other) const;
};

// A connection with its stream context, which may be missing. Its end drains and closes the
// connection in the background.
//
// Most calls into the library wait while it writes to a server that doesn't read. The questions
// here don't.
class Session {
public:
    Session(natsConnection* connection, std::chrono::milliseconds drain);
    ~Session();

    natsConnection* connection() const { return m_connection; }
    jsCtx* jetStream() const { return m_jetStream; }
    bool isConnected() const
    {
        return natsConnection_Status(m_connection) == NATS_CONN_STATUS_CONNECTED;
    }
    const std::string& serverUrl() const { return m_serverUrl; } // empty when it can't be read
    const std::string& localIp() const { return m_localIp; }
    qint64 maxPayload() const { return m_maxPayload; } // bytes of one message

    // A subscription as the log names it; nothing for one that isn't between `begin` and `end`. The
    // library reports errors of subscriptions that it has freed already.
    struct SubscriptionName {
        QByteArray subject = {};
        qint64 id = 0;
    };
    SubscriptionName nameOf(const natsSubscription* subscription);

    void begin(natsSubscription* subscription); // made on this connection
    void end(natsSubscription* subscription);
    // The library may still be looking at a subscription that has ended: its memory goes only once
    // the server has answered, or with the connection. Waits for the server.
    void freeEnded();

private:
    natsConnection* const m_connection;
    const std::chrono::milliseconds m_drain;
    jsCtx* m_jetStream = nullptr;
    std::string m_serverUrl;
    std::string m_localIp;
    const qint64 m_maxPayload = natsConnection_GetMaxPayload(m_connection);
    std::mutex m_mutex;
    std::unordered_map<const natsSubscription*, SubscriptionName> m_names;
    std::vector<natsSubscription*> m_ended;
};

using SessionPtr = std::shared_ptr<Session>;

// For the end of the process: what was sent last is to arrive.
void waitForClosingSessions(std::chrono::milliseconds timeout);

// Whom the library tells how a connection fares, on threads of its own and also after its end.
struct ConnectionListener {
    natsErrHandler onError;
    natsConnectionHandler onClosed;
    natsConnectionHandler onStatus;
    void* closure;
};

struct ConnectResult {
    SessionPtr session; // null when it failed
    natsStatus status = NATS_ERR;
    QString reason = {};
};

// Connects to one server. Waits for it for `timeout` and a little longer, or until `isUnwanted`
// says that nobody needs the connection any more.
ConnectResult connectTo(const QString& server, const ConnectionSettings& settings,
                        std::chrono::milliseconds timeout, std::chrono::milliseconds drain,
                        const ConnectionListener& listener,
                        const std::function<bool()>& isUnwanted);

} // namespace msg::nats
