/*
 * Reads a stream from its oldest message onwards, again and again, on a thread of its own, and
 * hands each message to a callback. `run` waits for a session with a stream context and lets
 * `follow` subscribe and pull messages until the session is replaced, the round is over, something
 * fails or the watch ends. The destructor stops it through `m_stop`, which `pause` watches both
 * between the rounds and between the messages.
 */
#include "messaging/stream_watch.h"

#include "runtime/log_throttle.h"
#include "runtime/process/thread_name.h"

#include <QDeadlineTimer>

namespace msg::nats {

using namespace std::chrono_literals;

namespace {

constexpr int64_t kWaitMs = 500; // how soon it notices that its connection was replaced
constexpr auto kRetry = 1s;
constexpr std::chrono::hours kRound{1};

} // namespace

StreamWatch::StreamWatch(std::shared_ptr<const Connection> connection, const QByteArray& stream,
                         const QByteArray& subject, Stored stored)
    : m_connection(std::move(connection)), m_stream(stream), m_subject(subject),
      m_stored(std::move(stored)), m_thread([this] { run(); })
{}

StreamWatch::~StreamWatch()
{
    {
        const std::lock_guard lock(m_mutex);
        m_stop = true;
    }
    m_wake.notify_all();
    // So the watch must not be destroyed from its own callback: a thread can't join itself.
    m_thread.join();
}

bool StreamWatch::pause(std::chrono::milliseconds duration)
{
    std::unique_lock lock(m_mutex);
    return !m_wake.wait_for(lock, duration, [this] { return m_stop; });
}

void StreamWatch::run()
{
    nameThisThread("nats-stream");
    do {
        if (const SessionPtr session = m_connection->session(); session && session->jetStream())
            follow(session);
    } while (pause(kRetry));
}

void StreamWatch::follow(const SessionPtr& session)
{
    static LogThrottle throttle;
    jsSubOptions options;
    jsSubOptions_Init(&options);
    options.Stream = m_stream.constData();
    // An ordered consumer needs no acknowledgements, and the library makes it anew when it notices
    // a gap.
    options.Ordered = true;
    natsSubscription* created = nullptr;
    natsStatus status = js_SubscribeSync(&created, session->jetStream(), m_subject.constData(),
                                         nullptr, &options, nullptr);
    if (status != NATS_OK)
        return; // there is no such stream yet
    session->begin(created);
    // No limits: with the library's default ones it would drop messages while a slow callback
    // holds us up.
    natsSubscription_SetPendingLimits(created, -1, -1); // the bus waits for us by itself
    const QDeadlineTimer end(kRound);
    // A time-out only means that nothing came for 500 ms. `pause(0ms)` doesn't sleep, it just asks
    // whether the watch is ending.
    while ((status == NATS_OK || status == NATS_TIMEOUT) && pause(0ms) && !end.hasExpired() &&
           m_connection->session() == session) {
        natsMsg* next = nullptr;
        status = natsSubscription_NextMsg(&next, created, kWaitMs);
        if (status != NATS_OK)
            continue;
        const Message message = Message::fromNatsMsg(next);
        jsMsgMetaData* place = nullptr;
        // Without these data it came from no stream. The status is still NATS_OK, so the loop goes
        // on.
        if (natsMsg_GetMetaData(&place, next) != NATS_OK)
            continue;
        const quint64 number = place->Sequence.Stream;
        // Compared before the next line frees the name.
        const bool isOfThisStream = m_stream == place->Stream;
        jsMsgMetaData_Destroy(place);
        // Any device can have another stream deliver its messages to us. Their numbers mean others
        // here, and the library has lost its place.
        if (!isOfThisStream)
            break;
        try {
            m_stored(*session, message, number);
        } catch (const std::exception& error) {
            throttle.log(kLogWarn, "[NATS] What lies in the stream %1 can't be checked: %2",
                         m_stream, error.what());
            break; // begins again
        }
    }
    session->end(created);
}

} // namespace msg::nats
