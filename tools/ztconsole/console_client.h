// An administrator's console as the admin server sees it: one connection, one request after
// another, with blocking calls.
#pragma once

#include <QSslSocket>

#include <optional>

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

struct ConsoleAnswer {
    gpb_server::AdminAnswer frame;
    QByteArray data; // what followed the frame

    int result() const { return frame.result(); }
};

class ConsoleClient {
public:
    explicit ConsoleClient(const QString& sessionKey = {}) : m_sessionKey(sessionKey) {}

    // False when the server can't be reached or isn't vouched for by `authorities`;
    // socket().errorString() tells why.
    [[nodiscard]] bool connectTo(const QString& host, quint16 port,
                                 const QList<QSslCertificate>& authorities);

    // Nothing when the server ends the connection in place of an answer, or says nothing for five
    // minutes.
    std::optional<ConsoleAnswer> ask(gpb_server::AdminRequestType code,
                                     const QList<quint64>& fields = {},
                                     const QByteArray& data = {});
    std::optional<ConsoleAnswer> ask(const gpb_server::AdminRequest& request,
                                     const QByteArray& data = {});

    // For requests that have no ordinary answer.
    [[nodiscard]] bool send(gpb_server::AdminRequestType code, const QList<quint64>& fields);

    QSslSocket& socket() { return m_socket; }

private:
    gpb_server::AdminRequest makeRequest(gpb_server::AdminRequestType code,
                                         const QList<quint64>& fields) const;

    const QString m_sessionKey;
    QSslSocket m_socket;
};
