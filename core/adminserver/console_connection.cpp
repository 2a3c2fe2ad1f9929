#include "adminserver/console_connection.h"

#include "adminserver/admin_request.h"
#include "adminserver/admin_threads.h"
#include "runtime/db/database_mgr.h"
#include "runtime/log_throttle.h"
#include "runtime/quit_flag.h"
#include "transport/io_threads.h"

#include <QDeadlineTimer>
#include <QTimer>

#include <mutex>
#include <set>

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr int kRetryMs = 1000;
// For who asks without a session: a few of them could keep all threads busy for good.
constexpr int kStrangerMs = 60'000;
// Those that wait for a thread hold a file as well, and the process needs some for other things.
constexpr int kMaxConnections = 250;
// Qt reads also while it waits to write: without a limit anybody could send faster than we answer.
constexpr qint64 kReadBufferSize = 1024 * 1024;

struct Accepted {
    explicit Accepted(qintptr descriptor) : connection(descriptor) {}

    ZT::AcceptedConnection connection;
    ConnectionPlace place;
};

// Where a console can be cut off while a thread waits for it. Of a descriptor of its own: the
// socket's may be another connection's by then.
class Cuttable {
public:
    explicit Cuttable(qintptr descriptor)
        : m_copy(::fcntl(static_cast<int>(descriptor), F_DUPFD_CLOEXEC, 0))
    {
        const std::lock_guard lock(mutex());
        all().insert(this);
    }
    ~Cuttable()
    {
        const std::lock_guard lock(mutex());
        all().erase(this);
        if (m_copy >= 0)
            ::close(m_copy);
    }
    Cuttable(const Cuttable&) = delete;

    static void cutAll()
    {
        const std::lock_guard lock(mutex());
        for (const Cuttable* one : all())
            ::shutdown(one->m_copy, SHUT_RDWR);
    }

private:
    // Kept until the process is gone: a thread may serve its last console while others exit.
    static std::mutex& mutex()
    {
        static auto* const value = new std::mutex;
        return *value;
    }
    static std::set<const Cuttable*>& all()
    {
        static auto* const value = new std::set<const Cuttable*>;
        return *value;
    }

    const int m_copy;
};

void answerRequests(ZT::SslSocket& socket)
{
    const qintptr descriptor = socket.socketDescriptor();
    const Cuttable cuttable(descriptor);
    socket.setReadBufferSize(kReadBufferSize);
    // A console proves itself by its session.
    socket.setPeerVerifyMode(QSslSocket::VerifyNone);
    startServerEncryption(socket);

    const QString address = socket.peerAddress().toString();
    const quint16 port = socket.peerPort();
    bool hasServed = false;
    QDeadlineTimer stranger(kStrangerMs);
    while (!isQuitRequested() && socket.state() == QAbstractSocket::ConnectedState) {
        ZT::AdminRequestData request(&socket);
        if (!request.readRequest())
            break;
        if (!std::exchange(hasServed, true))
            logMessage(kLogTrace, "permanent connection from ip/port %1:%2 constructed (socket %3)",
                       address, port, descriptor);
        request.prepareForScheduling();
        request.performRequestProcessingOnThread();
        // An idle console needs none.
        ZT::DatabaseMgr::releaseThreadConnection();
        if (!request.session.isEmpty())
            stranger = QDeadlineTimer(QDeadlineTimer::Forever);
        else if (stranger.hasExpired())
            break;
    }
    if (hasServed)
        logMessage(kLogTrace, "permanent connection from ip/port %1:%2 has closed for socket %3",
                   address, port, descriptor);
}

} // namespace

void cutConsoles()
{
    Cuttable::cutAll();
}

SslServer::SslServer(QObject* parent) : QTcpServer(parent)
{
    connect(this, &QTcpServer::acceptError, this, [this](QAbstractSocket::SocketError error) {
        logMessage(kLogWarn, "A console could not be accepted, trying again: error %1", error);
        QTimer::singleShot(kRetryMs, this, &QTcpServer::resumeAccepting);
    });
}

void SslServer::incomingConnection(qintptr descriptor)
{
    // Shared, since a task that is never run must close the connection as well.
    auto accepted = std::make_shared<Accepted>(descriptor);
    if (ConnectionPlace::taken() > kMaxConnections) {
        static LogThrottle throttle;
        throttle.log(kLogWarn, "There are more than %1 consoles, turning one away",
                     kMaxConnections);
        return;
    }
    admin_threads::serveConsole([accepted] {
        ZT::SslSocket socket(ZT::SslSocketMode::Usual, false, true, std::move(accepted->place));
        if (!socket.setSocketDescriptor(accepted->connection.descriptor()))
            return;
        const qintptr descriptor = accepted->connection.take();
        try {
            answerRequests(socket);
        } catch (const std::exception& error) {
            logMessage(kLogFatal, "Exception while handling traffic on socket %1. Closing it: %2",
                       descriptor, error.what());
        }
    });
}
