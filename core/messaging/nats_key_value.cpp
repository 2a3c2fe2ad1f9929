/*
 * Reads, writes and watches key/value buckets of the NATS server. Every access goes through
 * Bucket::open(), which takes the current session and gets a fresh store from it, so a replaced
 * connection is picked up with the next use. Each watch has a thread that loops in runWatch():
 * followOnce() opens the bucket and hands values to the callback until the watch ends, then the
 * loop pauses before it tries the same session again. The threads share m_stop, guarded by
 * m_mutex; the destructor sets it and joins them.
 */
#include "messaging/nats_key_value.h"

#include "runtime/errors.h"
#include "runtime/log.h"
#include "runtime/process/thread_name.h"
#include "runtime/try_again.h"

#include <QDeadlineTimer>
#include <QRandomGenerator>

#include <sstream>

namespace msg::nats {

using namespace std::chrono_literals;

namespace {

constexpr int64_t kWatchWaitMs = 500; // how soon a watch notices that its connection was replaced
constexpr std::chrono::milliseconds kWatchRetry = 1s;
constexpr std::chrono::milliseconds kLongestWatchRetry = 60s;
constexpr int64_t kWatchEndMs = 1000;

QString idOfThisThread()
{
    std::ostringstream id;
    id << std::this_thread::get_id();
    return QString::fromStdString(id.str());
}

// Deletions are entries, too; their value is empty.
QByteArray valueOf(kvEntry* entry)
{
    if (kvEntry_Operation(entry) != kvOp_Put)
        return {};
    // The bytes are copied, so the result may outlive the entry, which the callers destroy soon
    // afterwards.
    return {static_cast<const char*>(kvEntry_Value(entry)), kvEntry_ValueLen(entry)};
}

} // namespace

// Looks the store up by name and, for IfMissing::Create, creates it when the server reports that
// there is none. Any other outcome without a store throws, so callers use the pointer unchecked.
Bucket::Open Bucket::open() const
{
    const SessionPtr session = m_connection->session();
    const QByteArray name = m_name.toUtf8();
    kvStore* store = nullptr;
    // Stays as it is when there is no session or no JetStream context, so that a reader's
    // exception names a lost connection; a writer has its own text for this below.
    natsStatus status = NATS_CONNECTION_DISCONNECTED;
    if (session && session->jetStream()) {
        status = js_KeyValue(&store, session->jetStream(), name.constData());
        if (status == NATS_NOT_FOUND && m_ifMissing == IfMissing::Create) {
            kvConfig config;
            kvConfig_Init(&config);
            config.Bucket = name.constData();
            status = js_CreateKeyValue(&store, session->jetStream(), &config);
        }
    }
    if (m_ifMissing == IfMissing::Create && !(session && session->jetStream()))
        throw std::logic_error("KeyValueWriter cannot be initialized without a Jetstream context.");
    if (status != NATS_OK && m_ifMissing == IfMissing::Create)
        throw logicError("Error opening the key/value store %1: %2, %3", m_name, natsText(status),
                         natsErrorText(status));
    if (status != NATS_OK)
        throw logicError("KeyValueReader could not connect to the key/value store %1: %2", m_name,
                         natsText(status));
    // The session is the first member of Open and thus destroyed last: the store goes while its
    // connection still exists.
    return {session, {store, kvStore_Destroy}};
}

void Bucket::put(const QByteArray& key, const QByteArray& value) const
{
    const natsStatus status = kvStore_Put(nullptr, open().store.get(), key.constData(),
                                          value.constData(), int(value.size()));
    if (status != NATS_OK)
        throw logicError("Error putting value %1 for key %2: %3 (%4)",
                         fillText("(%1 bytes)", value.size()), key, natsText(status), status);
}

void Bucket::remove(const QByteArray& key) const
{
    const natsStatus status = kvStore_Delete(open().store.get(), key.constData());
    if (status != NATS_OK && status != NATS_NOT_FOUND)
        throw logicError("Error deleting value for key %1: %2 (%3)", key, natsText(status), status);
}

KeyValueWriter::KeyValueWriter(std::shared_ptr<const Connection> connection, const QString& bucket)
    : m_bucket(std::move(connection), bucket, Bucket::IfMissing::Create)
{
    m_bucket.open();
}

// A bucket can be missing for long, or the bus refuse more watches, and a whole fleet asks again.
struct KeyValueReader::Problem {
    QString last = {};
    RetryPause pause{kWatchRetry, kLongestWatchRetry};

