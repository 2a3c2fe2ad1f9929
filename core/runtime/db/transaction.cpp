#include "runtime/db/transaction.h"

#include "runtime/log.h"

#include <libpq-fe.h>

#include <utility>

namespace ZT {
namespace {

constexpr int kBeginAttempts = 10;

void logFailedEnd(const char* function, const QString& name, const DatabaseSQLException& exception)
{
    logMessage(kLogFatal, "[%1] Info: %2", function, name);
    logMessage(kLogFatal, "[%1] error: %2", function, exception.error().text());
}

} // namespace

DatabaseTransaction::DatabaseTransaction(const QString& name,
                                         const DatabaseConnectionPtr& connection,
                                         bool commitOnDestroy)
    : m_connection(connection), m_logName(name.isEmpty() ? name : "- " + name),
      m_commitOnDestroy(commitOnDestroy)
{
    logMessage(kLogTrace, "begin %1", name);
    const bool nested = connection->hasTransaction();
    for (int attempt = 1;; ++attempt) {
        try {
            if (nested)
                connection->execute(fillText("savepoint %1;", savepointName()));
            else
                connection->begin();
            break;
        } catch (const DatabaseSQLException& exception) {
            logFailedEnd("ZT::DatabaseTransaction::DatabaseTransaction(const QString&, const "
                         "ZT::DatabaseConnectionPtr&, bool)",
                         name, exception);
            // Nothing has been done yet, so a connection that was lost just now can be opened
            // again.
            if (nested || attempt == kBeginAttempts)
                throw;
        }
    }
    m_state = nested ? State::Savepoint : State::Outermost;
    connection->startTransaction(this);
}

DatabaseTransaction::~DatabaseTransaction()
{
    try {
        m_commitOnDestroy ? commit() : rollback();
    } catch (const DatabaseSQLException&) {
        // Logged where it happened.
    }
    m_connection->forgetTransaction(this);
}

QString DatabaseTransaction::savepointName() const
{
    return fillText("savepoint_%1", qint64(this));
}

void DatabaseTransaction::commit()
{
    if (m_state == State::Ended)
        return;
    logMessage(kLogTrace, "commit %1", m_logName);
    try {
        if (m_state == State::Savepoint) {
            m_connection->execute(fillText("release savepoint %1;", savepointName()));
        } else {
            const QString statement = QStringLiteral("COMMIT;");
            const DatabaseResult result = m_connection->execute(statement);
            // The server answers the commit of a failed transaction by rolling back, without an
            // error.
            if (qstrcmp(PQcmdStatus(result.get()), "COMMIT") != 0) {
                throw DatabaseSQLException(
                    {"25P02", "the transaction had failed and was rolled back", "commit refused"},
                    statement);
            }
        }
    } catch (const DatabaseSQLException& exception) {
        logFailedEnd("void ZT::DatabaseTransaction::commit()", m_logName, exception);
        undo(std::exchange(m_state, State::Ended));
        m_connection->stopTransaction(this);
        throw;
    }
    m_state = State::Ended;
    m_connection->stopTransaction(this);
}

void DatabaseTransaction::rollback()
{
    if (m_state == State::Ended)
        return;
    logMessage(kLogTrace, "rollback %1", m_logName);
    undo(std::exchange(m_state, State::Ended));
    m_connection->stopTransaction(this);
}

// Never throws: what can't be rolled back by a statement is lost with the connection, and a failed
// statement leaves an outer transaction that the server refuses to commit.
void DatabaseTransaction::undo(State state)
{
    if (m_connection->serverTransaction() == DatabaseConnection::ServerTransaction::None)
        return;
    try {
        if (state == State::Savepoint)
            m_connection->execute(
                fillText("ROLLBACK TO savepoint %1;release savepoint %1;", savepointName()));
        else
            m_connection->execute(QStringLiteral("ROLLBACK;"));
    } catch (const DatabaseSQLException& exception) {
        logMessage(kLogFatal, "ROLLBACK: last error is: %1", exception.error().text());
        if (state == State::Outermost)
            m_connection->close();
    }
}

} // namespace ZT
