/*
 * Turns a RestCall into a network request and hands it to the process-wide NetworkManager. Host,
 * port and secret may change at run time, so a request is built from one copy of them taken under
 * the mutex; the base path stays as constructed. createRequest() sets the common parts, then
 * requestFor() lays the call's own time-out, headers and caller over them, so the order of these
 * two matters. The short forms such as get() and putJson() only fill in a RestCall for call().
 */
#include "rest/rest_client.h"

#include "runtime/names/rest_keys.h"
#include "runtime/text.h"
#include "runtime/version.h"
#include "transport/trust/certificates.h"

#include <QCoreApplication>

#include <mutex>

using namespace std::chrono_literals;

namespace {

// Never held while emitting or calling out.
std::mutex& serverMutex()
{
    // Local to the function, so that it exists even for a client that is built before main()
    // starts.
    static std::mutex mutex;
    return mutex;
}

// How long an answer may take, by the beginning of the path. The last row is for all others.
struct RequestNeeds {
    // Compared with the path as the caller gives it, without the base path and with regard to
    // case.
    const char* path;
    std::chrono::milliseconds timeout;
    CallKind kind;
};
// The first match wins: a longer beginning must stand before a shorter one that covers it, and the
// empty one, which matches everything, must stay last.
constexpr RequestNeeds kRequests[] = {
    {"query/execute/", 10min, CallKind::Report},
    {"client/update_or_create/", 10min, CallKind::Slow},
    {"client/accept_certificate_signing_request", 10min, CallKind::Slow},
    {"revert_schema", 2h, CallKind::Slow}, // answers when the revert is done
    {"api/mdm_command/smart_groups", 10min, CallKind::Slow},
    {"android/emm/update_smart_groups/", 10min, CallKind::Slow},
    {"", kDefaultTransferTimeout, CallKind::Usual},
};

const RequestNeeds& needsOf(const QString& path)
{
    // The search leaves out the last row. Without a match find_if() returns its end, which is that
    // last row, so the reference is valid for any path: "field_type/" gets the default time-out.
    return *std::find_if(
        std::begin(kRequests), std::end(kRequests) - 1,
        [&](const RequestNeeds& request) { return path.startsWith(QLatin1String(request.path)); });
}

// A line break in a name would start a header of its own.
QByteArray headerValue(const QString& text)
{
    // simplified() also trims the ends and makes one space of each run of white space: "a\r\nb"
    // becomes "a b".
    return text.simplified().toUtf8();
}

void setUserAgent(QNetworkRequest& request)
{
    const QString name = QCoreApplication::applicationName();
    if (!name.isEmpty())
        request.setHeader(QNetworkRequest::UserAgentHeader,
                          fillText("%1/%2", name, versionToString(currentVersionInfo(), 3)));
}

} // namespace

QString encodeForUrl(const QString& value)
{
    // Letters, digits and "-._~" stay, the rest is encoded: "a/b?c" becomes "a%2Fb%3Fc". The
    // result is plain ASCII, so Latin-1 loses nothing.
    return QString::fromLatin1(QUrl::toPercentEncoding(value));
}

// Adds the slash that urlOf() relies on when it joins base path and path: "api" becomes "api/",
// while an empty one stays empty.
RestClient::RestClient(const QString& host, int port, const QString& basePath)
    : m_server{host, port, {}},
      m_basePath(basePath.isEmpty() || basePath.endsWith('/') ? basePath : basePath + '/')
{
    // Needed for configurationChanged() to reach receivers on other threads, where Qt has to copy
    // the argument into an event.
    qRegisterMetaType<gpb_server::DjangoServerData>("gpb_server::DjangoServerData");
}

// Returns a copy, so the mutex is free again before the caller uses it. Two calls may see two
// different servers; whoever needs fields that match takes them from one copy.
RestClient::Server RestClient::server() const
{
    const std::lock_guard lock(serverMutex());
    return m_server;
}

QString RestClient::host() const
{
    return server().host;
}
int RestClient::port() const
{
    return server().port;
}
QString RestClient::sharedSecret() const
{
    return server().secret;
}

gpb_server::DjangoServerData RestClient::serverData() const
{
    const Server current = server();
    gpb_server::DjangoServerData data;
    data.set_host(current.host.toStdString());
    data.set_server_ssl_port(current.port);
    data.set_shared_secret(current.secret.toStdString());
    return data;
}

void RestClient::setSharedSecret(const QString& secret)
{
    {
        // The inner block ends the lock before the signal goes out. A slot that asks for host()
        // would otherwise wait for a mutex its own thread holds.
        const std::lock_guard lock(serverMutex());
        if (m_server.secret == secret)
            return;
        m_server.secret = secret;
    }
    // Reads the server again, so after a change by another thread in between, the signal carries
    // that newer state.
    emit configurationChanged(serverData());
}

