// Bound statements and typed access to their rows.
//
//     ZT::DatabaseQuery query(connection, "SELECT id, name FROM admin.folder WHERE parent_id = ?");
//     query.addBindValue(parent);
//     while (query.next())
//         folders.insert(query.valueUInt(0), query.valueString(1));
//
// Placeholders are "?" or ":name". A "?" is an operator of jsonb when a literal, another
// placeholder, "|" or "&" follows it, and wherever the statement has named placeholders.
//
// How values travel: QVariant() and invalid dates are NULL; a text is a text, also an empty or null
// one, and ends at its first U+0000, which PostgreSQL can't hold; a bool fits boolean and integer
// columns; date-times travel as UTC and come back as UTC. A QByteArray is for `bytea` alone: "1234"
// would arrive in an integer column as 825373492, and `jsonb` refuses it. Lists and maps have no
// form, and binding one throws: see `idArray` and `textArray`.
//
// A failed statement throws DatabaseSQLException.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/db/placeholders.h"
#include "runtime/log.h"

#include <QDateTime>
#include <QVariant>

#include <optional>
#include <string>
#include <vector>

namespace ZT {

// What can be bound: all that a QVariant takes, and `long`, which 64-bit message fields are.
class BoundValue : public QVariant {
public:
    using QVariant::QVariant;
    BoundValue(const QVariant& value) : QVariant(value) {}
    BoundValue(long value) : QVariant(qlonglong(value)) {}
    BoundValue(unsigned long value) : QVariant(qulonglong(value)) {}
};

class AbstractDatabaseQuery {
public:
    virtual ~AbstractDatabaseQuery();

    // Runs the text as it stands.
    bool exec(const QString& text);

    // Columns of the current row, counted from 0. NULL reads as 0, false or empty, and so does
    // every column without a row.
    QVariant value(int column) const;
    int valueInt(int column) const { return int(valueLongLong(column)); }
    quint32 valueUInt(int column) const { return quint32(valueLongLong(column)); }
    qint64 valueLongLong(int column) const;
    quint64 valueULongLong(int column) const;
    double valueDouble(int column) const;
    bool valueBool(int column) const;
    QString valueString(int column) const;
    std::string valueStdString(int column) const;
    QByteArray valueByteArray(int column) const;
    QDateTime valueDateTime(int column) const;
    bool isNull(int column) const;

    bool isValid() const;                                 // stands on a row
    bool isActive() const { return m_result != nullptr; } // has run
    int size() const;            // rows of the result; -1 when the statement returns none
    int numRowsAffected() const; // -1 before the statement has run
    const DatabaseError& lastError() const { return m_error; }

protected:
    struct Cell;

    AbstractDatabaseQuery(const DatabaseConnectionPtr& connection, const QString& text);
    AbstractDatabaseQuery(AbstractDatabaseQuery&&) = default;
    AbstractDatabaseQuery& operator=(AbstractDatabaseQuery&&) = default;

    DatabaseConnection& connection(const QString& text) const;
    // Takes the result that `execute` gives as the current one.
    template <typename Execute>
    void run(const Execute& execute)
    {
        m_result.reset();
        m_row = -1;
        m_error = {};
        try {
            m_result = execute();
        } catch (const DatabaseSQLException& exception) {
            m_error = exception.error();
            throw;
        }
    }
    bool step();
    Cell cell(int column) const;

    DatabaseConnectionPtr m_connection;
    QString m_text;
    DatabaseResult m_result;
    int m_row = -1;
    DatabaseError m_error;
};

class DatabaseQuery : public AbstractDatabaseQuery {
public:
    explicit DatabaseQuery(const DatabaseConnectionPtr& connection, const QString& text = {});
    DatabaseQuery(DatabaseQuery&&) = default;
    DatabaseQuery& operator=(DatabaseQuery&&) = default;

    void setQuery(const QString& text);
    void setQueryAndPrepare(const QString& text);
    // Finds the placeholders; the first bind does it by itself. The server keeps nothing, so that a
    // pooler may hand every transaction to another of its connections.
    void prepare();

    // Values stay bound for the next run. Binding ends the current result.
    void bindValue(const QString& name, const BoundValue& value); // with its colon: ":id"
    void bindValue(int position, const BoundValue& value);        // counted from 0
    void addBindValue(const BoundValue& value);
    // All values in order: query.bindValues(name, type, id)
    template <typename... Values>
    void bindValues(const Values&... values)
    {
        m_nextPosition = 0;
        (addBindValue(values), ...);
    }

    using AbstractDatabaseQuery::exec;
    bool exec();
    bool execDirect(const QString& text);
    bool next(); // runs the statement first when it hasn't run
    bool execAndNext();

    // Column 0 of the next row; 0 without one.
    quint32 nextUInt();
    quint64 nextULongLong();

    // Run the statement and give column 0 of its first row; without a row DatabaseMgrException
    // code 3.
    int scalarInt();
    quint32 scalarUInt();
    qint64 scalarLongLong();
    quint64 scalarULongLong();
    bool scalarBool();
    QString scalarString();
    int execScalarInt(const QString& text);
    QString execScalarString(const QString& text);

private:
    void requireRow(bool found) const;

    bool m_prepared = false;
    PlaceholderText m_statement;
    std::vector<std::optional<QVariant>> m_values; // one for each placeholder
    size_t m_nextPosition = 0;
};

// Does `work`. When a statement fails in it, writes `text` to the log, the reason in its last
// marker, and passes the exception on:
//
//     return ZT::logFailure([&] { ... }, "unable to rename item %1, reason = %2", id);
template <typename Work, typename... Values>
decltype(auto) logFailure(Work&& work, const char* text, const Values&... values)
{
    try {
        return std::forward<Work>(work)();
    } catch (const DatabaseSQLException& exception) {
        logMessage(kLogFatal, text, values..., exception.what());
        throw;
    }
}

// The ids as the text of an array, for "id = ANY(?::bigint[])". No ids make an empty array, which
// matches nothing.
template <typename Ids>
QString idArray(const Ids& ids)
{
    QString text = QStringLiteral("{");
    for (const auto id : ids) {
        if (text.size() > 1)
            text += QLatin1Char(',');
        text += QString::number(id);
    }
    return text + QLatin1Char('}');
}

// The same for texts: "unnest(?::text[])". Each is taken literally and ends at its first U+0000.
QString textArray(const QStringList& texts);

} // namespace ZT
