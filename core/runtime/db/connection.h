// A connection to PostgreSQL that outlives its server. It belongs to the thread that made it.
//
// When the server has dropped it, it is opened again before the next statement, but never while a
// transaction is open on it: then every statement throws until the transaction has ended, so that
// nothing of a lost transaction's handler runs on its own.
#pragma once

#include "runtime/db/exceptions.h"

#include <QByteArrayList>
#include <QDeadlineTimer>
#include <QElapsedTimer>
#include <QString>

#include <memory>
#include <vector>

struct pg_conn;
struct pg_result;

namespace ZT {

class DatabaseTransaction;

struct DatabaseResultDeleter {
    void operator()(pg_result* result) const;
};
using DatabaseResult = std::unique_ptr<pg_result, DatabaseResultDeleter>;

// Values in the form in which they travel; null pointers are NULL.
struct DatabaseParameters {
    std::vector<const char*> values;
    std::vector<int> lengths;
    std::vector<int> formats; // 0 text, 1 binary
};

class DatabaseConnection {
public:
    enum LockFlag : unsigned { TryLock = 1, SharedLock = 2 };

    explicit DatabaseConnection(const QString& name);
    ~DatabaseConnection();
    DatabaseConnection(const DatabaseConnection&) = delete;
    DatabaseConnection& operator=(const DatabaseConnection&) = delete;

    const QString& name() const { return m_name; }

    // Makes sure that a statement can run: opens the connection when it is closed or the server has
    // dropped it. Ten attempts, one second apart; then DatabaseMgrException code 1. Inside a
    // transaction that was lost it throws DatabaseSQLException at once, naming the statement.
    void ensureOpen(const QString& statement = {});
    void close();

    // Takes the lock until the outermost transaction ends. Waits for it unless TryLock is set;
    // false when a try found it taken. Keys below 2^32 lie in a range of this system's own.
    bool advisoryTransactionLock(quint64 key, unsigned flags = 0);
    // Whether anybody in this database holds the lock.
    bool isAdvisoryLockHeld(quint64 key, bool exclusiveOnly = false);

    // For libpq's own operations. Call ensureOpen first; null when closed.
    pg_conn* handle() const { return m_handle; }

    // The ground of queries and transactions. Runs one text, which may hold several statements when
    // there are no parameters. Throws DatabaseSQLException with `text` as the statement.
    DatabaseResult execute(const QString& text);
    DatabaseResult execute(const QString& text, const QByteArray& sql,
                           const DatabaseParameters& parameters);

    // Runs a "COPY ... FROM STDIN" and sends it the rows; see fast_copy.h.
    void copyIn(const QString& text, const QByteArrayList& rows);

    bool isOpen() const; // as far as is known without asking the server
    // What the server has open on this connection. A failed transaction can only be rolled back.
    enum class ServerTransaction { None, Open, Failed };
    ServerTransaction serverTransaction() const;

    // Begins one on the server. Closes the connection when it fails, so that another try opens it
    // again.
    void begin();
    bool hasTransaction() const { return !m_transactions.empty(); }
    void startTransaction(DatabaseTransaction* transaction);
    void stopTransaction(DatabaseTransaction* transaction);
    // Takes a transaction that is being destroyed off the stack wherever it stands.
    void forgetTransaction(DatabaseTransaction* transaction);

private:
    bool isUsable();
    QString tryOpen();
    QString ask(const char* sql, const QDeadlineTimer& deadline);
    DatabaseResult checked(pg_result* result, const QString& text, const DatabaseParameters* bound);

    QString m_name;
    pg_conn* m_handle = nullptr;
    QElapsedTimer m_lastAnswer;
    std::vector<DatabaseTransaction*> m_transactions; // oldest first
};

using DatabaseConnectionPtr = std::shared_ptr<DatabaseConnection>;

} // namespace ZT
