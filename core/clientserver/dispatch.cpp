/*
 * Serves the requests of devices and boosters from two roads, TLS and the message bus.
 * serverHandleRequest reads from a socket and picks the place of work: a download worker, the pool
 * for large requests or the IO thread itself. ClientRequestService takes messages from the bus
 * into its own pool, within a budget. Apart from what download workers serve, both roads meet in
 * ZTServerHandleRequest, which finds the handler in a table and tells whether a reply was written.
 * The wrapper guarded turns that result, or an exception, into an Outcome for the counter. On the
 * way out each pool gets a limited time to finish.
 */
#include "clientserver/dispatch.h"

#include "clientserver/cache/server_db_cache.h"
#include "clientserver/handlers/booster.h"
#include "clientserver/handlers/file_info.h"
#include "clientserver/handlers/identity.h"
#include "clientserver/handlers/kiosk.h"
#include "clientserver/handlers/logon.h"
#include "clientserver/handlers/manifest.h"
#include "clientserver/handlers/restrictions.h"
#include "clientserver/handlers/status.h"
#include "clientserver/handlers/tickle.h"
#include "messaging/messaging_controller.h"
#include "runtime/budget.h"
#include "runtime/log_throttle.h"
#include "runtime/metrics.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/process/crash_handler.h"
#include "runtime/process/process_end.h"
#include "runtime/quit_flag.h"
#include "runtime/text/text_forms.h"
#include "transport/worker_pool.h"

#include <QThreadPool>

