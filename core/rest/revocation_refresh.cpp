/*
 * Runs the updates of the revocation lists on one thread, which sleeps until the first refresh().
 * After success it waits for the store's interval, after failure for a growing pause, and a call
 * of refresh() cuts either short. The mutex guards only the two flags and is released during the
 * update, so callers don't wait for a download.
 */
#include "rest/revocation_refresh.h"

#include "rest/clients.h"
#include "runtime/clock.h"
#include "runtime/log.h"
#include "runtime/metrics.h"
#include "runtime/process/thread_name.h"
#include "runtime/try_again.h"

#include <QDeadlineTimer>

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds kLastRetry = 900s;
constexpr std::chrono::milliseconds kLeastPause = 1s; // any device can cause notices without end
constexpr std::chrono::milliseconds kLook = 1s;

CrlAnswer downloadCrl(const QUrl& address)
{
    QNetworkRequest request(address);
    if (address.isEmpty()) {
        // At the root of the host, below no service's path, and open to everybody.
        request.setUrl(AuthRestClient::instance().buildUrl({}).resolved(
            QUrl(QStringLiteral("/crl/ca_for_clients.crl"))));
        // Only this host is checked against the pinned certificate; other addresses keep Qt's
        // default TLS settings.
        request.setSslConfiguration(RestClient::tlsConfiguration());
    }
    const NetworkReply reply = RestClient::sendGet(request);
    // An empty error text means success.
    return {reply.body, reply.failed() ? reply.toString() : QString()};
}

void reportOutdatedLists()
{
    const QStringList outdated = outdatedRevocationLists();
    static Monitoring::Gauge gauge("outdated_revocation_lists",
                                   "revocation lists past their next update");
    // Set for zero too, so that the gauge falls back once the lists are current.
    gauge.set(double(outdated.size()));
    if (!outdated.isEmpty())
        logMessage(kLogWarn,
                   "The revocation lists of these CAs are outdated, and certificates that were "
                   "revoked since are accepted: %1",
                   outdated.join("; "));
}

} // namespace

void installCrlDownload()
{
    setCrlDownload(downloadCrl);
}

RevocationRefresh::RevocationRefresh(std::chrono::milliseconds firstRetry, QObject* parent)
    : QObject(parent), m_thread([this, firstRetry] { run(firstRetry); })
{}

RevocationRefresh::~RevocationRefresh()
{
    {
        // Without the lock the thread could test the flag just before it is set, miss the wake-up
        // and let join() hang.
        const std::lock_guard lock(m_mutex);
        m_isEnding = true;
    }
    m_wake.notify_one();
    m_thread.join();
}

void RevocationRefresh::setCaForClients(const QList<QSslCertificate>& list)
{
    if (replaceCaForClients(list))
        refresh();
}

void RevocationRefresh::refresh()
{
    const std::lock_guard lock(m_mutex);
    m_isWanted = true;
    m_wake.notify_one();
}

void RevocationRefresh::run(std::chrono::milliseconds firstRetry)
{
    const auto isCalled = [this] { return m_isWanted || m_isEnding; };
    nameThisThread("revocations");
    RetryPause retryPause(firstRetry, kLastRetry);
    std::unique_lock lock(m_mutex);
    m_wake.wait(lock, isCalled);
    while (!m_isEnding) {
        // Cleared before the update, not after it: a request that arrives meanwhile stays set and
        // starts another round.
        m_isWanted = false;
        lock.unlock();
        const bool success = updateRevokedSerialNumbersAndCheckCA();
        if (success)
            retryPause.reset();
        const std::chrono::milliseconds pause =
            success ? std::chrono::milliseconds(crlRefreshInterval()) : retryPause.next();
        // By two clocks: one may have been wrong, the other stands still while the machine sleeps.
        const QDateTime due = currentUtcDateTime().addMSecs(pause.count());
        const QDeadlineTimer end(pause);
        if (!success && !hasRevocationLists())
            logMessage(
                kLogWarn,
                "No revocation list is loaded: revoked devices are accepted. Next try in %1 s",
                pause.count() / 1000);
        reportOutdatedLists();
        // `this` is still valid here, as the destructor joins this thread first.
        QMetaObject::invokeMethod(
            this, [this, success] { emit finished(success); }, Qt::QueuedConnection);
        lock.lock();
        // Ends early only for the destructor; requests wait and merge into one round.
        m_wake.wait_for(lock, kLeastPause, [this] { return m_isEnding; });
        // The first clock to reach its end wins. The wait itself follows a steady clock, so it is
        // cut into steps of at most a second to notice a jump of the system time.
        while (!isCalled() && !end.hasExpired() && currentUtcDateTime() < due)
            m_wake.wait_for(lock, std::min(pause, kLook), isCalled);
    }
}
