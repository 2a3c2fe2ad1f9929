#include "runtime/db/connection.h"

#include "runtime/db/database_mgr.h"
#include "runtime/log.h"
#include "runtime/process/dot_env.h"
#include "runtime/quit_flag.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QThread>

#include <libpq-fe.h>
#include <poll.h>

#include <atomic>

namespace ZT {
namespace {

constexpr int kOpenAttempts = 10;
constexpr int kPauseBetweenAttempts = 1000;
constexpr int kAttemptLimit = 5000;
constexpr int kTrustAfterAnswer = 1000;
constexpr char kSessionSetup[] = "SET client_min_messages TO WARNING; SET datestyle TO ISO";
const QString kNoAnswer = QStringLiteral("no answer within 5 seconds");

std::atomic<bool> isOutageTold{false};

// The four letters "ZTLK": the range of this system's own advisory locks.
constexpr quint64 kLockRange = quint64(0x5A544C4B) << 32;

quint64 lockKey(quint64 key)
{
    return key >> 32 ? key : kLockRange | key;
}

bool isEnding()
{
    return isQuitRequested() || isTerminationRequested();
}

QString connectionMessage(const pg_conn* handle)
{
    return QString::fromUtf8(PQerrorMessage(handle)).simplified();
}

// Warnings of the server are no errors of ours; libpq would print them.
void noteServerMessage(void*, const PGresult* notice)
{
    if (const char* message = PQresultErrorField(notice, PG_DIAG_MESSAGE_PRIMARY))
        logMessage(kLogDebug, "PostgreSQL: %1", message);
}

bool waitForSocket(const pg_conn* handle, short events, const QDeadlineTimer& deadline)
{
    pollfd entry{PQsocket(handle), events, 0};
    int ready;
    do
        ready = poll(&entry, 1, int(deadline.remainingTime()));
    while (ready < 0 && errno == EINTR);
    return ready > 0;
}

// libpq reads a statement up to its first zero byte: half a condition may be a condition too.
void requireWhole(const QByteArray& sql, const QString& text)
{
    if (sql.contains('\0'))
        throw DatabaseSQLException({{}, {}, "the statement holds a zero byte"}, text);
}

// The server quotes a value that it can't read, and that may be a password.
QString withoutValues(QByteArray message, const DatabaseParameters& bound)
{
    for (size_t i = 0; i < bound.values.size(); ++i) {
        if (bound.values[i] && bound.lengths[i] > 0 && !bound.formats[i])
            message.replace('"' + QByteArray(bound.values[i], bound.lengths[i]) + '"', "\"...\"");
    }
    return QString::fromUtf8(message);
}

} // namespace

void DatabaseResultDeleter::operator()(pg_result* result) const
{
    PQclear(result);
}

DatabaseConnection::DatabaseConnection(const QString& name) : m_name(name) {}

DatabaseConnection::~DatabaseConnection()
{
    close();
}

void DatabaseConnection::close()
{
    PQfinish(m_handle);
    m_handle = nullptr;
}

bool DatabaseConnection::isOpen() const
{
    return m_handle && PQstatus(m_handle) == CONNECTION_OK;
}

DatabaseConnection::ServerTransaction DatabaseConnection::serverTransaction() const
{
    if (!isOpen() || PQtransactionStatus(m_handle) == PQTRANS_IDLE)
        return ServerTransaction::None;
    return PQtransactionStatus(m_handle) == PQTRANS_INTRANS ? ServerTransaction::Open
                                                            : ServerTransaction::Failed;
}

// Between statements a server says nothing, unless it is about to close the connection. A pooler
// says nothing even then, and keeps the next statement waiting for minutes: after a pause it is
// asked first.
bool DatabaseConnection::isUsable()
{
    return isOpen() && !waitForSocket(m_handle, POLLIN, QDeadlineTimer(0)) &&
           (!m_lastAnswer.hasExpired(kTrustAfterAnswer) ||
            ask(kSessionSetup, QDeadlineTimer(kAttemptLimit)).isNull());
}

void DatabaseConnection::ensureOpen(const QString& statement)
{
    if (hasTransaction()) {
        if (serverTransaction() == ServerTransaction::None)
            throw DatabaseSQLException({{}, {}, "the transaction is lost"}, statement);
        return;
    }
    if (isUsable())
        return;
    for (int left = kOpenAttempts - 1;; --left) {
        const QString reason = tryOpen();
        if (reason.isNull()) {
            isOutageTold = false;
            return;
        }
        close();
        if (left > 0 && !isEnding()) {
            // At once, for whoever asks why a service that has just been started is deaf.
            logMessage(isOutageTold.exchange(true) ? kLogInfo : kLogFatal,
                       "cannot open database connection: %1, retries left %2 (waiting 1 second)",
                       reason, left);
            QThread::msleep(kPauseBetweenAttempts);
        }
        if (left == 0 || isEnding()) {
            logMessage(kLogFatal, "cannot open database connection: %1", reason);
            qDebug("%s", qUtf8Printable(reason));
            throw DatabaseMgrException(DatabaseMgrException::NotOpened);
        }
    }
}

// One attempt; the reason when it failed, else a null text. A pooler accepts connections while the
// server behind it is down: only an answered statement proves that there is a database.
QString DatabaseConnection::tryOpen()
{
    close();
    const QByteArray database = qEnvironmentVariable("PGDATABASE", QStringLiteral("mdm")).toUtf8();
    const QByteArray port = QByteArray::number(databasePort());
    const QByteArray connectTimeout = QByteArray::number(kAttemptLimit / 1000);
    const QByteArray application =
        fillText("%1_%2", QCoreApplication::applicationName(), m_name).toUtf8();
    // The environment has the password of the start; a wrong one may have been corrected since.
    const std::optional<QByteArray> password = currentDotEnvValue("PGPASSWORD");
    const std::pair<const char*, const char*> settings[] = {
        {"dbname", database},
        {"password", password ? password->constData() : nullptr},
        {"user", "django"},
        {"port", port},
        {"application_name", application},
        {"client_encoding", "UTF8"},
        // For each address of each host: the library goes on to the next one only by this.
        {"connect_timeout", connectTimeout},
        // For a server on another machine that vanishes without a word.
        {"keepalives_idle", "30"},
        {"keepalives_interval", "10"},
        {"keepalives_count", "3"},
        {"tcp_user_timeout", "60000"},
        {nullptr, nullptr},
    };
    const char* keywords[std::size(settings)];
    const char* values[std::size(settings)];
    for (size_t i = 0; i < std::size(settings); ++i)
        std::tie(keywords[i], values[i]) = settings[i];

    m_handle = PQconnectdbParams(keywords, values, 0);
    if (!m_handle)
        return QStringLiteral("out of memory");
    if (PQstatus(m_handle) != CONNECTION_OK)
        return connectionMessage(m_handle);
    PQsetNoticeReceiver(m_handle, noteServerMessage, nullptr);
    return ask(kSessionSetup, QDeadlineTimer(kAttemptLimit));
}

// For what any server that lives does at once. The reason when it didn't, else a null text.
QString DatabaseConnection::ask(const char* sql, const QDeadlineTimer& deadline)
{
    if (!PQsendQuery(m_handle, sql))
        return connectionMessage(m_handle);
    QString reason;
    for (;;) {
        while (PQisBusy(m_handle)) {
            if (!waitForSocket(m_handle, POLLIN, deadline))
                return kNoAnswer;
            if (!PQconsumeInput(m_handle))
                return connectionMessage(m_handle);
        }
        const DatabaseResult result(PQgetResult(m_handle));
        if (!result) {
            m_lastAnswer.start();
            return reason;
        }
        if (PQresultStatus(result.get()) != PGRES_COMMAND_OK)
            reason = connectionMessage(m_handle) + QLatin1Char(' ');
    }
}

void DatabaseConnection::begin()
{
    ensureOpen();
    constexpr char sql[] = "BEGIN TRANSACTION";
    const QString reason = ask(sql, QDeadlineTimer(kAttemptLimit));
    if (reason.isNull())
        return;
    close();
    throw DatabaseSQLException({{}, reason, "no transaction could be begun"}, sql);
}

DatabaseResult DatabaseConnection::execute(const QString& text)
{
    ensureOpen(text);
    const QByteArray sql = text.toUtf8();
    requireWhole(sql, text);
    return checked(PQexec(m_handle, sql), text, nullptr);
}

DatabaseResult DatabaseConnection::execute(const QString& text, const QByteArray& sql,
                                           const DatabaseParameters& parameters)
{
    ensureOpen(text);
    requireWhole(sql, text);
    // The types stay open, so that the server takes each value for what its column is.
    return checked(PQexecParams(m_handle, sql, int(parameters.values.size()), nullptr,
                                parameters.values.data(), parameters.lengths.data(),
                                parameters.formats.data(), 0),
                   text, &parameters);
}

void DatabaseConnection::copyIn(const QString& text, const QByteArrayList& rows)
{
    const auto failure = [&](const char* step, const pg_result* result) {
        // Without the detail and the context, which quote the row.
        const char* message = PQresultErrorField(result, PG_DIAG_MESSAGE_PRIMARY);
        return DatabaseSQLException(
            {QString::fromLatin1(PQresultErrorField(result, PG_DIAG_SQLSTATE)),
             QString::fromLatin1(step).arg(message ? QString::fromUtf8(message)
                                                   : connectionMessage(m_handle)),
             "the rows could not be copied"},
            text);
    };

    ensureOpen(text);
    const DatabaseResult start(PQexec(m_handle, text.toUtf8()));
    if (PQresultStatus(start.get()) != PGRES_COPY_IN)
        throw failure("COPY START command failed: %1", start.get());
    // In pieces: libpq copies each into a buffer that never shrinks.
    constexpr qsizetype kPiece = 256 * 1024;
    for (const QByteArray& row : rows) {
        for (qsizetype sent = 0; sent < row.size(); sent += kPiece) {
            if (PQputCopyData(m_handle, row.data() + sent, int(qMin(kPiece, row.size() - sent))) <=
                0)
                throw failure("COPY ROW command failed: %1", nullptr);
        }
    }
    if (PQputCopyEnd(m_handle, nullptr) <= 0)
        throw failure("COPY END command failed: %1", nullptr);
    const DatabaseResult end(PQgetResult(m_handle));
    while (DatabaseResult(PQgetResult(m_handle))) {
    }
    if (PQresultStatus(end.get()) != PGRES_COMMAND_OK)
        throw failure("COPY get result failed: %1", end.get());
    m_lastAnswer.start();
}

DatabaseResult DatabaseConnection::checked(pg_result* handle, const QString& text,
                                           const DatabaseParameters* bound)
{
    DatabaseResult result(handle);
    const auto status = PQresultStatus(handle);
    if (status == PGRES_COMMAND_OK || status == PGRES_TUPLES_OK) {
        m_lastAnswer.start();
        return result;
    }

    DatabaseError error;
    error.nativeCode = QString::fromLatin1(PQresultErrorField(handle, PG_DIAG_SQLSTATE));
    const char* message = PQresultErrorField(handle, PG_DIAG_MESSAGE_PRIMARY);
    error.databaseText = !message ? connectionMessage(m_handle)
                         : bound  ? withoutValues(message, *bound)
                                  : QString::fromUtf8(message);
    error.driverText = isOpen() ? QStringLiteral("the statement failed")
                                : QStringLiteral("the connection to the database is lost");
    throw DatabaseSQLException(error, text);
}

void DatabaseConnection::startTransaction(DatabaseTransaction* transaction)
{
    m_transactions.push_back(transaction);
}

void DatabaseConnection::stopTransaction(DatabaseTransaction* transaction)
{
    if (hasTransaction() && m_transactions.back() == transaction)
        m_transactions.pop_back();
    else
        logMessage(kLogFatal, "Trying to stop a transaction in the wrong order.");
}

void DatabaseConnection::forgetTransaction(DatabaseTransaction* transaction)
{
    std::erase(m_transactions, transaction);
}

bool DatabaseConnection::advisoryTransactionLock(quint64 key, unsigned flags)
{
    if (!hasTransaction()) {
        logMessage(kLogFatal, "Trying a transaction level lock outside of a transaction for key %1",
                   key);
    }
    const QString text =
        fillText("select pg_%1advisory_xact_lock%2(%3)", flags & TryLock ? "try_" : "",
                 flags & SharedLock ? "_shared" : "", qint64(lockKey(key)));
    const DatabaseResult result = execute(text);
    return !(flags & TryLock) || *PQgetvalue(result.get(), 0, 0) == 't';
}

bool DatabaseConnection::isAdvisoryLockHeld(quint64 key, bool exclusiveOnly)
{
    const quint64 full = lockKey(key);
    const DatabaseResult result = execute(
        fillText("SELECT EXISTS(SELECT 1 FROM pg_locks WHERE locktype='advisory' AND classid=%1 "
                 "AND objid=%2 "
                 "AND objsubid=1 AND database=(SELECT oid FROM pg_database WHERE "
                 "datname=current_database())%3)",
                 full >> 32, full & 0xffffffff, exclusiveOnly ? " AND mode='ExclusiveLock'" : ""));
    return *PQgetvalue(result.get(), 0, 0) == 't';
}

} // namespace ZT