    void log(int level, const QString& text)
    {
        // exchange() stores the new text and returns the old one: of the failures A, A, B, A only
        // the second is not logged.
        if (text != std::exchange(last, text))
            logMessage(level, text);
    }
};

KeyValueReader::KeyValueReader(std::shared_ptr<const Connection> connection, const QString& bucket)
    : m_bucket(std::move(connection), bucket, Bucket::IfMissing::Fail)
{
    logMessage(kLogInfo, "[NATS] KV Reader created for bucket '%1'", bucket);
}

KeyValueReader::~KeyValueReader()
{
    logMessage(kLogInfo, "[NATS] KV Reader destroyed for bucket '%1'", m_bucket.name());
    {
        // Set under the mutex, so that no thread misses it between its test of m_stop and its
        // wait. The lock is gone before the joins, since pause() needs it. A watch inside
        // kvWatcher_Next() isn't woken and may take another 500 ms, then up to 1000 ms for its
        // flush.
        const std::lock_guard lock(m_mutex);
        m_stop = true;
    }
    m_wake.notify_all();
    for (std::thread& watch : m_watches)
        watch.join();
}

KeyValueEntry KeyValueReader::get(const QByteArray& key)
{
    const Bucket::Open bucket = m_bucket.open();
    kvEntry* found = nullptr;
    const natsStatus status = kvStore_Get(&found, bucket.store.get(), key.constData());
    if (status == NATS_NOT_FOUND)
        throw std::out_of_range(fillText("value %1 does not exist", key).toStdString());
    if (status != NATS_OK)
        throw logicError("Error getting value for key %1: %2", key, natsText(status));
    const NatsEntry entry(found);
    // The creation time comes in nanoseconds: 1700000000123456789 / 1000000 gives 1700000000123
    // ms.
    return {valueOf(found),
            QDateTime::fromMSecsSinceEpoch(kvEntry_Created(found) / 1000000, Qt::UTC)};
}

void KeyValueReader::watch(const QByteArray& key, Changed changed)
{
    // The callback runs on the new thread, possibly before watch() has returned. It must not
    // destroy the reader: the thread would have to join itself.
    const std::lock_guard lock(m_mutex);
    m_watches.emplace_back([this, key, changed = std::move(changed)] {
        nameThisThread("nats-bucket");
        runWatch(key, changed);
    });
}

bool KeyValueReader::pause(std::chrono::milliseconds duration)
{
    // False as soon as m_stop is set, true when the time has passed. With 0 ms it is a plain test
    // of m_stop.
    std::unique_lock lock(m_mutex);
    return !m_wake.wait_for(lock, duration, [this] { return m_stop; });
}

void KeyValueReader::runWatch(const QByteArray& key, const Changed& changed)
{
    Problem problem;
    QDeadlineTimer pauseEnd;
    std::weak_ptr<Session> tried; // another one is tried at once
    do {
        const SessionPtr session = m_bucket.session();
        // continue jumps to the loop's condition, so this path, too, waits a second and ends with
        // the reader.
        if (!session || (session == tried.lock() && !pauseEnd.hasExpired()))
            continue;
        tried = session;
        try {
            followOnce(key, changed, problem);
        } catch (const std::exception& error) {
            problem.log(
                kLogWarn,
                fillText("MessagingController error on jetStreamContextCreated: %1", error.what()));
        }
        // followOnce() also returns normally when the watch could not be created or broke, so each
        // attempt sets a pause. The random part takes off 0 to 24 percent, so that many readers
        // don't ask in step: 60 s become 45.6 to 60 s.
        const std::chrono::milliseconds longest = problem.pause.next();
        pauseEnd.setRemainingTime(longest -
                                  longest * QRandomGenerator::global()->bounded(25) / 100);
    } while (pause(kWatchRetry));
}

// Until the reader ends, the connection is replaced or the watch breaks.
void KeyValueReader::followOnce(const QByteArray& key, const Changed& changed, Problem& problem)
{
    const Bucket::Open bucket = m_bucket.open();
    kvWatcher* created = nullptr;
    natsStatus status = kvStore_Watch(&created, bucket.store.get(), key.constData(), nullptr);
    if (status != NATS_OK)
        return problem.log(
            kLogFatal,
            fillText("[NATS] KeyValueReader: failed to create a watcher on subject %1: %2", key,
                     natsText(status)));
    // The watch stands: the next failure is logged even if its text is the same, and the pauses
    // start over.
    problem = {};
    const NatsWatcher watcher(created);
    const QString thread = idOfThisThread();
    logMessage(kLogInfo, "[NATS] Start thread %2 watching key '%1'", key, thread);
    // A replaced connection may just stay silent, which looks like an ordinary timeout; comparing
    // the sessions ends the watch then.
    const auto isWanted = [&] { return pause(0ms) && m_bucket.session() == bucket.session; };
    while (isWanted() && (status == NATS_OK || status == NATS_TIMEOUT)) {
        kvEntry* next = nullptr;
        status = kvWatcher_Next(&next, created, kWatchWaitMs);
        // An empty entry says that the initial values have been delivered.
        if (const NatsEntry entry(next); entry)
            changed(kvEntry_Key(next), valueOf(next));
    }
    if (status == NATS_OK || status == NATS_TIMEOUT)
        logMessage(kLogDebug, "NATS Watcher for key %1 is going down.", key);
    else
        logMessage(kLogInfo, "Error watching value for key %1: %2", key, natsText(status));
    if (status = kvWatcher_Stop(created); status != NATS_OK)
        logMessage(kLogInfo, "[NATS] Stop watcher watching key '%1' failed: %2", key,
                   natsText(status));
    // As with all subscriptions: its memory may go only after the server's answer.
    natsConnection_FlushTimeout(bucket.session->connection(), kWatchEndMs);
    logMessage(kLogInfo, "[NATS] Stop thread %2 watching key '%1' (watcher destroyed)", key,
               thread);
}

} // namespace msg::nats
