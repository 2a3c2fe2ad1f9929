#include "transport/booster_prober.h"

#include "runtime/log.h"
#include "runtime/metrics.h"
#include "runtime/quit_flag.h"
#include "transport/trust/revocation_store.h"

#include <QCoreApplication>
#include <QThreadPool>
#include <QTimerEvent>

#include <condition_variable>
#include <mutex>

namespace ZT {

namespace {

constexpr quint16 kServerPortOffset = 2;
constexpr quint16 kBoosterPortOffset = 4;

int asTimerInterval(quint64 milliseconds)
{
    return int(std::min<quint64>(milliseconds, std::numeric_limits<int>::max()));
}

ConnectionOptions optionsFor(ConnectionOptions options, bool isServer)
{
    options.peerIsBooster = !isServer;
    options.sslErrorHandler = isServer ? verifyServerCertificate : verifyBoosterCertificate;
    if (!isServer)
        options.sslConfiguration.setCaCertificates(caForClients());
    return options;
}

bool answers(const BoosterServerStatus& server, quint16 portOffset,
             const ConnectionOptions& options)
{
    // Nothing would deliver a deleteLater on this thread.
    const std::unique_ptr<SslSocket> socket(
        SocketMan::getSocket(server.host, quint16(server.port + portOffset), options,
                             SslSocketMode::Usual, true)
            .release());
    if (socket)
        socket->abort();
    else
        Monitoring::Counter(
            "rejected_connections", "number of rejection connections",
            {{"upstream", fillText("%1:%2", server.host, server.port).toStdString()}})
            .increment();
    return socket != nullptr;
}

} // namespace

// One probe of every server, each on a thread of its own: a silent server holds up neither the
// others nor the rest of the process.
class BoosterServerProber::Pass {
public:
    explicit Pass(BoosterServerProber& prober)
        : m_prober(prober), m_settings(prober.m_settings), m_results(prober.unknownStatuses()),
          m_running(m_results.size())
    {
        const ConnectionOptions options = prober.m_connectionOptions();
        const QString currentHost = prober.m_currentServer.host.toLower();
        const std::lock_guard lock(m_mutex);
        m_pool.setMaxThreadCount(int(m_running));
        for (qsizetype i = 0; i < m_results.size(); ++i) {
            const BoosterServerStatus server = m_results.at(i);
            const bool isServer = server.host.toLower() == currentHost;
            m_pool.start([this, i, server, isServer, own = optionsFor(options, isServer)] {
                finish(i, probe(server, isServer, own));
            });
        }
        if (m_running == 0)
            report();
    }

    ~Pass()
    {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [this] { return m_running == 0; });
    }

    void giveUp()
    {
        const std::lock_guard lock(m_mutex);
        m_isGivenUp = true;
        m_changed.notify_all();
    }

    // Nothing when the pass was given up.
    std::optional<BoosterServerStatuses> results()
    {
        const std::lock_guard lock(m_mutex);
        return m_isGivenUp ? std::nullopt : std::optional(m_results);
    }

private:
    BoosterServerStatus probe(BoosterServerStatus server, bool isServer,
                              const ConnectionOptions& options)
    {
        const quint16 offset = isServer ? kServerPortOffset : kBoosterPortOffset;
        server.status = BoosterServerStatus::Unreachable;
        int attempts = 0;
        do {
            QElapsedTimer stopwatch;
            stopwatch.start();
            server.viaAlternatePort =
                m_settings.useAlternatePort && answers(server, offset, options);
            if (server.viaAlternatePort || (goesOnAfter(0) && answers(server, 0, options))) {
                server.status = BoosterServerStatus::Reachable;
                server.latencyMs = qint32(stopwatch.elapsed());
                break;
            }
        } while (++attempts < m_settings.maxAttempts && !QCoreApplication::closingDown() &&
                 !isQuitRequested() && goesOnAfter(m_settings.retryPauseMs));
        return server;
    }

    bool goesOnAfter(quint64 pauseMs)
    {
        std::unique_lock lock(m_mutex);
        return !m_changed.wait_for(lock, std::chrono::milliseconds(asTimerInterval(pauseMs)),
                                   [this] { return m_isGivenUp; });
    }

    void finish(qsizetype index, const BoosterServerStatus& result)
    {
        const std::lock_guard lock(m_mutex);
        m_results[index] = result;
        if (--m_running > 0)
            return;
        report();
        m_changed.notify_all();
    }

    void report()
    {
        QMetaObject::invokeMethod(
            &m_prober, [this] { m_prober.onProbeFinished(this); }, Qt::QueuedConnection);
    }

    BoosterServerProber& m_prober;
    const Settings m_settings;
    std::mutex m_mutex; // guards the next four
    std::condition_variable m_changed;
    BoosterServerStatuses m_results;
    qsizetype m_running;
    bool m_isGivenUp = false;
    QThreadPool m_pool; // last: its threads use the others
};

bool BoosterServerProber::Settings::operator==(const Settings& other) const
{
    const auto compared = [](const Settings& settings) {
        return std::tie(settings.servers, settings.probeIntervalMs, settings.reserved1,
                        settings.reserved2, settings.maxAttempts, settings.retryPauseMs);
    };
    return compared(*this) == compared(other);
}

BoosterServerProber::BoosterServerProber(Settings settings,
                                         std::function<ConnectionOptions()> connectionOptions,
                                         BoosterServerStatus currentServer, QObject* parent)
    : QObject(parent), m_connectionOptions(std::move(connectionOptions)),
      m_currentServer(std::move(currentServer)), m_settings(std::move(settings)),
      m_statuses(unknownStatuses())
{
    qRegisterMetaType<BoosterServerStatus>();
    qRegisterMetaType<BoosterServerStatuses>();
}

BoosterServerProber::~BoosterServerProber()
{
    for (const auto& pass : m_passes)
        pass->giveUp();
}

void BoosterServerProber::start()
{
    m_timer.start(asTimerInterval(m_settings.probeIntervalMs), Qt::CoarseTimer, this);
}

void BoosterServerProber::setProbeInterval(quint64 intervalMs)
{
    if (std::exchange(m_settings.probeIntervalMs, intervalMs) != intervalMs && m_timer.isActive())
        start();
}

void BoosterServerProber::checkAllServers()
{
    logMessage(kLogDebug, "Checking the status of all servers.");
    for (const auto& pass : m_passes)
        pass->giveUp();
    m_passes.push_back(std::make_unique<Pass>(*this));
}

void BoosterServerProber::markServerUnreachable(const BoosterServerStatus& server)
{
    if (const qsizetype index = m_statuses.indexOf(server); index >= 0)
        m_statuses[index].status = BoosterServerStatus::Unreachable;
}

void BoosterServerProber::timerEvent(QTimerEvent* event)
{
    if (event->timerId() != m_timer.timerId())
        QObject::timerEvent(event);
    else if (m_passes.empty())
        checkAllServers();
}

BoosterServerStatuses BoosterServerProber::unknownStatuses() const
{
    BoosterServerStatuses statuses;
    for (const auto& [host, port] : m_settings.servers)
        statuses.append({.host = host, .port = port});
    return statuses;
}

void BoosterServerProber::onProbeFinished(Pass* pass)
{
    const std::optional<BoosterServerStatuses> results = pass->results();
    std::erase_if(m_passes, [&](const auto& running) { return running.get() == pass; });
    if (!results)
        return;
    const BoosterServerStatuses old = std::exchange(m_statuses, *results);
    logMessage(kLogDebug, "Server status updated.");
    emit statusUpdated(*results, old);
}

} // namespace ZT