namespace {

// A handler returns true once it has written an answer to the channel. False means that there is
// nothing to send.
struct RequestHandler {
    quint32 code;
    bool (*handle)(const BoosterRequest& request, RequestChannel& channel);
};

// Searched from the top for an equal code. Where two codes share a handler, it can still tell them
// apart by the type in the request.
constexpr RequestHandler kHandlers[] = {
    {BR_SERVER_LOGON_2, ZTServerHandleLogon},
    {BR_SERVER_IMAGING_LOGON, ZTServerHandleImagingLogon},
    {BR_SERVER_SEND_TICKLE, ZTServerHandleTickle},
    {BR_SERVER_SEND_STATUS, ZTServerHandleOldStatus},
    {BR_SERVER_SEND_FS_STATUS, ZTServerHandleFilesetStatus},
    {BR_SERVER_SEND_FULL_STATUS_2, ZTServerHandleFullStatus},
    {BR_SESSION_INIT, ZTBServerSessionInit},
    {BR_SESSION_HEARTBEAT, ZTBHandleHeartbeat},
    {BR_BOOSTER_GET_STATUS, ZTBHandleBoosterStatus},
    {BR_SERVER_BOOSTER_PREFS, ZTServerHandleBoosterPrefs},
    {BR_SERVER_SEND_IDENTITY, ZTServerHandleIdentity},
    {BR_REQUEST_DOWNLOAD_FILE_2, ZTServerHandleManifestDownload},
    {BR_REQUEST_DOWNLOAD_FILE, ZTServerHandleManifestDownload},
    {BR_REQUEST_FILE_INFO_2, ZTServerHandleFileInfoRequest},
    {BR_REQUEST_FILE_INFO, ZTServerHandleFileInfoRequest},
    {BR_SERVER_GET_RESTRICTIONS, ZTServerGetRestrictions},
    {BR_GET_KIOSK_CATEGORY_LIST, ZTServerHandleKioskCategories},
    {BR_GET_KIOSK_FILESET_INFO_LIST, ZTServerHandleKioskFilesetInfo},
    {BR_SERVER_SEND_SOFTWARE_UPDATE_LIST, ZTServerHandleSoftwareUpdateList},
};

// Requests from the message bus that wait or are being served
constexpr int kBusThreads = 10;
constexpr qint64 kMaxBusRequests = 8192;
// Whichever limit is reached first refuses. Messages of 8 KB on average use up both together,
// since 8192 times 8192 bytes are 64 MB; larger ones run out of bytes first.
constexpr qint64 kMaxBusBytes = 64 << 20;
constexpr qint64 kSmallBusRequest = 4 << 10;

// Requests over TLS that are too large to be handled on an IO thread, where all others would wait,
// or have too large an answer
constexpr quint32 kSmallPayload = 8 << 10;
constexpr qsizetype kSmallAnswer = 1 << 20;

// Granted to each pool in turn, so that ending both can take ten seconds.
constexpr int kEndMs = 5000;

constexpr qint64 kRateLogSeconds = 10;

// The values index kReasons in countRequest, so the order here and there must match.
enum class Outcome { Success, NoReply, WrongSender, Error };

// Every label has few values, whatever clients send.
void countRequest(const char* via, quint32 code, Outcome outcome)
{
    static constexpr const char* kReasons[] = {"", "no reply", "wrong sender", "error"};
    // Each thread keeps its own map, so that the lookup needs no lock. The key holds `via` as a
    // view without copying it: callers must pass text that outlives the thread, such as a literal.
    thread_local std::map<std::tuple<std::string_view, quint32, Outcome>, Monitoring::Counter>
        counters;
    // Looked up before anything is built, so that the label texts are made just once per thread
    // and combination.
    auto counter = counters.find({via, code, outcome});
    if (counter == counters.end())
        counter = counters
                      .try_emplace({via, code, outcome}, "client_request_counter",
                                   "count incoming client requests",
                                   Monitoring::Labels{
                                       {"via", via},
                                       {"type", requestKindName(code).toStdString()},
                                       {"result", outcome == Outcome::Success ? "success" : "fail"},
                                       {"msg", kReasons[int(outcome)]}})
                      .first;
    counter->second.increment();
}

void logRequestRate()
{
    static std::atomic<quint32> handled{0};
    static std::atomic<qint64> lastLog{QDateTime::currentSecsSinceEpoch()};
    ++handled;
    const qint64 now = QDateTime::currentSecsSinceEpoch();
    qint64 last = lastLog;
    // Of several threads that find the time has come, the exchange lets one through, and that one
    // logs and resets the count. 240 requests in 12 seconds give 20; the division rounds down, so
    // 5 in 11 seconds give 0. As only a request leads here, the first one after a quiet hour logs
    // the average over that hour.
    if (now - last > kRateLogSeconds && lastLog.compare_exchange_strong(last, now))
        logMessage(kLogDebug, "request rate: %1 request/second",
                   handled.exchange(0) / (now - last));
}

void logRevokedSender(const RequestSender& sender, quint32 code)
{
    // Shared by both roads, so that a revoked device that keeps coming back doesn't flood the log.
    static LogThrottle throttle;
    throttle.log(kLogInfo, "Request %1 refused: certificate with serial <%2> was revoked",
                 fourCharCodeToString(code), sender.serialNumber);
}

void logFailedRequest(const char* road, quint32 code, const char* why)
{
    static LogThrottle throttle;
    throttle.log(kLogFatal, "%1: Handling Req/Reply of type %2 failed: %3", road,
                 fourCharCodeToString(code), why);
}

// Runs `work`, which tells whether an answer was written. No exception gets past.
template <typename Work>
Outcome guarded(const char* road, quint32 code, const Work& work)
{
    try {
        // Callers send a reply only for Success. The finer outcomes serve the counter. An
        // exception that left the work of a pool thread would end the process.
        return work() ? Outcome::Success : Outcome::NoReply;
    } catch (const WrongSender& error) {
        logFailedRequest(road, code, error.what());
        return Outcome::WrongSender;
    } catch (const std::exception& error) {
        logFailedRequest(road, code, error.what());
    } catch (...) {
        logFailedRequest(road, code, "unknown exception");
    }
    return Outcome::Error;
}

// The threads for requests that would keep others waiting.
struct RequestThreads {
    RequestThreads(const char* name, int count)
    {
        pool.setObjectName(QString::fromLatin1(name));
        pool.setMaxThreadCount(count);
    }

    void start(std::function<void()> work)
    {
        pool.start([work = std::move(work)] {
            // Done for each piece of work, since the pool ends idle threads and starts new ones as
            // it needs them.
            reportStackOverflowsOfThisThread();
            work();
        });
    }

