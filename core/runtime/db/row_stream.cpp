/*
 * Streams a SELECT through libpq's single-row mode. The constructor sends the statement, next()
 * fetches one result at a time and makes it the current one, and finish() reads off what remains,
 * so that the connection can take other commands again.
 */
#include "runtime/db/row_stream.h"

#include <libpq-fe.h>

namespace ZT {

DatabaseRowStream::DatabaseRowStream(const DatabaseConnectionPtr& connection, const QString& select)
    : AbstractDatabaseQuery(connection, select)
{
    this->connection(select).ensureOpen(select);
    if (!PQsendQuery(connection->handle(), select.toUtf8()))
        throw failure(nullptr);
    // Must come after the send and before the first PQgetResult, or libpq gathers the whole result
    // in memory.
    PQsetSingleRowMode(connection->handle());
}

DatabaseRowStream::~DatabaseRowStream()
{
    finish();
}

bool DatabaseRowStream::next()
{
    if (m_isFinished)
        return false;
    run([&] {
        DatabaseResult result(PQgetResult(m_connection->handle()));
        const ExecStatusType status = PQresultStatus(result.get());
        // Each row comes as PGRES_SINGLE_TUPLE, and an empty PGRES_TUPLES_OK ends them. After that
        // or an error the connection is drained before anything is thrown.
        if (status != PGRES_SINGLE_TUPLE)
            finish();
        if (status != PGRES_SINGLE_TUPLE && status != PGRES_TUPLES_OK)
            throw failure(result.get());
        return result;
    });
    return step();
}

void DatabaseRowStream::finish()
{
    // The flag makes a second call harmless, such as the destructor's after the last row.
    if (std::exchange(m_isFinished, true))
        return;
    while (DatabaseResult(PQgetResult(m_connection->handle()))) {
    }
}

DatabaseSQLException DatabaseRowStream::failure(const pg_result* result) const
{
    // Without a result, as when the send failed, the field is null and the connection's own
    // message serves.
    const char* message = PQresultErrorField(result, PG_DIAG_MESSAGE_PRIMARY);
    return DatabaseSQLException(
        {QString::fromLatin1(PQresultErrorField(result, PG_DIAG_SQLSTATE)),
         QString::fromUtf8(message ? message : PQerrorMessage(m_connection->handle())).simplified(),
         "the rows could not be read"},
        m_text);
}

} // namespace ZT
