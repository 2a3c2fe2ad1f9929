/*
 * Keeps one queue of calls per service and makes each call again until it is answered, refused,
 * replaced or withdrawn. Callers post their work to the network's thread, where queues and entries
 * are touched without a lock. There `advance` picks what may go now, `start` sends it, and
 * `onReply` tells a waiting caller the result, then removes the entry or lets `plan` set a pause.
 * Additions, replies and the timer all lead back to `advance`. An entry under way has to stay in
 * the list until its reply, which refers to it.
 */
#include "rest/lasting_calls.h"

#include "rest/token_renewal.h"
#include "runtime/log_throttle.h"
#include "runtime/try_again.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QSet>

#include <list>
#include <map>
#include <unordered_set>

using NetworkPrivate::NetworkReplyWrapper;

namespace {

constexpr qsizetype kMostNamed = 20;

// The path comes without host and query. With clients 7, 8 and 9 the text ends in "of client 7 and
// 2 more".
QString nameOf(const LastingCall& call)
{
    const QString name =
        fillText("%1 %2", call.call.verb, call.service->buildUrl(call.call.path).path());
    switch (call.about.size()) {
    case 0:
        return name;
    case 1:
        return fillText("%1 of client %2", name, call.about[0]);
    default:
        return fillText("%1 of client %2 and %3 more", name, call.about[0], call.about.size() - 1);
    }
}

struct Entry {
    LastingCall call;
    NetworkReplyWrapper* firstTry = nullptr; // until it has been told
    bool isUnderWay = false;
    bool hasFailed = false;
    bool isWithdrawn = false; // while it was under way
    quint64 turn = 0;         // of its last try
    RetryPause pause = RetryPause();
    QDeadlineTimer notBefore = QDeadlineTimer();

    // Bodies and clients aren't compared: of two PUTs to one path, the later counts as news of the
    // same thing even when its body differs.
    bool tellsSameAs(const Entry& other) const
    {
        return call.isState && other.call.isState && call.call.verb == other.call.call.verb &&
               call.call.path == other.call.call.path;
    }
};

// What one service is to get. Everything here runs on the network's thread.
class Queue : public QObject {
public:
    Queue()
    {
        m_timer.setSingleShot(true);
        connect(&m_timer, &QTimer::timeout, this, &Queue::advance);
    }

    void add(LastingCall call, NetworkReplyWrapper* firstTry)
    {
        m_entries.push_back({.call = std::move(call), .firstTry = firstTry});
        const Entry& added = m_entries.back();
        // The new entry is in the list already, so its address keeps it from removing itself. An
        // older state that was never tried stays, since a caller may wait for it, and so does one
        // under way, which its reply still needs.
        removeIf([&](const Entry& earlier) {
            return &earlier != &added && earlier.hasFailed && !earlier.isUnderWay &&
                   earlier.tellsSameAs(added);
        });
        advance();
    }

    void withdraw(std::optional<ucgid_t> client)
    {
        // The client must be the only one: a call about 7 and 8 stays when 7 is withdrawn.
        const auto isMeant = [&](const Entry& entry) {
            return !client || entry.call.about == std::vector{*client};
        };
        for (Entry& entry : m_entries) {
            if (!entry.isUnderWay || !isMeant(entry))
                continue;
            // Only marked, because the reply still refers to the entry; `onReply` then drops it
            // even after a failure that can pass. `ended` is taken out here, so that the later
            // removal can't call it again.
            entry.isWithdrawn = true;
            if (const auto ended = std::exchange(entry.call.ended, nullptr))
                ended();
        }
        removeIf([&](const Entry& entry) { // but none whose first try somebody waits for
            return !entry.firstTry && !entry.isUnderWay && isMeant(entry);
        });
    }

