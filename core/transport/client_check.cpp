#include "transport/client_check.h"

#include "runtime/log_throttle.h"
#include "transport/trust/certificates.h"
#include "transport/trust/revocation_store.h"

#include <QSslCertificate>
#include <QSslSocket>

#include <algorithm>

namespace {

constexpr std::chrono::hours kInterval{1};
constexpr size_t kTidyAbove = 1024;
constexpr size_t kMaxEntries = 8192;

} // namespace

SslErrorThrottle::Decision SslErrorThrottle::check(const QString& peer, const QString& errorText,
                                                   Time now)
{
    const std::lock_guard lock(m_mutex);
    makeRoom(now);
    const auto [place, isNew] = m_entries.try_emplace({peer, errorText}, Entry{now});
    Entry& entry = place->second;
    if (isNew)
        return {0, true};
    if (now - entry.lastReport < kInterval)
        return {++entry.suppressed, false};
    entry.lastReport = now;
    return {std::exchange(entry.suppressed, 0), true};
}

// A scan from many addresses within the hour costs the oldest entries.
void SslErrorThrottle::makeRoom(Time now)
{
    if (m_entries.size() <= kTidyAbove)
        return;
    std::erase_if(m_entries,
                  [&](const auto& item) { return now - item.second.lastReport >= kInterval; });
    if (m_entries.size() >= kMaxEntries)
        m_entries.erase(std::ranges::min_element(
            m_entries, {}, [](const auto& item) { return item.second.lastReport; }));
}

void reportSslErrors(const QString& peer, const QList<QSslError>& errors)
{
    static SslErrorThrottle throttle;
    for (const QSslError& error : errors) {
        const QString text = error.errorString();
        // Probes, and clients that have no certificate yet, are nothing to warn of.
        if (error.error() == QSslError::NoPeerCertificate) {
            logMessage(kLogDebug, "SSL Error with peer %1: %2", peer, text);
            continue;
        }
        const auto [suppressed, report] =
            throttle.check(peer, text, std::chrono::steady_clock::now());
        if (!report || suppressed == 0)
            logMessage(report ? kLogWarn : kLogDebug, "SSL Error with peer %1: %2", peer, text);
        else
            logMessage(kLogWarn, "SSL Error with peer %1: %2 (%3 more since the last report)", peer,
                       text, suppressed);
    }
}

int checkClientCertificate(const QString& peer, const QSslSocket& socket)
{
    const QSslCertificate certificate = socket.peerCertificate();
    if (isLogLevelEnabled(kLogDebug))
        logMessage(kLogDebug, "Checking CRL: contains %1 revoked serial numbers",
                   revokedSerialCount());
    int reasons = 0;
    if (isCertificateRevoked(certificate)) {
        ++reasons;
        static LogThrottle throttle;
        throttle.log(kLogInfo, "Serial number 0x%1 is in CRL, closing socket with peer %2",
                     certificate.serialNumber().replace(":", ""), peer);
    }
    if (!certificateNamesServiceHost(certificate)) {
        ++reasons;
        static LogThrottle throttle;
        throttle.log(
            kLogFatal,
            "Client certificate does not have an expected Subject Alternative Name, but %1, "
            "closing socket with peer %2",
            QStringList(certificate.subjectAlternativeNames().values()).join(", "), peer);
    }
    return reasons;
}
