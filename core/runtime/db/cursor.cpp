#include "runtime/db/cursor.h"

#include <libpq-fe.h>

namespace ZT {

DatabaseChunkedSelect::DatabaseChunkedSelect(const DatabaseConnectionPtr& connection,
                                             const QString& select, int chunkSize)
    : AbstractDatabaseQuery(connection, select), m_chunkSize(std::max(chunkSize, 1))
{
    if (!connection->hasTransaction())
        m_ownTransaction.emplace(QString(), connection, DatabaseTransaction::CommitOnDestroy);
    connection->execute(
        fillText("DECLARE %1 NO SCROLL CURSOR WITHOUT HOLD for %2", cursorName(), select));
}

DatabaseChunkedSelect::~DatabaseChunkedSelect()
{
    // A transaction that ended or was rolled back has closed the cursor, and closing it again would
    // be an error that spoils an outer transaction.
    try {
        if (m_connection->serverTransaction() != DatabaseConnection::ServerTransaction::Open)
            return;
        const DatabaseResult open = m_connection->execute(
            fillText("SELECT FROM pg_cursors WHERE name = '%1'", cursorName()));
        if (PQntuples(open.get()) > 0)
            m_connection->execute(fillText("CLOSE %1", cursorName()));
    } catch (const QException&) {
        // The connection was lost, and the cursor with it.
    }
}

QString DatabaseChunkedSelect::cursorName() const
{
    return fillText("cursor_%1", quint64(this));
}

bool DatabaseChunkedSelect::next()
{
    if (isActive() && (step() || size() < m_chunkSize))
        return isValid();
    exec(fillText("fetch forward %1 from %2", m_chunkSize, cursorName()));
    return step();
}

} // namespace ZT