    // Forgets what waits. False when a request is still at work after some seconds: it may go on,
    // but what it reports is too late to be written, and mustn't be answered.
    [[nodiscard]] bool end()
    {
        pool.clear();
        // The flag is set after the wait, so that requests which finish within it are still
        // answered. handleClientRequest looks at the flag before it replies.
        isOver = !pool.waitForDone(kEndMs);
        if (isOver)
            logMessage(kLogFatal, "One of the \"%1\" did not finish in time, going on without it",
                       pool.objectName());
        return !isOver;
    }

    std::atomic<bool> isOver{false}; // while requests are at work
    // Declared last and so destroyed first: its destructor waits for running work, which may still
    // read isOver.
    QThreadPool pool;
};

// One request from the message bus. One that fails gets no answer.
void handleClientRequest(const msg::Message& message, msg::MessagingControllerBase& controller,
                         const RequestThreads& threads)
{
    NatsChannel channel(message);
    BoosterRequest request;
    static LogThrottle throttle;
    if (!channel.readRequest(request)) {
        throttle.log(kLogFatal, "%1: NATS MESSAGE too small: %2 bytes received", __func__,
                     message.data.size());
        return;
    }
    // Such a request is neither answered nor counted. The TLS road counts by the same test, which
    // keeps made-up types out of the labels.
    if (!isAllowedOverNats(request.type)) {
        throttle.log(kLogFatal, "%1: Request of type %2 is not allowed over NATS", __func__,
                     fourCharCodeToString(request.type));
        return;
    }
    // Unlike a request that fails, this one gets a reply, so that the sender needn't wait for one
    // in vain.
    if (const RequestSender sender = channel.sender(); sender.isRevoked) {
        logRevokedSender(sender, request.type);
        countRequest("nats", request.type, Outcome::WrongSender);
        return controller.replyUnavailable(message);
    }
    const Outcome outcome = guarded(__func__, request.type, [&] {
        // The flag is read after the handler has run, because the pool may have been given up
        // during that time.
        if (!ZTServerHandleRequest(request, channel) || threads.isOver)
            return false;
        controller.reply(message, channel.reply());
        // Comes after reply(), so that an exception from sending keeps the channel from being told
        // that the reply has left.
        channel.replyHasLeft();
        return true;
    });
    countRequest("nats", request.type, outcome);
}

class ClientRequestService : public QObject {
public:
    explicit ClientRequestService(msg::MessagingControllerBase& controller)
        : m_road(std::make_shared<Road>(controller)),
          m_subscription(msg::makeSubscription({{}, {}, nats_subjects::kClientServerClientRequest}))
    {
        controller.addEncryptedSubject(nats_subjects::kClientServerClientRequest);
        // Not by way of the main thread, which waits for the database at times.
        connect(m_subscription.get(), &msg::Subscription::messageReceived, this,
                &ClientRequestService::enqueue, Qt::DirectConnection);
        // The last step, because messages may arrive from here on: the slot has to be connected
        // and the subject registered as encrypted by then.
        controller.subscribeTo(m_subscription.get());
    }
    ~ClientRequestService() override
    {
        // Without the subscription nothing new is queued while the pool is emptied. If a request
        // is still at work afterwards, the road is handed on instead of destroyed: the request
        // uses it through a plain pointer, and the pool's destructor would wait without a limit.
        m_subscription.reset();
        if (!m_road->threads.end())
            leaveThreadBehind(std::move(m_road));
    }

private:
    // What requests in progress use.
    struct Road {
        explicit Road(msg::MessagingControllerBase& bus) : controller(bus) {}

        msg::MessagingControllerBase& controller;
        Budget places{kMaxBusRequests};
        Budget bytes{kMaxBusBytes, kSmallBusRequest};
        // Comes after the budgets, so that they outlive the pool and the shares held by its work.
        // The count is at least 10: 4 processors give 10 threads, 32 give 32.
        RequestThreads threads{"client requests",
                               std::max(QThread::idealThreadCount(), kBusThreads)};
    };
    // Ties the shares to the message, so that both are held from the arrival until the work is
    // done or dropped.
    struct Waiting {
        msg::Message message;
        Budget::Share place;
        Budget::Share bytes;
    };

