// One of the companion's services as this process reaches it: host, port, base path and the shared
// secret that opens it. Any thread may call any of this.
//
//     NetworkReply reply = client.call({.verb = "GET", .path = "field_type/"});
//     client.callLater({.verb = "POST", .path = "auth_usernames", .body = "[]"}, this,
//     &Cache::onReply);
#pragma once

#include "rest/json.h"
#include "rest/network.h"
#include "transport/trust/cert_and_pkey.h"

#include <QSslConfiguration>

#include "zephtor/zt_gpb/ZTInventoryMessages.pb.h"

// The administrator for whom a request is made.
struct RestCaller {
    QString sessionKeyHash;
    QString userName;
};

struct RestCall {
    QByteArray verb;
    QString path; // below the base path, with its query; outside values go through encodeForUrl
    QByteArray body = {};
    QByteArray contentType = "application/json";
    CertAndPKey identity = {}; // presented as client certificate when it holds one
    RestCaller caller = {};
    QList<QNetworkReply::RawHeaderPair> headers = {};
    std::chrono::milliseconds timeout{0}; // 0: what the path usually needs
};

// For requests that only ask whether a service is there.
constexpr std::chrono::seconds kCheckTimeout{10};

// A value for one segment of a path or for a query: a text from outside can't reach another path.
QString encodeForUrl(const QString& value);

class RestClient : public QObject {
    Q_OBJECT
public:
    // The paths below an empty base path start at the host's root.
    RestClient(const QString& host, int port, const QString& basePath);

    QString host() const;
    int port() const;
    QString sharedSecret() const;
    // Host, port and secret as they belong together.
    gpb_server::DjangoServerData serverData() const;

    void setSharedSecret(const QString& secret);

    QUrl buildUrl(const QString& path) const;
    // With the service's secret, TLS settings and the time-out that the path needs.
    QNetworkRequest createRequest(const QString& path, const QByteArray& contentType,
                                  const CertAndPKey& identity = {}) const;

    NetworkReply call(const RestCall& call) const;
    template <typename Receiver, typename Callback>
    void callLater(const RestCall& call, Receiver* receiver, Callback callback) const
    {
        NetworkManager::instance().sendWithCallback(call.verb, requestFor(call), call.body,
                                                    receiver, callback);
    }
    // For those who don't want to know the outcome.
    void callAndForget(const RestCall& call) const;

    // The usual forms of the above.
    NetworkReply get(const QString& path, const CertAndPKey& identity = {}) const;
    NetworkReply blockingPostJson(const QString& path, const QVariant& value,
                                  const QList<QNetworkReply::RawHeaderPair>& headers = {}) const;
    NetworkReply blockingPostJsonMap(const QString& path, const QVariantMap& map) const;
    NetworkReply putJson(const QString& path, const QVariant& value,
                         const RestCaller& caller) const;
    template <typename Receiver, typename Callback>
    void getWithCallback(const QString& path, Receiver* receiver, Callback callback) const
    {
        callLater({.verb = "GET", .path = path}, receiver, callback);
    }
    template <typename Receiver, typename Callback>
    void postJsonWithCallback(const QString& path, Receiver* receiver, Callback callback,
                              const QVariant& value) const
    {
        callLater({.verb = "POST", .path = path, .body = toJsonBody(value)}, receiver, callback);
    }

    // Trusts what the process trusts, or only the pinned certificate when there is one.
    static QSslConfiguration tlsConfiguration(const CertAndPKey& identity = {});
    // A plain GET of any address; carries no secret and may be redirected to other hosts.
    static NetworkReply sendGet(QNetworkRequest request);

signals:
    // Emitted on the thread that made the change, after the change; `server` carries the secret.
    void configurationChanged(const gpb_server::DjangoServerData& server);

protected:
    struct Server {
        QString host;
        int port;
        QString secret;
        bool operator==(const Server&) const = default;
    };
    // Whether anything differed. Emits nothing.
    bool storeServer(const Server& server);

private:
    Server server() const;
    QUrl urlOf(const Server& server, const QString& path) const;
    QNetworkRequest requestFor(const RestCall& call) const;

    Server m_server; // guarded by one mutex for all clients
    const QString m_basePath;
};
