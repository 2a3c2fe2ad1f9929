/*
 * Reads a PostgreSQL result through libpq and turns the text of its columns into Qt and standard
 * types. step() moves m_row through m_result, cell() picks a column of that row, and the value
 * functions build on cell(). SQL null, an unknown column and a missing row all give the same empty
 * cell, so callers get an empty value, 0 or false instead of an error.
 */
#include "runtime/db/query.h"

#include <libpq-fe.h>

#include <charconv>

namespace ZT {

// One column of the current row as the server sent it.
struct AbstractDatabaseQuery::Cell {
    // PostgreSQL's numbers of its own types, which never change.
    enum Type : unsigned {
        // No PostgreSQL type has the number 0, so it can stand for a null value.
        Null = 0,
        Bool = 16,
        Bytes = 17,
        Int8 = 20,
        Int2 = 21,
        Int4 = 23,
        Oid = 26,
        Float4 = 700,
        Float8 = 701,
        Date = 1082,
        Time = 1083,
        Timestamp = 1114,
        TimestampTz = 1184,
        Numeric = 1700,
    };

    unsigned type = Null;
    const char* data = "";
    int size = 0;

    bool readsAsInteger() const
    {
        // An empty cell counts as integer, since integer() makes 0 of it.
        return type == Int4 || type == Int8 || type == Int2 || type == Oid || type == Null;
    }
    qint64 integer() const
    {
        qint64 number = 0;
        // Needs no terminating zero. If the text is no number or too large, `number` keeps its 0.
        std::from_chars(data, data + size, number);
        return number;
    }
    QByteArray text() const { return QByteArray(data, size); }
    QByteArray bytes() const;
    QDateTime dateTime() const;
};

QByteArray AbstractDatabaseQuery::Cell::bytes() const
{
    // The hex form: "\x4142" gives the two bytes "AB".
    if (size >= 2 && data[0] == '\\' && data[1] == 'x')
        return QByteArray::fromHex(QByteArray::fromRawData(data + 2, size - 2));
    // The older escape form. The length comes separately because the bytes may include zeros;
    // libpq allocates the buffer, so it is copied and then freed with PQfreemem().
    size_t length = 0;
    unsigned char* plain = PQunescapeBytea(reinterpret_cast<const unsigned char*>(data), &length);
    const QByteArray result(reinterpret_cast<const char*>(plain), qsizetype(length));
    PQfreemem(plain);
    return result;
}

// "2026-03-29 01:59:59.123456+05:30"; a column without a time zone holds UTC.
QDateTime AbstractDatabaseQuery::Cell::dateTime() const
{
    const char* at = data;
    const char* const end = data + size;
    // Moves `at` behind the digits, or leaves it and gives 0 when there are none. Separators must
    // be skipped first: from_chars() would read "-03" as minus three.
    const auto number = [&] {
        int value = 0;
        at = std::from_chars(at, end, value).ptr;
        return value;
    };
    const auto skip = [&](char separator) { return at < end && *at == separator && ++at; };

    const int year = number();
    const int month = skip('-') ? number() : 0;
    const QDate date(year, month, skip('-') ? number() : 0);
    // "infinity", which PostgreSQL allows, ends here with year 0 and gives a null date.
    if (!date.isValid())
        return {};
    skip(' ');
    qint64 milliseconds = 0;
    // Hours, minutes, seconds. For a plain date the text has ended, so all three are 0: midnight.
    for (const int unit : {3600000, 60000, 1000}) {
        milliseconds += qint64(number()) * unit;
        skip(':');
    }
    if (skip('.')) {
        // `unit` runs 100, 10, 1, 0, so digits after the third add nothing: ".5" is 500 ms and
        // ".123456" is 123 ms.
        for (int unit = 100; at < end && *at >= '0' && *at <= '9'; unit /= 10)
            milliseconds += (*at++ - '0') * unit;
    }
    // East of Greenwich is ahead of UTC, so its offset is taken off. "+05:30" subtracts 19,800,000
    // ms, which makes 20:29:59.123 UTC on 2026-03-28 of the example above.
    const int east = skip('+') ? 1 : skip('-') ? -1 : 0;
    if (east) {
        for (const int unit : {3600000, 60000, 1000}) {
            milliseconds -= qint64(number()) * unit * east;
            skip(':');
        }
    }
    // Adding to midnight carries over into the day before or after; UTC has no clock changes that
    // could shift the sum.
    return QDateTime(date, QTime(0, 0), Qt::UTC).addMSecs(milliseconds);
}

AbstractDatabaseQuery::AbstractDatabaseQuery(const DatabaseConnectionPtr& connection,
                                             const QString& text)
    : m_connection(connection), m_text(text)
{}

AbstractDatabaseQuery::~AbstractDatabaseQuery() = default;

bool AbstractDatabaseQuery::exec(const QString& text)
{
    run([&] { return connection(text).execute(text); });
    return true;
}

DatabaseConnection& AbstractDatabaseQuery::connection(const QString& text) const
{
    if (!m_connection)
        throw DatabaseSQLException({{}, {}, "there is no connection"}, text);
    return *m_connection;
}

bool AbstractDatabaseQuery::step()
{
    const int rows = PQntuples(m_result.get());
    // Stops one past the last row, so further calls keep returning false and isValid() does too.
    m_row = std::min(m_row + 1, rows);
    return m_row < rows;
}

bool AbstractDatabaseQuery::isValid() const
{
    return m_row >= 0 && m_row < PQntuples(m_result.get());
}

int AbstractDatabaseQuery::size() const
{
    // An empty result set gives 0; a command that returns no rows gives -1.
    return PQresultStatus(m_result.get()) == PGRES_TUPLES_OK ? PQntuples(m_result.get()) : -1;
}

int AbstractDatabaseQuery::numRowsAffected() const
{
    // The count comes as text, empty for commands without one, which atoi() reads as 0.
    return isActive() ? atoi(PQcmdTuples(m_result.get())) : -1;
}

AbstractDatabaseQuery::Cell AbstractDatabaseQuery::cell(int column) const
{
    const PGresult* result = m_result.get();
    // The null test comes last, as it needs a row and column that exist.
    if (!isValid() || column < 0 || column >= PQnfields(result) ||
        PQgetisnull(result, m_row, column))
        return {};
    // Points into m_result without a copy, so a cell must not outlive the result.
    return {PQftype(result, column), PQgetvalue(result, m_row, column),
            PQgetlength(result, m_row, column)};
}

bool AbstractDatabaseQuery::isNull(int column) const
{
    return cell(column).type == Cell::Null;
}

QVariant AbstractDatabaseQuery::value(int column) const
{
    const Cell cell = this->cell(column);
    switch (cell.type) {
    case Cell::Null:
        return {};
    case Cell::Bool:
        return *cell.data == 't';
    case Cell::Int2:
    case Cell::Int4:
        return int(cell.integer());
    case Cell::Int8:
    case Cell::Oid:
        // An Oid is unsigned and reaches 4,294,967,295, too much for an int.
        return cell.integer();
    case Cell::Float4:
    case Cell::Float8:
    case Cell::Numeric:
        // A double holds about 15 digits; valueString() keeps a Numeric exactly as sent.
        return cell.text().toDouble();
    case Cell::Bytes:
        return cell.bytes();
    case Cell::Date:
        return cell.dateTime().date();
    case Cell::Time:
        return QTime::fromString(QString::fromLatin1(cell.data, cell.size), Qt::ISODateWithMs);
    case Cell::Timestamp:
    case Cell::TimestampTz:
        return cell.dateTime();
    }
    return QString::fromUtf8(cell.data, cell.size);
}

qint64 AbstractDatabaseQuery::valueLongLong(int column) const
{
    const Cell cell = this->cell(column);
    return cell.readsAsInteger() ? cell.integer() : value(column).toLongLong();
}

quint64 AbstractDatabaseQuery::valueULongLong(int column) const
{
    const Cell cell = this->cell(column);
    // A negative number wraps: -1 becomes 18,446,744,073,709,551,615.
    return cell.readsAsInteger() ? quint64(cell.integer()) : value(column).toULongLong();
}

double AbstractDatabaseQuery::valueDouble(int column) const
{
    return value(column).toDouble();
}

bool AbstractDatabaseQuery::valueBool(int column) const
{
    const Cell cell = this->cell(column);
    return cell.type == Cell::Bool ? *cell.data == 't' : value(column).toBool();
}

QString AbstractDatabaseQuery::valueString(int column) const
{
    const Cell cell = this->cell(column);
    // These types would read badly as sent: a bool would be "t" instead of "true". The others keep
    // the server's text.
    switch (cell.type) {
    case Cell::Bool:
    case Cell::Bytes:
    case Cell::Timestamp:
    case Cell::TimestampTz:
        return value(column).toString();
    }
    return QString::fromUtf8(cell.data, cell.size);
}

std::string AbstractDatabaseQuery::valueStdString(int column) const
{
    const Cell cell = this->cell(column);
    switch (cell.type) {
    case Cell::Bool:
    case Cell::Timestamp:
    case Cell::TimestampTz:
        return value(column).toString().toStdString();
    case Cell::Bytes:
        // Without the detour through QString, bytes that are no valid UTF-8 survive.
        return cell.bytes().toStdString();
    }
    return std::string(cell.data, size_t(cell.size));
}

QByteArray AbstractDatabaseQuery::valueByteArray(int column) const
{
    const Cell cell = this->cell(column);
    // Other types give the server's text, so a bool is "t" here, not "true".
    return cell.type == Cell::Bytes ? cell.bytes() : cell.text();
}

QDateTime AbstractDatabaseQuery::valueDateTime(int column) const
{
    return value(column).toDateTime();
}

} // namespace ZT