    void enqueue(const msg::Message& message)
    {
        const auto waiting = std::make_shared<Waiting>(message, m_road->places.take(1),
                                                       m_road->bytes.take(message.memorySize()));
        // One share may be granted without the other; both then go when this call ends. The work
        // gets a plain pointer to the road on purpose: with a shared one, the last request could
        // destroy the pool from one of the pool's own threads, which would wait for itself.
        if (waiting->place && waiting->bytes)
            return m_road->threads.start([road = m_road.get(), waiting] {
                handleClientRequest(waiting->message, road->controller, road->threads);
            });
        m_refusals.log(kLogWarn, "Too many requests wait: refusing one of %1 bytes from client %2",
                       message.data.size(), message.origin.id);
        m_road->controller.replyUnavailable(message);
    }

    std::shared_ptr<Road> m_road;
    LogThrottle m_refusals;
    std::unique_ptr<msg::Subscription> m_subscription;
};

// Over TLS. Never destroyed: one may outlive the end of main().
RequestThreads& largeRequestThreads()
{
    // Half the processors, but at least two threads: 8 give 4, and 2 still give 2.
    static auto* const threads =
        new RequestThreads("large requests", std::max(QThread::idealThreadCount() / 2, 2));
    return *threads;
}

// The manifests for imaging of a whole fleet, and the kiosk's categories with their pictures, can
// take many megabytes: whoever asks for them gets a worker, as for a download. A booster's session
// goes on afterwards.
bool isAnsweredByWorker(const BoosterRequest& request, const ZT::SslSocket& socket,
                        const RequestSender& sender)
{
    const bool isForImaging =
        (request.type == BR_REQUEST_DOWNLOAD_FILE || request.type == BR_REQUEST_DOWNLOAD_FILE_2) &&
        request.subType == kREQUEST_IMAGING_MANIFEST;
    const bool isForPictures = request.type == BR_GET_KIOSK_CATEGORY_LIST &&
                               ServerDBCache::instance().getKioskCategories().size() > kSmallAnswer;
    // True from staleCheck means, here as below, that the connection is kept. A sender that speaks
    // for others keeps such a connection for its session, so its request isn't given to a download
    // worker.
    return (isForImaging || isForPictures) && !(sender.speaksForOthers && socket.staleCheck());
}

// On a thread of its own; the connection waits for the answer.
void serveLargeRequest(const BoosterRequest& request, ZT::SslSocket* socket, TlsChannel& channel)
{
    // Shared by the pool thread and the function that resumes the connection. It holds a copy of
    // the request, since the caller's is gone by then.
    struct Job {
        BoosterRequest request;
        DetachedChannel channel;
        ZT::SslSocket::Resume resume;
    };
    // Braces evaluate from left to right: the payload is read from the socket before suspend()
    // takes the socket away from this thread. The order of these members therefore matters.
    const std::shared_ptr<Job> job(
        new Job{request, {channel.read(request.payloadSize()), channel}, socket->suspend()});
    largeRequestThreads().start([job] {
        const Outcome outcome = guarded("serverHandleRequest", job->request.type, [&] {
            return ZTServerHandleRequest(job->request, job->channel);
        });
        if (isAllowedOverNats(job->request.type))
            countRequest("tcp", job->request.type, outcome);
        // The socket is touched again only in here. After a failure, or when the other end has
        // gone meanwhile, nothing is written and the result is false.
        job->resume([job, outcome](ZT::SslSocket& socket) {
            if (outcome != Outcome::Success || socket.state() != QAbstractSocket::ConnectedState)
                return false;
            const QByteArray& reply = job->channel.reply();
            socket.writeRawData(reply.constData(), reply.size());
            // Registered after the reply has been written, so that they wait for that reply to be
            // taken.
            for (auto& action : job->channel.takeActions())
                socket.whenTaken(std::move(action));
            return socket.staleCheck();
        });
    });
}

} // namespace