    void addNames(QStringList& names) const
    {
        for (const Entry& entry : m_entries)
            names += nameOf(entry.call);
    }

private:
    // First tries start at once, repetitions one after the other: first the one whose last try was
    // the longest ago, or a call that always fails would keep the others from their turn for ever.
    void advance()
    {
        const auto isRepetition = [](const Entry& e) { return e.hasFailed && e.isUnderWay; };
        const bool isRepeating = std::ranges::any_of(m_entries, isRepetition);
        std::unordered_set<ucgid_t> clients; // of the calls before
        QSet<QString> states;
        std::vector<Entry*> ready;
        Entry* repetition = nullptr;
        qint64 pause = std::numeric_limits<int>::max();
        for (Entry& entry : m_entries) {
            // Calls that are under way, resting or held back count as well, which keeps the order.
            // Of calls about {1}, {1, 2} and {2} only the first may go: the second waits for it,
            // and the third for the second.
            const bool isBehind = std::ranges::any_of(
                entry.call.about, [&](ucgid_t client) { return clients.contains(client); });
            clients.insert(entry.call.about.begin(), entry.call.about.end());
            const QString state =
                entry.call.isState ? entry.call.call.verb + ' ' + entry.call.call.path : QString();
            // Calls that aren't states share a null string, which mustn't make them wait for each
            // other.
            const bool isBehindState = !state.isNull() && states.contains(state);
            states.insert(state);
            if (entry.isUnderWay || isBehind || isBehindState)
                continue;
            // A repetition waits for the longer of its own pause and the service's: with 2 s and 5
            // s left, it rests 5 s. A first try heeds neither.
            const qint64 rest = entry.hasFailed ? std::max(entry.notBefore.remainingTime(),
                                                           m_notBefore.remainingTime())
                                                : 0;
            if (rest > 0)
                pause = std::min(pause, rest);
            else if (!entry.hasFailed)
                ready.push_back(&entry);
            else if (!repetition || entry.turn < repetition->turn)
                repetition = &entry;
        }
        if (repetition && !isRepeating)
            ready.push_back(repetition);
        // Set anew on each pass to the shortest rest found. A repetition that is due but finds
        // another under way needs no timer: that one's reply leads back here.
        m_timer.start(int(pause));
        for (Entry* const entry : ready)
            start(*entry);
    }

    void start(Entry& entry)
    {
        entry.isUnderWay = true;
        entry.turn = ++m_lastTurn;
        entry.call.service->callLater(entry.call.call, this,
                                      [this, &entry](const NetworkReply& reply) {
                                          // Cleared first, or `advance` would pass over the entry
                                          // for ever. After `onReply` the entry may be gone and
                                          // mustn't be touched.
                                          entry.isUnderWay = false;
                                          onReply(entry, reply);
                                          advance();
                                      });
    }

    void onReply(Entry& entry, const NetworkReply& reply)
    {
        static LogThrottle throttle;
        const bool isAnswered = !reply.failed() || !canPass(reply);
        const bool comesAgain = !isAnswered && !entry.isWithdrawn;
        // `plan` hasn't set `hasFailed` yet, so the first failure is logged loudly, further ones
        // at debug level, and one that ends the call loudly again.
        if (reply.failed())
            throttle.log(entry.hasFailed && comesAgain ? kLogDebug : kLogFatal, "%1: %2%3",
                         entry.call.failure.isEmpty() ? nameOf(entry.call) + " has failed"
                                                      : entry.call.failure,
                         reply.toString(), comesAgain ? " (it will be made again)" : "");
        else if (entry.hasFailed)
            logMessage(kLogInfo, "%1 has arrived", nameOf(entry.call));
        // Comes before the entry can be removed: its pointer would go with it, and the caller
        // would wait in vain until its time is up.
        tellFirstTry(entry, reply);
        if (comesAgain)
            return plan(entry, reply);
        // Even a refusal such as 404 shows that the service is there, so its shared pause starts
        // over.
        if (isAnswered) {
            m_pause.reset();
            m_notBefore = QDeadlineTimer();
        }
        removeIf([&](const Entry& other) { return &other == &entry; });
    }

    void plan(Entry& entry, const NetworkReply& reply)
    {
        entry.hasFailed = true;
        if (isRefusalOfToken(reply.status))
            renewTokenSoon();
        // An absent service delays all its repetitions, while a failure such as 500 or 423 delays
        // this call only.
        if (isServiceAway(reply))
            m_notBefore = QDeadlineTimer(m_pause.next());
        else
            entry.notBefore = QDeadlineTimer(entry.pause.next());
        // Nobody waits for the others' turn.
        const std::unordered_set<ucgid_t> clients(entry.call.about.begin(), entry.call.about.end());
        // The others are told this failure without having been sent. They stay in the list with
        // `hasFailed` unset, so each still goes out without a pause when its turn comes.
        for (Entry& other : m_entries) {
            if (!other.isUnderWay && std::ranges::any_of(other.call.about, [&](ucgid_t client) {
                    return clients.contains(client);
                }))
                tellFirstTry(other, reply);
        }
        // Out of date when a later one tells the same.
        if (std::ranges::any_of(m_entries, [&](const Entry& other) {
                return &other != &entry && other.tellsSameAs(entry);
            }))
            removeIf([&](const Entry& other) { return &other == &entry; });
    }

