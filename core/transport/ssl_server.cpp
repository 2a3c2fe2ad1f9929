/*
 * Accepts clients on two ports in a thread of its own and passes them to the IO threads. A
 * descriptor goes from TcpServer into the Entrance of its port, and from there, once admitted, to
 * m_ioThreads. New connections, the Entrance's callback, pauses and the timers lead to
 * checkNotifiers, which lets in who may enter and decides whether the ports accept. SslServer
 * starts and joins that thread, and reaches the acceptor through m_acceptor, under the mutex and
 * by queued calls.
 */
#include "transport/ssl_server.h"

#include "runtime/log.h"
#include "runtime/metrics.h"
#include "runtime/process/crash_handler.h"
#include "runtime/process/process_end.h"
#include "runtime/process/thread_name.h"
#include "runtime/quit_flag.h"
#include "runtime/singleton.h"
#include "transport/farewell.h"
#include "transport/worker_pool.h"

#include <QCoreApplication>
#include <QEventLoop>
#include <QTimerEvent>

#include <future>
#include <limits>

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

// The last member puts the bound at three quarters of the files: 1024 gives 1024 / 4 * 3 = 768,
// and the rest stays free for everything else.
Acceptor::Acceptor(uint ioThreadCount, uint dedicatedHighPriorityIoThreadCount, SslSocketMode mode,
                   ZtFunctorBase* functor, QObject* parent)
    : QObject(parent), m_mode(mode), m_functor(functor), m_normal(makePort(false)),
      m_priority(makePort(true)),
      m_ioThreads(ioThreadCount, dedicatedHighPriorityIoThreadCount, this),
      m_lastDescriptor(static_cast<qintptr>(WorkerThreadPool::raiseOpenFileLimit() / 4 * 3))
{
    connect(&m_ioThreads, &IOThreadMgr::sslConnectionRejected, this,
            &Acceptor::sslConnectionRejected);
}

Acceptor::~Acceptor()
{
    for (const Port* port : {&m_normal, &m_priority})
        port->entrance->close();
}

Acceptor::Port Acceptor::makePort(bool highPriority)
{
    // Runs before m_normal and m_priority exist. The lambda therefore keeps the flag and picks the
    // port at each call; a reference to the local one would dangle.
    Port port{highPriority, std::make_unique<TcpServer>([this, highPriority](qintptr descriptor) {
                  accept(highPriority ? m_priority : m_normal, descriptor);
              }),
              std::make_shared<Entrance>([this] {
                  // Queued, so that checkNotifiers runs on the acceptor's thread and never inside
                  // the Entrance's own call.
                  QMetaObject::invokeMethod(this, &Acceptor::checkNotifiers, Qt::QueuedConnection);
              })};
    connect(port.server.get(), &QTcpServer::acceptError, this, &Acceptor::waitForFiles);
    return port;
}

bool Acceptor::listen(quint16 sslPort, quint16 highPriorityPort)
{
    const auto listenOn = [](TcpServer& server, quint16 port) {
        if (server.listen(QHostAddress::Any, port))
            return true;
        logMessage(kLogFatal, "Can't listen on port %1: %2", port, server.errorString());
        return false;
    };
    if (!listenOn(*m_normal.server, sslPort))
        return false;
    listenOn(*m_priority.server, highPriorityPort);
    checkNotifiers();
    return true;
}

quint16 Acceptor::sslPort() const
{
    return m_normal.server->serverPort();
}

quint16 Acceptor::highPriorityPort() const
{
    return m_priority.server->serverPort();
}

void Acceptor::accept(Port& port, qintptr descriptor)
{
    logMessage(kLogTrace, port.highPriority
                              ? "Incoming connection on dedicated high priority SSL port"
                              : "Incoming connection on SSL port");
    port.entrance->add(AcceptedConnection(descriptor));
    // With a bound of 768, each port may keep 192 waiting; one more and turnAway is called.
    if (port.entrance->waiting() > static_cast<size_t>(m_lastDescriptor) / 4)
        port.entrance->turnAway();
    if (descriptor >= m_lastDescriptor) {
        // Whoever waits is the first to go when files run short.
        Entrance& longer = *std::max(m_normal.entrance, m_priority.entrance,
                                     [](auto& a, auto& b) { return a->waiting() < b->waiting(); });
        // The newcomer is counted too: when neither port has more than one waiting, the files are
        // in other hands, and only a pause helps. At a tie std::max picks the normal port.
        if (longer.waiting() > 1)
            longer.turnAway();
        else
            waitForFiles();
    }
    checkNotifiers();
}

void Acceptor::letIn(Port& port, quint64 mostServed)
{
    while (auto admitted = port.entrance->next(mostServed))
        m_ioThreads.assignSocket(std::move(admitted->first), std::move(admitted->second), m_mode,
                                 port.highPriority, m_functor);
}

