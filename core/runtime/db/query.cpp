/*
 * Binds values to a statement, runs it and hands out its rows. prepare() numbers the placeholders,
 * the bind functions fill one slot for each, and exec() converts the slots to wire form and sends
 * them along with the statement. Without prepare() or a bind, exec() sends the text as it stands.
 * A new text or a bind drops the current result, which makes next() run the statement again.
 */
#include "runtime/db/query.h"

namespace ZT {
namespace {

// The bytes of a value and their form; nothing for NULL.
struct WireValue {
    QByteArray bytes;
    bool isBinary = false;
    bool isNull = false;
};

WireValue toWire(const QVariant& value, const QString& statement)
{
    // Qt 6 doesn't count a variant that holds a null QString or an invalid date as null, so such a
    // text stays a text and the date cases below set isNull themselves.
    if (value.isNull())
        return {{}, false, true};
    switch (value.typeId()) {
    case QMetaType::Bool:
        return {value.toBool() ? "1" : "0"};
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::LongLong:
        return {QByteArray::number(value.toLongLong())};
    case QMetaType::ULongLong:
        return {QByteArray::number(value.toULongLong())};
    case QMetaType::Double:
    case QMetaType::Float:
        // The shortest form that reads back as the same double: 0.1 is sent as "0.1", and no
        // digits are lost to a fixed precision.
        return {QByteArray::number(value.toDouble(), 'g', QLocale::FloatingPointShortest)};
    case QMetaType::QStringList:
    case QMetaType::QByteArrayList:
    case QMetaType::QVariantList:
    case QMetaType::QVariantMap:
    case QMetaType::QVariantHash:
    case QMetaType::QJsonArray:
    case QMetaType::QJsonObject:
    case QMetaType::QJsonDocument:
        throw DatabaseSQLException(
            {{}, QLatin1String(value.typeName()), "a value of this type can't be bound"},
            statement);
    case QMetaType::QByteArray:
        // The binary form needs no escaping and may hold zero bytes, since exec() passes the
        // length along.
        return {value.toByteArray(), true};
    case QMetaType::QDateTime: {
        const QDateTime time = value.toDateTime().toUTC();
        return {time.toString(Qt::ISODateWithMs).toLatin1(), false, !time.isValid()};
    }
    case QMetaType::QDate:
        return {value.toDate().toString(Qt::ISODate).toLatin1(), false, !value.toDate().isValid()};
    case QMetaType::QTime:
        return {value.toTime().toString(Qt::ISODateWithMs).toLatin1(), false,
                !value.toTime().isValid()};
    }
    QByteArray text = value.toString().toUtf8();
    // PostgreSQL refuses a zero byte, and with it the whole transaction of a batch.
    if (const qsizetype zero = text.indexOf('\0'); zero >= 0)
        text.truncate(zero);
    return {text};
}

} // namespace

DatabaseQuery::DatabaseQuery(const DatabaseConnectionPtr& connection, const QString& text)
    : AbstractDatabaseQuery(connection, text)
{}

void DatabaseQuery::setQuery(const QString& text)
{
    // The same text keeps its preparation, its bound values and its result.
    if (text == m_text)
        return;
    m_text = text;
    m_prepared = false;
    m_result.reset();
}

void DatabaseQuery::prepare()
{
    if (m_prepared)
        return;
    m_statement = numberPlaceholders(m_text);
    // An empty slot means that nothing was bound, which exec() refuses; a bound NULL is a slot
    // that holds QVariant().
    m_values.assign(m_statement.names.size(), std::nullopt);
    m_nextPosition = 0;
    m_prepared = true;
}

void DatabaseQuery::setQueryAndPrepare(const QString& text)
{
    setQuery(text);
    prepare();
}

void DatabaseQuery::bindValue(const QString& name, const BoundValue& value)
{
    prepare();
    m_result.reset();
    const QByteArray wanted = name.toUtf8();
    bool found = false;
    // The loop goes on after a match, since a name that occurs twice has two slots.
    for (size_t i = 0; i < m_values.size(); ++i) {
        if (m_statement.names[i] == wanted) {
            m_values[i] = value;
            found = true;
        }
    }
    if (!found)
        throw DatabaseSQLException({{}, {}, "no placeholder is called " + name}, m_text);
}

void DatabaseQuery::bindValue(int position, const BoundValue& value)
{
    prepare();
    m_result.reset();
    if (position < 0 || size_t(position) >= m_values.size())
        throw DatabaseSQLException({{}, {}, "there are fewer placeholders than values"}, m_text);
    m_values[size_t(position)] = value;
}

void DatabaseQuery::addBindValue(const BoundValue& value)
{
    prepare();
    bindValue(int(m_nextPosition), value);
    // Counted after the bind, so that a bind that throws doesn't move the position.
    ++m_nextPosition;
}

bool DatabaseQuery::exec()
{
    if (!m_prepared)
        return execDirect(m_text);
    // The next addBindValue() starts again at the first placeholder, ready for another run.
    m_nextPosition = 0;

    // Owns the bytes that parameters.values points into, so it must live until the statement has
    // been executed.
    std::vector<WireValue> wire;
    wire.reserve(m_values.size());
    DatabaseParameters parameters;
    for (const auto& value : m_values) {
        if (!value)
            throw DatabaseSQLException({{}, {}, "a placeholder has no value"}, m_text);
        const WireValue& bound = wire.emplace_back(toWire(*value, m_text));
        // libpq takes a null pointer for NULL; an empty text still has a pointer, to its
        // terminating zero.
        parameters.values.push_back(bound.isNull ? nullptr : bound.bytes.constData());
        parameters.lengths.push_back(int(bound.bytes.size()));
        parameters.formats.push_back(bound.isBinary);
    }
    run([&] { return connection(m_text).execute(m_text, m_statement.sql, parameters); });
    return true;
}

bool DatabaseQuery::execDirect(const QString& text)
{
    setQuery(text);
    return exec(text);
}

bool DatabaseQuery::next()
{
    // A run leaves a result behind, so a loop over next() doesn't start the statement anew at each
    // row.
    if (!isActive())
        exec();
    return step();
}

bool DatabaseQuery::execAndNext()
{
    return exec() && step();
}

quint32 DatabaseQuery::nextUInt()
{
    next();
    return valueUInt(0);
}

quint64 DatabaseQuery::nextULongLong()
{
    next();
    return valueULongLong(0);
}

void DatabaseQuery::requireRow(bool found) const
{
    // Tells a missing row from a NULL in column 0, which the scalar functions read as 0, false or
    // empty.
    if (!found)
        throw DatabaseMgrException(DatabaseMgrException::NoResult);
}

int DatabaseQuery::scalarInt()
{
    requireRow(execAndNext());
    return valueInt(0);
}

quint32 DatabaseQuery::scalarUInt()
{
    requireRow(execAndNext());
    return valueUInt(0);
}

qint64 DatabaseQuery::scalarLongLong()
{
    requireRow(execAndNext());
    return valueLongLong(0);
}

quint64 DatabaseQuery::scalarULongLong()
{
    requireRow(execAndNext());
    return valueULongLong(0);
}

bool DatabaseQuery::scalarBool()
{
    requireRow(execAndNext());
    return valueBool(0);
}

QString DatabaseQuery::scalarString()
{
    requireRow(execAndNext());
    return valueString(0);
}

int DatabaseQuery::execScalarInt(const QString& text)
{
    requireRow(execDirect(text) && step());
    return valueInt(0);
}

QString DatabaseQuery::execScalarString(const QString& text)
{
    requireRow(execDirect(text) && step());
    return valueString(0);
}

QString textArray(const QStringList& texts)
{
    QString array = QStringLiteral("{");
    for (const QString& text : texts) {
        // Before the first text the array is only "{", of size 1, so commas begin with the second:
        // a"b and c give {"a\"b","c"}. The quotes keep commas, braces and the word NULL literal.
        array += QLatin1String(array.size() > 1 ? ",\"" : "\"");
        for (const QChar character : text) {
            if (character.isNull())
                break;
            if (character == u'"' || character == u'\\')
                array += u'\\';
            array += character;
        }
        array += u'"';
    }
    return array + u'}';
}

} // namespace ZT