void countWorkerAnswer(quint32 code, bool isWhole)
{
    // Worker downloads don't pass through guarded, so their answers are counted here, under the
    // same labels. One that was cut short counts as no reply.
    if (isAllowedOverNats(code))
        countRequest("tcp", code, isWhole ? Outcome::Success : Outcome::NoReply);
}

bool ZTServerHandleRequest(const BoosterRequest& request, RequestChannel& channel)
{
    // An unknown type and a handler that wrote nothing end alike, with a warning and false.
    const auto handler = std::ranges::find(kHandlers, request.type, &RequestHandler::code);
    if (handler != std::end(kHandlers) && handler->handle(request, channel))
        return true;
    static LogThrottle throttle;
    throttle.log(kLogWarn, "No reply written for request: type=%1",
                 fourCharCodeToString(request.type));
    return false;
}

void serverHandleRequest(ZT::SslSocket* socket)
{
    // The name is captured because __func__ inside a lambda names the lambda's own operator. The
    // throttle exists once for each set of argument types, so unread and invalid requests don't
    // silence each other.
    const auto refuse = [&, name = __func__](const char* text, const auto&... values) {
        static LogThrottle throttle;
        throttle.log(kLogFatal, text, name, values..., socket->socketId(),
                     socket->socketDescriptor());
        ZT::SslSocket::closeAndDeleteSocket(socket);
    };
    BoosterRequest request;
    if (readBoosterRequest(*socket, request) <= 0)
        return refuse("[%1]: no request read for socket object %2 descriptor %3");
    if (!request.isValid())
        return refuse("[%1]: invalid request %2 for socket object %3 descriptor %4",
                      requestKindName(request.type));
    // Closed without a log line or a count, since the process is about to end.
    if (isQuitRequested())
        return ZT::SslSocket::closeAndDeleteSocket(socket);

    TlsChannel channel(*socket);
    if (channel.sender().isRevoked) {
        logRevokedSender(channel.sender(), request.type);
        if (isAllowedOverNats(request.type))
            countRequest("tcp", request.type, Outcome::WrongSender);
        return ZT::SslSocket::closeAndDeleteSocket(socket);
    }
    if (request.isWorkerPoolDownload() || isAnsweredByWorker(request, *socket, channel.sender())) {
        // Copied, because the channel ends with this function while the download may still wait
        // for a worker. Setting the lowest bit keeps the number made from the serial from ever
        // being 0: 6 becomes 7.
        const RequestSender sender = channel.sender();
        downloadWhenWorkerIsFree(request, socket,
                                 {qHash(sender.serialNumber) | 1, sender.speaksForOthers});
    } else if (request.payloadSize() > kSmallPayload ||
               request.type == BR_SERVER_GET_RESTRICTIONS) { // which are read from files
        // A payload of exactly 8192 bytes still stays on the IO thread. After this call the socket
        // is suspended and waits for the job, so nothing below may use it.
        serveLargeRequest(request, socket, channel);
    } else {
        const Outcome outcome = guarded(__func__, request.type,
                                        [&] { return ZTServerHandleRequest(request, channel); });
        if (isAllowedOverNats(request.type))
            countRequest("tcp", request.type, outcome);
        // After a success the connection stays open for the next request if staleCheck allows it.
        // Any other outcome closes it, which is how the client learns that no answer comes.
        if (outcome != Outcome::Success || !socket->staleCheck())
            ZT::SslSocket::closeAndDeleteSocket(socket);
    }
    // Reached after a request was handed to another thread as well: the rate tells how many were
    // taken on, not how many were answered.
    logRequestRate();
}

std::unique_ptr<QObject> serveClientRequests(msg::MessagingControllerBase& controller)
{
    return std::make_unique<ClientRequestService>(controller);
}

void endLargeRequests()
{
    // Nothing is handed over here, unlike in ~ClientRequestService, because this pool is never
    // destroyed.
    if (!largeRequestThreads().end())
        leaveThreadBehind();
}