bool Acceptor::checkNotifiers()
{
    const quint64 mostServed = SslServer::instance().maxConnections();
    if (!m_paused) {
        letIn(m_priority, std::numeric_limits<quint64>::max());
        letIn(m_normal, mostServed);
    }
    // A full normal port still accepts, and newcomers wait in its Entrance; only the gauge and the
    // return value show it. While files are short, those who already wait are still let in.
    const bool accepting = !m_paused && !m_filesTimer.isActive();
    m_priority.server->setAccepting(accepting);
    m_normal.server->setAccepting(accepting);
    const bool room = !m_normal.entrance->isFull(mostServed);
    showListening(accepting && room);
    return room;
}

void Acceptor::pauseAccepting(bool pause)
{
    // A second pause doesn't start the timer again: asked for at minute 0 and at minute 5, it
    // still ends at minute 10.
    if (!pause)
        m_pauseTimer.stop();
    else if (!m_paused)
        m_pauseTimer.start(socketTimes().longestPause, this);
    m_paused = pause;
    checkNotifiers();
}

// Downloads need files, too, and a new thread that gets none ends the process.
void Acceptor::waitForFiles()
{
    // Further calls neither repeat the log line nor put off the next look at the files.
    if (m_filesTimer.isActive())
        return;
    logMessage(kLogWarn, "Accepting no connections until enough files are free");
    // Started before checkNotifiers, which reads from this timer whether to accept.
    m_filesTimer.start(kRetryMs, this);
    checkNotifiers();
}

// The system gives out the lowest free number.
bool Acceptor::hasFiles() const
{
    // The copy is made only to see its number, which is held against the same bound as in accept:
    // 700 of 768 will do. No copy at all means that no file is left.
    const int next = ::dup(static_cast<int>(m_normal.server->socketDescriptor()));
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
        showListening(false);
        return created;
    }();
    return *server;
}

bool SslServer::init(uint ioThreadCount, uint dedicatedHighPriorityIoThreadCount,
                     std::unique_ptr<ZtFunctorBase> functor, quint16 sslPort,
                     quint16 highPriorityPort, SslSocketMode mode)
{
    // Refused before endAcceptor, so that a running acceptor stays as it is.
    if (!functor) {
        logMessage(kLogFatal, "Calling SslServer::init() with no functor set");
        return false;
    }
    // The old acceptor's threads call the old functor, so they must be gone before it is replaced.
    endAcceptor();
    std::promise<bool> listening;
    std::future<bool> isListening = listening.get_future();
    m_functor = std::move(functor);
    m_thread = std::thread([=, this, listening = std::move(listening)]() mutable {
        nameThisThread("Acceptor");
        reportStackOverflowsOfThisThread();
        QEventLoop loop; // first: the acceptor's sockets need its dispatcher
        Acceptor acceptor(ioThreadCount, dedicatedHighPriorityIoThreadCount, mode, m_functor.get());
        connect(&acceptor, &Acceptor::sslConnectionRejected, &acceptor, [this] {
            ++m_rejectedConnections;
            emit sslConnectionRejected();
        });
        // Set before the promise is kept: once init returns, acceptor() and pauseAccepting() find
        // it. A failed listen leaves the thread running until the next init or shutdown.
        setAcceptor(&acceptor);
        listening.set_value(acceptor.listen(sslPort, highPriorityPort));
        loop.exec();
        // Comes before the acceptor is destroyed at the end of this scope, so that nobody can post
        // to it any more.
        setAcceptor(nullptr);
    });
    return isListening.get();
}

void SslServer::shutdown()
{
    endAcceptor();
    WorkerThreadPool::stop();
    endFarewells();
    // A thread left behind may still call the functor, so it is handed over instead of destroyed.
    if (isThreadLeftBehind())
        leaveThreadBehind(std::move(m_functor));
    m_functor.reset();
}

bool SslServer::pauseAccepting(bool pause)
{
    const std::lock_guard lock(m_mutex);
    if (!pause)
        m_pausedAt.reset();
    else if (!m_pausedAt)
        m_pausedAt = std::chrono::steady_clock::now();
    // Holding the mutex keeps the acceptor alive while the call is posted, since its thread must
    // take the same mutex in setAcceptor(nullptr) before destroying it.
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
        // The lock must be gone before join, because the thread takes it in setAcceptor(nullptr):
        // a deadlock otherwise. The quit is queued and thus works even if it comes before
        // loop.exec().
        const std::lock_guard lock(m_mutex);
        if (m_acceptor)
            QMetaObject::invokeMethod(
                m_acceptor, [] { QThread::currentThread()->quit(); }, Qt::QueuedConnection);
    }
    m_thread.join();
}

} // namespace ZT
