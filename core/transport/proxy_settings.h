// Proxies for outgoing connections: those that the operating system announces, with the user names
// and passwords that administrators have stored. The passwords lie encrypted in the settings store.
#pragma once

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QNetworkProxyFactory>

#include <optional>

// True unless switched off.
bool useSystemProxySettings();

// An empty list removes what is stored. False, after a line in the log, when the credentials can't
// be stored: the old ones stay.
[[nodiscard]] bool storeProxyConfig(const gpb_server::ProxyAuthentications& authentications);

// Both give what can be read; a key file that is missing, malformed or, for the second, the wrong
// one throws std::runtime_error. Old installations hold the list unencrypted: hence `decrypt`.
gpb_server::ProxyAuthentications loadProxyAuthentications(bool decrypt, bool* parsed = nullptr);
gpb_server::ProxyAuthentications loadProxyAuthenticationsWithKeyFile(const QString& path);
// For whoever writes the list anew: nothing when a list is stored that the key file doesn't open,
// or, without a key file, that isn't in the clear. Never throws.
std::optional<gpb_server::ProxyAuthentications>
readProxyAuthentications(const std::optional<QString>& keyFile);
// What is stored, or nothing after a line in the log: a server without its proxy's password still
// has most of its work to do.
gpb_server::ProxyAuthentications storedProxyAuthentications();

// For the whole process, from now on. `defaults` serve where nothing is stored. Credentials that
// can't be read are logged and done without.
void applyNetworkProxySettings(const gpb_server::ProxyAuthentications& defaults = {});

// Qt asks it on whatever thread opens a connection; the list never changes.
class SystemWideProxyFactory : public QNetworkProxyFactory {
public:
    explicit SystemWideProxyFactory(gpb_server::ProxyAuthentications authentications);

    QList<QNetworkProxy> queryProxy(const QNetworkProxyQuery& query) override;
    // The system's proxies as this query may use them: an HTTP proxy serves URLs, never a plain
    // socket.
    QList<QNetworkProxy> withCredentials(const QList<QNetworkProxy>& systemProxies,
                                         const QNetworkProxyQuery& query) const;

private:
    const gpb_server::ProxyAuthentications m_authentications;
};