// Replaces the three fields in one step. After true it is up to the caller to emit
// configurationChanged().
bool RestClient::storeServer(const Server& server)
{
    const std::lock_guard lock(serverMutex());
    if (m_server == server)
        return false;
    m_server = server;
    return true;
}

QUrl RestClient::urlOf(const Server& server, const QString& path) const
{
    const bool isBareIPv6 = server.host.count(':') > 1 && !server.host.startsWith('[');
    return QUrl(fillText(isBareIPv6 ? "https://[%1]:%2/%3%4" : "https://%1:%2/%3%4", server.host,
                         server.port, m_basePath, path));
}

QUrl RestClient::buildUrl(const QString& path) const
{
    return urlOf(server(), path);
}

QNetworkRequest RestClient::createRequest(const QString& path, const QByteArray& contentType,
                                          const CertAndPKey& identity) const
{
    const Server current = server(); // in one piece: the secret is for this host only
    QNetworkRequest request(urlOf(current, path));
    setUserAgent(request);
    request.setRawHeader("Content-Type", contentType);
    request.setRawHeader(http_headers::kAcceptLanguage, http_headers::kAcceptLanguageEnglish);
    if (!current.secret.isEmpty())
        request.setRawHeader("Authorization", "Bearer " + headerValue(current.secret));
    // A redirect to another scheme, host or port fails instead of taking the secret there.
    request.setAttribute(QNetworkRequest::RedirectPolicyAttribute,
                         QNetworkRequest::SameOriginRedirectPolicy);
    const RequestNeeds& needs = needsOf(path);
    // Qt takes milliseconds as int; the longest row, two hours, is 7,200,000 and fits.
    request.setTransferTimeout(static_cast<int>(needs.timeout.count()));
    request.setAttribute(kCallKind, int(needs.kind));
    request.setSslConfiguration(tlsConfiguration(identity));
    return request;
}

QSslConfiguration RestClient::tlsConfiguration(const CertAndPKey& identity)
{
    QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
    const QSslCertificate pinned = pinnedRestCertificate();
    // Replaces the list of CAs rather than adding to it, so the system's CAs no longer count once
    // a certificate is pinned.
    if (!pinned.isNull())
        tls.setCaCertificates({pinned});
    if (!identity.certificate().isNull()) {
        tls.setLocalCertificateChain(identity.fullChain());
        tls.setPrivateKey(identity.key());
    }
    return tls;
}

QNetworkRequest RestClient::requestFor(const RestCall& call) const
{
    QNetworkRequest request = createRequest(call.path, call.contentType, call.identity);
    // Overrides the choice by path: a "query/execute/" call with 10 s here gives up after 10 s,
    // not 10 minutes.
    if (call.timeout.count() != 0)
        request.setTransferTimeout(static_cast<int>(call.timeout.count()));
    // setRawHeader() replaces a header of the same name, so a call can override the content type
    // or language set before.
    for (const auto& [name, value] : call.headers)
        request.setRawHeader(name, value);
    // Set after the call's own headers, so these can't replace the administrator given in
    // `caller`. A user name without a session hash isn't sent.
    if (!call.caller.sessionKeyHash.isEmpty()) {
        request.setRawHeader(http_headers::kZTAdminId, headerValue(call.caller.sessionKeyHash));
        request.setRawHeader(http_headers::kZTAdminName, headerValue(call.caller.userName));
    }
    return request;
}

NetworkReply RestClient::call(const RestCall& call) const
{
    return NetworkManager::instance().sendAndWait(call.verb, requestFor(call), call.body);
}

void RestClient::callAndForget(const RestCall& call) const
{
    NetworkManager::instance().send(call.verb, requestFor(call), call.body,
                                    new NetworkPrivate::NetworkReplyWrapper);
}

NetworkReply RestClient::get(const QString& path, const CertAndPKey& identity) const
{
    return call({.verb = "GET", .path = path, .identity = identity});
}

NetworkReply RestClient::blockingPostJson(const QString& path, const QVariant& value,
                                          const QList<QNetworkReply::RawHeaderPair>& headers) const
{
    return call({.verb = "POST", .path = path, .body = toJsonBody(value), .headers = headers});
}

NetworkReply RestClient::blockingPostJsonMap(const QString& path, const QVariantMap& map) const
{
    return blockingPostJson(path, map);
}

NetworkReply RestClient::putJson(const QString& path, const QVariant& value,
                                 const RestCaller& caller) const
{
    return call({.verb = "PUT", .path = path, .body = toJsonBody(value), .caller = caller});
}

NetworkReply RestClient::sendGet(QNetworkRequest request)
{
    setUserAgent(request);
    // Follows redirects from HTTP to HTTPS, but not from HTTPS back to HTTP.
    request.setAttribute(QNetworkRequest::RedirectPolicyAttribute,
                         QNetworkRequest::NoLessSafeRedirectPolicy);
    return NetworkManager::instance().sendAndWait("GET", request);
}
