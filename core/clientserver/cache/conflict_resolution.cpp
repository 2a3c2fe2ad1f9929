/*
 * Sends conflicts to the web application, a few at a time. `resolve` replaces the queue and starts
 * sending; each answer frees its place and sends the next, so the queue drains without a timer.
 * The members have no lock, which is why calls and answers must share one thread.
 */
#include "clientserver/cache/conflict_resolution.h"

#include "filesets/formats/variant_maps.h"
#include "rest/clients.h"
#include "rest/lasting_calls.h"
#include "runtime/log.h"
#include "runtime/values.h"

namespace {

constexpr size_t kMostUnderWay = 2;
constexpr std::chrono::seconds kLongestWait{30};

void logResolution(const NetworkReply& reply)
{
    if (reply.failed()) {
        logMessage(kLogFatal,
                   fillText(QObject::tr("Failed to apply conflict resolution: error %1 %2"),
                            reply.status, reply.toString()));
        return;
    }
    // One outcome without an error is enough to count as resolved, even if others failed.
    const QVariantList outcomes = elementsOf(reply.json());
    const auto isError = [](const QVariant& outcome) { return outcome.toMap().contains("error"); };
    if (outcomes.isEmpty())
        logMessage(kLogDebug, "No conflict resolved: deferred to the next check in, or no existing "
                              "client matched.");
    else if (std::ranges::all_of(outcomes, isError))
        logMessage(kLogFatal, "Conflict resolution error.");
    else
        logMessage(kLogDebug, "Conflict resolved successfully.");
}

} // namespace

void ConflictResolution::resolve(const std::vector<Conflict>& conflicts)
{
    m_waiting.assign(conflicts.begin(), conflicts.end());
    // One deadline for the whole batch, checked whenever something is to be sent. Calls already
    // under way aren't cut short by it.
    m_endOfWaiting = QDeadlineTimer(kLongestWait);
    sendNext();
}

bool ConflictResolution::isUnderWay(quint32 row) const
{
    // Several conflicts may have 0 as their old row; without this test they would block each
    // other.
    return row != 0 && std::ranges::any_of(m_underWay, [&](const Conflict& conflict) {
               return row == conflict.newRow || row == conflict.oldRow;
           });
}

void ConflictResolution::sendNext()
{
    if (m_endOfWaiting.hasExpired())
        m_waiting.clear();
    while (m_underWay.size() < kMostUnderWay && !m_waiting.empty()) {
        const Conflict conflict = m_waiting.front();
        m_waiting.pop_front();
        // Dropped, not put back: while a call speaks of rows 7 and 12, a waiting conflict of 7 and
        // 15 is lost to this batch.
        if (isUnderWay(conflict.newRow) || isUnderWay(conflict.oldRow))
            continue;
        m_underWay.push_back(conflict);
        logMessage(kLogDebug, "Trying to resolve conflict automatically.");
        const bool needsGroup = conflict.type == gpb_server::kConflictResolutionRemoveOld;
        QVariantList users;
        if (conflict.oldRow != 0)
            users.append(
                QVariantMap{{"new_user_id", conflict.newRow}, {"old_user_id", conflict.oldRow}});
        AuthRestClient::instance().postJsonWithCallback(
            QStringLiteral("client/solve_enrollment_request_conflict"), &m_context,
            [this, conflict](const NetworkReply& reply) { handleReply(reply, conflict.newRow); },
            QVariantMap{{"users", users},
                        {"parent_id", nullableIdVariant(needsGroup ? conflict.group : 0)},
                        {"resolution_type", int(conflict.type)},
                        {"is_auto_resolution", true}});
    }
}

void ConflictResolution::handleReply(const NetworkReply& reply, quint32 newRow)
{
    logResolution(reply);
    // The new row is enough to find the call, as no two under way share one. Its place must be
    // free before sendNext counts.
    std::erase_if(m_underWay, [&](const Conflict& one) { return one.newRow == newRow; });
    if (reply.failed() && isServiceAway(reply)) // the others would fare no better
        m_waiting.clear();
    sendNext();
}
