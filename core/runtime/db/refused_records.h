// What can't be written comes back at the next attempt, so one record that the database refuses
// would stop all others for ever. These drop that record, and only that.
#pragma once

#include "runtime/db/transaction.h"
#include "runtime/log_throttle.h"

#include <optional>
#include <span>

// Whether the values were at fault. A lost connection, a deadlock or a full disk are not: the same
// records may pass later.
inline bool isRefusal(const ZT::DatabaseError& error)
{
    // Wrong cardinality, bad data, a constraint, a limit, an objection of a trigger.
    constexpr QStringView kClasses[] = {u"21", u"22", u"23", u"54", u"P0"};
    return std::ranges::count(kClasses, QStringView(error.nativeCode).left(2));
}

// Does `work` in a savepoint. Gives the reason when the database has refused it; other failures
// throw.
template <typename Work>
[[nodiscard]] std::optional<QString> refusalOf(const ZT::DatabaseConnectionPtr& connection,
                                               const Work& work)
{
    try {
        ZT::DatabaseTransaction savepoint({}, connection);
        work();
        savepoint.commit();
        return std::nullopt;
    } catch (const ZT::DatabaseSQLException& exception) {
        if (!isRefusal(exception.error()))
            throw;
        return exception.error().databaseText;
    }
}

// Hands all `records` to `write` at once. When that is refused it tries their halves, down to the
// single ones: `onRefused` gets each of them, with the reason.
template <typename Record, typename Write, typename OnRefused>
void writeAllButRefused(const ZT::DatabaseConnectionPtr& connection,
                        std::span<const Record> records, const Write& write,
                        const OnRefused& onRefused)
{
    if (records.empty())
        return;
    const auto reason = refusalOf(connection, [&] { write(records); });
    if (!reason)
        return;
    if (records.size() == 1)
        return onRefused(records.front(), *reason);
    const size_t half = records.size() / 2;
    writeAllButRefused(connection, records.first(half), write, onRefused);
    writeAllButRefused(connection, records.subspan(half), write, onRefused);
}

// The same with a line in the log: `what` is refused, and of which client, by `clientOf`.
template <typename Record, typename Write, typename ClientOf>
void writeAllButRefused(const ZT::DatabaseConnectionPtr& connection,
                        std::span<const Record> records, const Write& write, const char* what,
                        const ClientOf& clientOf)
{
    writeAllButRefused(connection, records, write,
                       [&](const Record& record, const QString& reason) {
                           static LogThrottle throttle;
                           throttle.log(kLogFatal, "The %1 of client %2 can't be written: %3", what,
                                        std::invoke(clientOf, record), reason);
                       });
}
