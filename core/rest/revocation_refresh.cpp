#include "rest/revocation_refresh.h"

#include "rest/clients.h"
#include "runtime/log.h"

#include <QtConcurrent>

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds kLastRetry = 900s;

CrlAnswer downloadCrl(const QUrl& address)
{
    QNetworkRequest request(address);
    if (address.isEmpty()) {
        // At the root of the host, below no service's path, and open to everybody.
        request.setUrl(AuthRestClient::instance().buildUrl({}).resolved(
            QUrl(QStringLiteral("/crl/ca_for_clients.crl"))));
        request.setSslConfiguration(RestClient::tlsConfiguration());
    }
    const NetworkReply reply = RestClient::sendGet(request);
    return {reply.body, reply.failed() ? reply.toString() : QString()};
}

} // namespace

void installCrlDownload()
{
    setCrlDownload(downloadCrl);
}

RevocationRefresh::RevocationRefresh(std::chrono::milliseconds firstRetry, QObject* parent)
    : QObject(parent), m_firstRetry(firstRetry), m_retryAfter(firstRetry)
{
    m_timer.setSingleShot(true);
    connect(&m_timer, &QTimer::timeout, this, &RevocationRefresh::refresh);
    connect(&m_running, &QFutureWatcher<bool>::finished, this, &RevocationRefresh::onFinished);
}

void RevocationRefresh::setCaForClients(const QList<QSslCertificate>& list)
{
    if (replaceCaForClients(list))
        refresh();
}

void RevocationRefresh::refresh()
{
    m_isWantedAgain = m_running.isRunning();
    if (!m_isWantedAgain)
        m_running.setFuture(
            QtConcurrent::run([] { return updateRevokedSerialNumbersAndCheckCA(); }));
}

void RevocationRefresh::onFinished()
{
    const bool success = m_running.result();
    if (success) {
        m_retryAfter = m_firstRetry;
        m_timer.start(crlRefreshInterval());
    } else {
        if (!hasRevocationLists())
            logMessage(
                kLogWarn,
                "No revocation list is loaded: revoked devices are accepted. Next try in %1 s",
                m_retryAfter.count() / 1000);
        m_timer.start(m_retryAfter);
        m_retryAfter = std::min(m_retryAfter * 2, kLastRetry);
    }
    emit finished(success);
    if (std::exchange(m_isWantedAgain, false))
        refresh();
}