    // The one way out of the list, so `ended` is also called for an entry that a newer state
    // replaces.
    void removeIf(const std::function<bool(const Entry&)>& isOver)
    {
        std::erase_if(m_entries, [&](const Entry& entry) {
            const bool goes = isOver(entry);
            if (goes && entry.call.ended)
                entry.call.ended();
            return goes;
        });
    }

    static void tellFirstTry(Entry& entry, const NetworkReply& reply)
    {
        if (auto* const firstTry = std::exchange(entry.firstTry, nullptr)) {
            emit firstTry->finished(reply);
            delete firstTry;
        }
    }

    // A list, since callbacks hold the addresses of entries while others come and go.
    std::list<Entry> m_entries; // in their order
    quint64 m_lastTurn = 0;
    RetryPause m_pause;
    QDeadlineTimer m_notBefore; // while the service is away
    QTimer m_timer{this};
};

// On the network's thread.
std::map<const RestClient*, Queue*>& queues()
{
    static auto* const queues = new std::map<const RestClient*, Queue*>;
    return *queues;
}

void logOnNetworkThread()
{
    QStringList names;
    for (const auto& [service, queue] : queues())
        queue->addNames(names);
    if (names.isEmpty())
        return;
    const qsizetype count = names.size();
    logMessage(kLogFatal, "The process ends, and %1 calls haven't arrived: %2%3", count,
               names.mid(0, kMostNamed).join(QStringLiteral(", ")),
               count > kMostNamed ? ", …" : "");
}

void add(const LastingCall& call, NetworkReplyWrapper* firstTry)
{
    NetworkManager& network = NetworkManager::instance();
    static const bool isLogged = [] { // after the network has set its own end, and so before it
        qAddPostRoutine(logUnansweredCalls);
        return true;
    }();
    Q_UNUSED(isLogged);
    QMetaObject::invokeMethod(
        &network,
        [call, firstTry] {
            Queue*& queue = queues()[call.service];
            // Created here rather than by the caller, so that the queue and its timer belong to
            // the network's thread.
            if (!queue)
                queue = new Queue;
            queue->add(call, firstTry);
        },
        Qt::QueuedConnection);
}

} // namespace

bool canPass(const NetworkReply& failure)
{
    constexpr int kLocked = 423;
    return isServiceAway(failure) || failure.status >= 500 || failure.status == kLocked;
}

bool isServiceAway(const NetworkReply& failure)
{
    constexpr int kAnswers[] = {408, 429, 502, 503, 504};
    // Failures below 400 are 0 without an answer, 303 for a request that became a GET, or a
    // success status with a page for people. A real success would match too, so check `failed()`
    // first.
    return failure.status < 400 || isRefusalOfToken(failure.status) ||
           std::ranges::count(kAnswers, failure.status);
}

NetworkReply callUntilAnswered(LastingCall call)
{
    auto* const firstTry = new NetworkReplyWrapper;
    try {
        return waitForResult(
            firstTry,
            [&] {
                // Done once `waitForResult` has connected its slot, so no reply is missed, and on
                // the calling thread, since Qt lets an object be moved away only by the thread it
                // lives on.
                firstTry->moveToThread(NetworkManager::instance().thread());
                add(call, firstTry);
            },
            call.longestWait);
    } catch (const std::runtime_error& error) {
        // The status stays 0, so `canPass` holds for a time-out, which fits a call that goes on in
        // the queue.
        NetworkReply failure;
        failure.error = QString::fromUtf8(error.what());
        return failure;
    }
}

void callUntilAnsweredLater(LastingCall call)
{
    add(call, nullptr);
}

void withdrawLastingCalls(const RestClient& service, std::optional<ucgid_t> client)
{
    QMetaObject::invokeMethod(
        &NetworkManager::instance(),
        [&service, client] {
            if (const auto queue = queues().find(&service); queue != queues().end())
                queue->second->withdraw(client);
        },
        Qt::QueuedConnection);
}

void logUnansweredCalls()
{
    // Blocks until the log is written, so it mustn't run on the network's thread. Once that thread
    // has stopped, it handles no events and the wait would never end.
    if (!NetworkManager::instance().isStopped())
        QMetaObject::invokeMethod(&NetworkManager::instance(), logOnNetworkThread,
                                  Qt::BlockingQueuedConnection);
}
