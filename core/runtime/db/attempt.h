// For work that the caller can do without.
#pragma once

#include "runtime/db/query.h"
#include "runtime/db/transaction.h"

namespace ZT {

// Does `work`, and gives false when a statement fails in it: then only this work is undone, and
// `text` goes to the log with the reason in its last marker. Without the savepoint that lies around
// the work, the caller's own transaction could no longer commit.
template <typename Work, typename... Values>
[[nodiscard]] bool attempt(const DatabaseConnectionPtr& connection, Work&& work, const char* text,
                           const Values&... values)
{
    try {
        DatabaseTransaction savepoint({}, connection);
        work();
        savepoint.commit();
        return true;
    } catch (const DatabaseSQLException& exception) {
        logMessage(kLogFatal, text, values..., exception.what());
        return false;
    }
}

} // namespace ZT
