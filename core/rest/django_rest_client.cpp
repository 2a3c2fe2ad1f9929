/*
 * Finds out whether a REST service is reachable by requesting "field_type/" again and again, and
 * announces each change. configure stores the server on the caller's thread and leaves starting or
 * stopping the checks to the object's thread, through queued signals. There each answer sets the
 * online state and arms a single-shot timer for the next check. A follower copies configuration
 * and state from its source through signals.
 */
#include "rest/django_rest_client.h"

#include "rest/token_renewal.h"
#include "runtime/log.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

using namespace std::chrono_literals;

namespace {

constexpr auto kOfflinePeriod = 5s;
constexpr auto kOnlinePeriod = 30s;

} // namespace

DjangoRestClient::DjangoRestClient(const QString& host, int port, const QString& basePath)
    : RestClient(host, port, basePath), m_checkTimer(this)
{
    m_checkTimer.setSingleShot(true);
    connect(&m_checkTimer, &QTimer::timeout, this, &DjangoRestClient::slotCheckOnline);
    // A QTimer may be started and stopped only on its own thread, while configure may run on
    // another. The queued connection moves the call there.
    connect(this, &DjangoRestClient::stopTimerLater, this, &DjangoRestClient::stopChecking,
            Qt::QueuedConnection);
    connect(this, &DjangoRestClient::checkOnlineLater, this, &DjangoRestClient::startChecking,
            Qt::QueuedConnection);
}

void DjangoRestClient::configure(const QString& host, int port, const QString& secret, bool check)
{
    if (storeServer({host, port, secret})) {
        // Raised before the announcements, so that an answer still to come from the former server
        // no longer matches and is dropped.
        ++m_generation;
        m_online = false;
        logMessage(kLogDebug, "%1 configuration changed to %2:%3", metaObject()->className(), host,
                   port);
        emit configurationChanged(serverData());
        emit statusChanged(false);
    }
    if (check)
        emit checkOnlineLater();
    else
        emit stopTimerLater();
}

void DjangoRestClient::configureFromPreferences(const gpb_server::Preferences& preferences,
                                                bool check)
{
    configure(preferences.inventorysettings(), check);
}

void DjangoRestClient::configure(const gpb_server::DjangoServerData& server, bool check)
{
    configure(QString::fromStdString(server.host()), server.server_ssl_port(),
              server.has_shared_secret() ? QString::fromStdString(server.shared_secret())
                                         : sharedSecret(),
              check);
}

void DjangoRestClient::connectStatusChanged(DjangoRestClient& follower, DjangoRestClient& source)
{
    auto follow = [&follower, &source] {
        follower.configure(source.serverData(), false);
        // Last: a new configuration has made the follower offline, and the source may have nothing
        // new to announce.
        follower.setOnline(source.isOnline());
    };
    // In configure the source emits configurationChanged before statusChanged, and its online
    // state is already false by then. The follower thus takes over the new server first and copies
    // the offline state with it.
    connect(&source, &DjangoRestClient::statusChanged, &follower, &DjangoRestClient::setOnline);
    connect(&source, &DjangoRestClient::configurationChanged, &follower, follow);
    follow();
}

void DjangoRestClient::setOnline(bool online)
{
    // Exchanging in one step lets only one of two threads that set the same new value announce it.
    if (m_online.exchange(online) != online)
        emit statusChanged(online);
}

void DjangoRestClient::startChecking()
{
    m_isChecking = true;
    slotCheckOnline();
}

void DjangoRestClient::stopChecking()
{
    m_isChecking = false;
    m_checkTimer.stop();
}

void DjangoRestClient::slotCheckOnline()
{
    const int generation = m_generation;
    // Allows one check at a time for each configuration. If a check for generation 3 is under way
    // and configure makes it 4, a new request goes out at once. The late answer for 3 then returns
    // early and leaves m_checkedGeneration at 4.
    if (m_checkedGeneration == generation)
        return;
    m_checkedGeneration = generation;
    const RestCall check{.verb = "GET", .path = "field_type/", .timeout = kCheckTimeout};
    callLater(check, this, [this, generation](const NetworkReply& reply) {
        if (generation != m_generation)
            return;
        m_checkedGeneration = -1;
        setOnline(!reply.failed());
        if (isRefusalOfToken(reply.status))
            renewTokenSoon();
        // The pause counts from the answer: 30 seconds after a success, 5 after a failure. If
        // stopChecking ran in the meantime, the answer still counts but no further check follows.
        if (m_isChecking)
            m_checkTimer.start(isOnline() ? kOnlinePeriod : kOfflinePeriod);
        if (isOnline())
            onServiceAnswered();
    });
}
