#include "transport/proxy_settings.h"

#include "proto/messages.h"
#include "runtime/log.h"
#include "runtime/names/setting_keys.h"
#include "runtime/settings.h"
#include "transport/crypto/database_key.h"

#include <QCoreApplication>
#include <QUrl>

#include <stdexcept>

namespace {

QNetworkProxy::ProxyType proxyTypeOf(const gpb_server::ProxyAuthentication& authentication)
{
    switch (authentication.protocol()) {
    case gpb_server::ProxyAuthentication::HTTPProtocol:
        return QNetworkProxy::HttpProxy;
    case gpb_server::ProxyAuthentication::SOCKSProtocol:
        return QNetworkProxy::Socks5Proxy;
    }
    return QNetworkProxy::NoProxy;
}

bool isHttpProxy(const QNetworkProxy& proxy)
{
    return proxy.type() == QNetworkProxy::HttpProxy ||
           proxy.type() == QNetworkProxy::HttpCachingProxy ||
           proxy.type() == QNetworkProxy::FtpCachingProxy;
}

// What ztxserver has holds for a program that has nothing of its own: consoles save the list there.
QVariant storedValue(QLatin1StringView key)
{
    const QVariant own = openApplicationSettings()->value(key);
    return own.isValid()
               ? own
               : createSettings(QSettings::SystemScope, "zephtor", "ztxserver")->value(key);
}

QByteArray storedProxyConfig()
{
    return storedValue(setting_keys::kProxyConfig).toByteArray();
}

gpb_server::ProxyAuthentications parse(const QByteArray& bytes, bool* parsed = nullptr)
{
    gpb_server::ProxyAuthentications authentications;
    const bool complete = readProtobufFromByteArray(authentications, bytes);
    if (parsed)
        *parsed = complete;
    return authentications;
}

// Empty, after a line in the log, when that fails.
QByteArray encryptedBytes(const gpb_server::ProxyAuthentications& authentications)
{
    try {
        return encryptUsingDBEncryptionKey(serializeToByteArray(authentications));
    } catch (const std::runtime_error& error) {
        logMessage(kLogFatal, "Cannot encrypt the proxy credentials: %1", error.what());
        return {};
    }
}

} // namespace

bool useSystemProxySettings()
{
    const QVariant stored = storedValue(setting_keys::kUseSystemProxySettings);
    return !stored.isValid() || stored.toBool();
}

bool storeProxyConfig(const gpb_server::ProxyAuthentications& authentications)
{
    const auto settings = openApplicationSettings();
    if (authentications.authentications().empty()) {
        settings->remove(setting_keys::kProxyConfig);
    } else {
        const QByteArray encrypted = encryptedBytes(authentications);
        if (encrypted.isEmpty())
            return false;
        settings->setValue(setting_keys::kProxyConfig, encrypted);
    }
    settings->sync();
    // Others' lines that can't be read are no reason to say that this wasn't written.
    if (settings->status() != QSettings::AccessError)
        return true;
    logMessage(kLogFatal, "Cannot write the proxy credentials to %1", settings->fileName());
    return false;
}

gpb_server::ProxyAuthentications loadProxyAuthentications(bool decrypt, bool* parsed)
{
    const QByteArray stored = storedProxyConfig();
    return parse(decrypt ? decryptUsingDBEncryptionKey(stored) : stored, parsed);
}

gpb_server::ProxyAuthentications loadProxyAuthenticationsWithKeyFile(const QString& path)
{
    return parse(decryptUsingDBEncryptionKeyFile(path, storedProxyConfig()));
}

std::optional<gpb_server::ProxyAuthentications>
readProxyAuthentications(const std::optional<QString>& keyFile)
try {
    if (storedProxyConfig().isEmpty())
        return gpb_server::ProxyAuthentications();
    const gpb_server::ProxyAuthentications list =
        keyFile ? loadProxyAuthenticationsWithKeyFile(*keyFile) : loadProxyAuthentications(false);
    // An empty list is never stored: random bytes have parsed, or some of them.
    if (list.authentications().empty() || !list.IsInitialized())
        return {};
    return list;
} catch (const std::runtime_error&) {
    return {};
}

gpb_server::ProxyAuthentications storedProxyAuthentications()
{
    try {
        bool parsed = false;
        gpb_server::ProxyAuthentications stored = loadProxyAuthentications(true, &parsed);
        if (parsed)
            return stored;
        logMessage(kLogFatal, "The stored proxy credentials are damaged, going on without them");
    } catch (const std::runtime_error& error) {
        logMessage(kLogFatal, "Cannot read the stored proxy credentials, going on without them: %1",
                   error.what());
    }
    return {};
}

void applyNetworkProxySettings(const gpb_server::ProxyAuthentications& defaults)
{
    const bool useSystem = useSystemProxySettings();
    logMessage(kLogInfo, "Network proxy will use system settings: %1", useSystem ? "YES" : "NO");
    if (!useSystem)
        return;
    gpb_server::ProxyAuthentications authentications = storedProxyAuthentications();
    if (authentications.authentications().empty())
        authentications = defaults;
    QNetworkProxyFactory::setApplicationProxyFactory(
        new SystemWideProxyFactory(std::move(authentications)));
}

SystemWideProxyFactory::SystemWideProxyFactory(gpb_server::ProxyAuthentications authentications)
    : m_authentications(std::move(authentications))
{}

QList<QNetworkProxy> SystemWideProxyFactory::queryProxy(const QNetworkProxyQuery& query)
{
    const QList<QNetworkProxy> systemProxies = systemProxyForQuery(query);
    logMessage(kLogTrace, "%1 sys proxies, checking network proxy query for url: %2",
               systemProxies.size(), query.url().toString(QUrl::RemoveUserInfo));
    return withCredentials(systemProxies, query);
}

QList<QNetworkProxy>
SystemWideProxyFactory::withCredentials(const QList<QNetworkProxy>& systemProxies,
                                        const QNetworkProxyQuery& query) const
{
    const auto& known = m_authentications.authentications();
    QList<QNetworkProxy> result;
    for (QNetworkProxy proxy : systemProxies) {
        if (isHttpProxy(proxy) && query.queryType() != QNetworkProxyQuery::UrlRequest)
            proxy = QNetworkProxy(QNetworkProxy::NoProxy);
        const auto match =
            std::find_if(known.begin(), known.end(), [&](const auto& authentication) {
                // Qt has made the system's small.
                return QString::fromStdString(authentication.hostname())
                               .compare(proxy.hostName(), Qt::CaseInsensitive) == 0 &&
                       authentication.port() == proxy.port() &&
                       proxyTypeOf(authentication) == proxy.type();
            });
        if (match != known.end()) {
            proxy.setUser(QString::fromStdString(match->username()));
            proxy.setPassword(QString::fromStdString(match->password()));
            logMessage(kLogTrace, "REPLACED PROXY for type %1, hostname: %2, will use user: %3",
                       proxy.type(), proxy.hostName(), proxy.user());
        }
        result.append(proxy);
    }
    return result;
}
