#include "transport/ssl_server.h"

#include "runtime/log.h"
#include "runtime/metrics.h"
#include "runtime/process/crash_handler.h"
#include "runtime/process/process_end.h"
#include "runtime/quit_flag.h"
#include "runtime/singleton.h"
#include "transport/worker_pool.h"

#include <QCoreApplication>
#include <QEventLoop>
#include <QTimerEvent>

#include <future>

#include <unistd.h>

namespace ZT {

namespace {

constexpr int kBacklog = 512;
constexpr int kRetryMs = 200;

void showListening(bool listening)
{
    static Monitoring::Gauge gauge("tcp_is_listening",
                                   "indicator showing if service is listening for new requests");
    gauge.set(listening);
}

} // namespace

class Acceptor::TcpServer : public QTcpServer {
public:
    explicit TcpServer(std::function<void(qintptr)> newSocket) : m_newSocket(std::move(newSocket))
    {
        setListenBacklogSize(kBacklog);
    }

    // Qt's own calls need a socket that listens.
    void setAccepting(bool accepting)
    {
        if (!isListening())
            return;
        if (accepting)
            resumeAccepting();
        else
            QTcpServer::pauseAccepting();
    }

protected:
    void incomingConnection(qintptr descriptor) override { m_newSocket(descriptor); }

private:
    const std::function<void(qintptr)> m_newSocket;
};

Acceptor::Acceptor(uint ioThreadCount, uint dedicatedHighPriorityIoThreadCount, SslSocketMode mode,
                   ZtFunctorBase* functor, QObject* parent)
    : QObject(parent), m_mode(mode), m_functor(functor),
      m_sslServer(new TcpServer([this](qintptr descriptor) { accept(descriptor, false); })),
      m_prioritySslServer(new TcpServer([this](qintptr descriptor) { accept(descriptor, true); })),
      m_ioThreads(ioThreadCount, dedicatedHighPriorityIoThreadCount, this),
      m_lastDescriptor(static_cast<qintptr>(WorkerThreadPool::raiseOpenFileLimit() / 4 * 3))
{
    connect(&m_ioThreads, &IOThreadMgr::sslConnectionRejected, this,
            &Acceptor::sslConnectionRejected);
    for (const auto* server : {m_sslServer.get(), m_prioritySslServer.get()})
        connect(server, &QTcpServer::acceptError, this, &Acceptor::waitForFiles);
    ConnectionPlace::setListener([this] {
        if (m_checkWanted.exchange(false))
            QMetaObject::invokeMethod(this, &Acceptor::checkNotifiers, Qt::QueuedConnection);
    });
}

Acceptor::~Acceptor()
{
    ConnectionPlace::setListener(nullptr);
}

bool Acceptor::listen(quint16 sslPort, quint16 highPriorityPort)
{
    const auto listenOn = [](TcpServer& server, quint16 port) {
        if (server.listen(QHostAddress::Any, port))
            return true;
        logMessage(kLogFatal, "Can't listen on port %1: %2", port, server.errorString());
        return false;
    };
    if (!listenOn(*m_sslServer, sslPort))
        return false;
    listenOn(*m_prioritySslServer, highPriorityPort);
    checkNotifiers();
    return true;
}

quint16 Acceptor::sslPort() const
{
    return m_sslServer->serverPort();
}

quint16 Acceptor::highPriorityPort() const
{
    return m_prioritySslServer->serverPort();
}

void Acceptor::accept(qintptr descriptor, bool highPriority)
{
    if (descriptor >= m_lastDescriptor)
        waitForFiles();
    if (highPriority) {
        logMessage(kLogTrace, "Incoming connection on dedicated high priority SSL port");
        m_ioThreads.assignSocket(AcceptedConnection(descriptor), {}, m_mode, true, m_functor);
        return;
    }
    logMessage(kLogTrace, "Incoming connection on SSL port");
    m_waiting.emplace_back(descriptor);
    checkNotifiers();
}

bool Acceptor::checkNotifiers()
{
    const auto hasRoom = [] {
        return static_cast<quint64>(ConnectionPlace::taken()) <
               SslServer::instance().maxConnections();
    };
    // Asked for before the count is read: a place that becomes free in between calls again.
    m_checkWanted = true;
    bool room = hasRoom();
    while (room && !m_paused && !m_waiting.empty()) {
        AcceptedConnection connection = std::move(m_waiting.front());
        m_waiting.pop_front();
        m_ioThreads.assignSocket(std::move(connection), {}, m_mode, false, m_functor);
        room = hasRoom();
    }
    if (room)
        m_checkWanted = false;
    const bool accepting = !m_paused && !m_filesTimer.isActive();
    m_prioritySslServer->setAccepting(accepting);
    m_sslServer->setAccepting(accepting && room);
    showListening(accepting && room);
    return room;
}

void Acceptor::pauseAccepting(bool pause)
{
    m_paused = pause;
    if (pause)
        m_pauseTimer.start(socketTimes().longestPause, this);
    else
        m_pauseTimer.stop();
    checkNotifiers();
}

// Downloads need files, too, and a new thread that gets none ends the process.
void Acceptor::waitForFiles()
{
    if (m_filesTimer.isActive())
        return;
    logMessage(kLogWarn, "Accepting no connections until enough files are free");
    m_filesTimer.start(kRetryMs, this);
    checkNotifiers();
}

// The system gives out the lowest free number.
bool Acceptor::hasFiles() const
{
    const int next = ::dup(static_cast<int>(m_sslServer->socketDescriptor()));
    if (next < 0)
        return false;
    ::close(next);
    return next < m_lastDescriptor;
}

void Acceptor::timerEvent(QTimerEvent* event)
{
    if (event->timerId() == m_filesTimer.timerId()) {
        if (!hasFiles())
            return;
        m_filesTimer.stop();
        checkNotifiers();
    } else if (event->timerId() == m_pauseTimer.timerId()) {
        m_pauseTimer.stop();
        if (isQuitRequested())
            return;
        logMessage(kLogWarn, "Nobody has ended the pause of new connections, accepting them again");
        pauseAccepting(false);
    } else {
        QObject::timerEvent(event);
    }
}

SslServer& SslServer::instance()
{
    static SslServer* const server = [] {
        auto* created = new SslServer;
        moveSingletonToMainThread(created);
        qAddPostRoutine([] { instance().shutdown(); });
        return created;
    }();
    return *server;
}

bool SslServer::init(uint ioThreadCount, uint dedicatedHighPriorityIoThreadCount,
                     std::unique_ptr<ZtFunctorBase> functor, quint16 sslPort,
                     quint16 highPriorityPort, SslSocketMode mode)
{
    if (!functor) {
        logMessage(kLogFatal, "Calling SslServer::init() with no functor set");
        return false;
    }
    endAcceptor();
    std::promise<bool> listening;
    std::future<bool> isListening = listening.get_future();
    m_functor = std::move(functor);
    m_thread = std::thread([=, this, listening = std::move(listening)]() mutable {
        QThread::currentThread()->setObjectName(QStringLiteral("Acceptor"));
        reportStackOverflowsOfThisThread();
        QEventLoop loop; // first: the acceptor's sockets need its dispatcher
        Acceptor acceptor(ioThreadCount, dedicatedHighPriorityIoThreadCount, mode, m_functor.get());
        connect(&acceptor, &Acceptor::sslConnectionRejected, &acceptor, [this] {
            ++m_rejectedConnections;
            emit sslConnectionRejected();
        });
        setAcceptor(&acceptor);
        listening.set_value(acceptor.listen(sslPort, highPriorityPort));
        loop.exec();
        setAcceptor(nullptr);
    });
    return isListening.get();
}

void SslServer::shutdown()
{
    endAcceptor();
    WorkerThreadPool::stop();
    if (isThreadLeftBehind())
        leaveThreadBehind(std::move(m_functor));
    m_functor.reset();
}

bool SslServer::pauseAccepting(bool pause)
{
    const std::lock_guard lock(m_mutex);
    if (pause)
        m_pausedAt = std::chrono::steady_clock::now();
    else
        m_pausedAt.reset();
    return m_acceptor &&
           QMetaObject::invokeMethod(
               m_acceptor, [acceptor = m_acceptor, pause] { acceptor->pauseAccepting(pause); },
               Qt::QueuedConnection);
}

std::chrono::milliseconds SslServer::pausedFor() const
{
    const std::lock_guard lock(m_mutex);
    if (!m_pausedAt)
        return {};
    return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() -
                                                                 *m_pausedAt);
}

const Acceptor* SslServer::acceptor() const
{
    const std::lock_guard lock(m_mutex);
    return m_acceptor;
}

void SslServer::setAcceptor(Acceptor* acceptor)
{
    const std::lock_guard lock(m_mutex);
    m_acceptor = acceptor;
}

void SslServer::endAcceptor()
{
    if (!m_thread.joinable())
        return;
    {
        const std::lock_guard lock(m_mutex);
        if (m_acceptor)
            QMetaObject::invokeMethod(
                m_acceptor, [] { QThread::currentThread()->quit(); }, Qt::QueuedConnection);
    }
    m_thread.join();
}

} // namespace ZT
