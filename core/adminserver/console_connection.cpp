#include "adminserver/console_connection.h"

#include "adminserver/admin_request.h"
#include "adminserver/admin_threads.h"
#include "runtime/log_throttle.h"
#include "runtime/quit_flag.h"
#include "transport/entrance.h"
#include "transport/ssl_socket.h"

#include <QDeadlineTimer>

#include <chrono>
#include <mutex>
#include <set>

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr int kRetryMs = 1000;
constexpr int kLookMs = 200;
// For who asks without a session: a few of them could keep all their threads busy for good.
constexpr int kStrangerMs = 60'000;
// A console that is at work asks again sooner.
constexpr std::chrono::seconds kIdle{2};
// Of one administrator on one machine, who may keep as many at work while others wait.
constexpr size_t kMostOfOne = 10;
// Those that wait for a thread hold a file as well, and the process needs some for other things.
constexpr size_t kMostWaiting = 200;
// Qt reads also while it waits to write: without a limit anybody could send faster than we answer.
constexpr qint64 kReadBufferSize = 1024 * 1024;

// Where a console can be cut off while a thread waits for it. Of a descriptor of its own: the
// socket's may be another connection's by then.
class Cuttable {
    using Clock = std::chrono::steady_clock;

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
            one->cut();
    }

    // For a known session. It rests from the answer to a request until its next one.
    void noteOwner(const QString& owner, bool isAtRest)
    {
        const std::lock_guard lock(mutex());
        m_owner = owner;
        m_isAtRest = isAtRest;
        m_since = Clock::now();
    }
    // False when it has been cut off meanwhile: what came last must not be done, since its answer
    // would reach nobody.
    [[nodiscard]] bool endRest()
    {
        const std::lock_guard lock(mutex());
        m_isAtRest = false;
        return !m_isCutForOthers;
    }
    // For somebody who waits. An owner who has too many gives one back, be it at work; else it is
    // the one that has rested for the longest time, if long enough.
    static void makeRoom()
    {
        std::unique_lock lock(mutex());
        std::vector<Cuttable*> consoles;
        std::map<QString, std::vector<Cuttable*>> ofOwners;
        for (Cuttable* one : all()) {
            if (one->m_owner.isEmpty() || one->m_isCutForOthers)
                continue;
            consoles.push_back(one);
            ofOwners[one->m_owner].push_back(one);
        }
        if (consoles.empty())
            return;
        const auto& [owner, most] = *std::ranges::max_element(
            ofOwners, {}, [](const auto& entry) { return entry.second.size(); });
        const bool hasTooMany = most.size() > kMostOfOne;
        Cuttable& first =
            **std::ranges::min_element(hasTooMany ? most : consoles, {}, &Cuttable::turn);
        if (!hasTooMany && (!first.m_isAtRest || Clock::now() - first.m_since < kIdle))
            return;
        first.m_isCutForOthers = true;
        first.cut();
        lock.unlock();
        static LogThrottle throttle;
        if (hasTooMany)
            throttle.log(kLogWarn, "Others wait while %1 has %2 consoles: cutting one off", owner,
                         most.size());
    }

private:
    void cut() const { ::shutdown(m_copy, SHUT_RDWR); }
    std::pair<bool, Clock::time_point> turn() const { return {!m_isAtRest, m_since}; }

    // Kept until the process is gone: a thread may serve its last console while others exit.
    static std::mutex& mutex()
    {
        static auto* const value = new std::mutex;
        return *value;
    }
    static std::set<Cuttable*>& all()
    {
        static auto* const value = new std::set<Cuttable*>;
        return *value;
    }

    const int m_copy;
    // Guarded by the mutex
    QString m_owner; // empty until it has shown a session
    bool m_isAtRest = false;
    Clock::time_point m_since;
    bool m_isCutForOthers = false;
};

// A duplication or a revert takes long and says nothing meanwhile. Firewalls forget such a
// connection after some minutes, and the answer would reach nobody.
void keepAlive(qintptr descriptor)
{
    constexpr int kOn = 1, kSeconds = 60;
    const int socket = static_cast<int>(descriptor);
    ::setsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &kOn, sizeof kOn);
    ::setsockopt(socket, IPPROTO_TCP, TCP_KEEPIDLE, &kSeconds, sizeof kSeconds);
    ::setsockopt(socket, IPPROTO_TCP, TCP_KEEPINTVL, &kSeconds, sizeof kSeconds);
}

void answerRequests(ZT::SslSocket& socket, ConnectionPlace& place)
{
    const qintptr descriptor = socket.socketDescriptor();
    keepAlive(descriptor);
    Cuttable cuttable(descriptor);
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
        if (!request.readRequest() || !cuttable.endRest())
            break;
        if (!std::exchange(hasServed, true))
            logMessage(kLogTrace, "permanent connection from ip/port %1:%2 constructed (socket %3)",
                       address, port, descriptor);
        const auto noteSession = [&](bool isAtRest) {
            if (request.session.isEmpty())
                return false;
            place.endHandshake();
            cuttable.noteOwner(request.session.userName + u'@' + address, isAtRest);
            return true;
        };
        request.prepareForScheduling();
        noteSession(false); // what follows may take long
        request.performRequestProcessingOnThread();
        if (noteSession(true))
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

// To the entrance whoever hasn't shown a session is in its handshake.
SslServer::SslServer(QObject* parent)
    : QTcpServer(parent),
      m_entrance(std::make_shared<Entrance>(
          [this] { QMetaObject::invokeMethod(this, &SslServer::letIn, Qt::QueuedConnection); },
          admin_threads::kMaxStrangers))
{
    connect(this, &QTcpServer::acceptError, this, [this](QAbstractSocket::SocketError error) {
        logMessage(kLogWarn, "A console could not be accepted, trying again: error %1", error);
        QTimer::singleShot(kRetryMs, this, &QTcpServer::resumeAccepting);
    });
    m_nextLook.setSingleShot(true);
    m_nextLook.callOnTimeout(this, &SslServer::letIn);
}

SslServer::~SslServer()
{
    m_entrance->close();
}

void SslServer::incomingConnection(qintptr descriptor)
{
    m_entrance->add(ZT::AcceptedConnection(descriptor));
    if (m_entrance->waiting() > kMostWaiting) {
        static LogThrottle throttle;
        throttle.log(kLogWarn, "More than %1 consoles wait, turning one away", kMostWaiting);
        m_entrance->turnAway();
    }
    letIn();
}

void SslServer::letIn()
{
    while (auto admitted = m_entrance->next(admin_threads::kMaxConsoles)) {
        // Shared, since a task that is never run must close the connection as well.
        const auto accepted = std::make_shared<std::pair<ZT::AcceptedConnection, ConnectionPlace>>(
            std::move(*admitted));
        admin_threads::serveConsole([accepted] {
            auto& [connection, place] = *accepted;
            ZT::SslSocket socket(ZT::SslSocketMode::Usual, false, true);
            if (!socket.setSocketDescriptor(connection.descriptor()))
                return;
            const qintptr descriptor = connection.take();
            try {
                answerRequests(socket, place);
            } catch (const std::exception& error) {
                logMessage(kLogFatal,
                           "Exception while handling traffic on socket %1. Closing it: %2",
                           descriptor, error.what());
            }
        });
    }
    if (m_entrance->waiting() == 0 || !m_entrance->isFull(admin_threads::kMaxConsoles) ||
        m_nextLook.isActive()) // the last one that was cut off may just be leaving
        return;
    Cuttable::makeRoom();
    m_nextLook.start(kLookMs);
}
