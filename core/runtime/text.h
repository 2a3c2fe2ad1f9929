// Texts with numbered markers, filled in one pass: a value that itself contains "%1" stays as it
// is.
#pragma once

#include <QByteArray>
#include <QString>

#include <string>
#include <type_traits>

// Turns values of many types into QString and puts them in the place of a pattern's markers.
// fillText converts each value by the toText that fits its type and hands all of them to one call
// of QString::arg; chained calls would search the inserted values for markers again.
inline QString toText(const QString& value)
{
    return value;
}
inline QString toText(QStringView value)
{
    return value.toString();
}
inline QString toText(QLatin1String value)
{
    return value;
}
inline QString toText(const QByteArray& value)
{
    return QString::fromUtf8(value);
}
inline QString toText(const std::string& value)
{
    return QString::fromStdString(value);
}
inline QString toText(const char* value)
{
    return QString::fromUtf8(value);
}
inline QString toText(QChar value)
{
    return QString(value);
}
// A char is a letter, not a number: 'A' gives "A", not "65".
inline QString toText(char value)
{
    return QString(QLatin1Char(value));
}
// Chosen over the template for numbers, as a plain function wins when both fit equally well.
inline QString toText(bool value)
{
    return value ? QStringLiteral("true") : QStringLiteral("false");
}

// Floating-point values get six significant digits: 0.1234567 becomes "0.123457".
template <typename Number>
requires std::is_arithmetic_v<Number> QString toText(Number value)
{
    return QString::number(value);
}

// Enums appear as their number. The cast is needed for scoped ones, which don't convert by
// themselves.
template <typename Enum>
requires std::is_enum_v<Enum> QString toText(Enum value)
{
    return QString::number(static_cast<qint64>(value));
}

// `pattern` with its markers %1, %2 … replaced by the values in order.
template <typename... Values>
QString fillText(const QString& pattern, const Values&... values)
{
    return pattern.arg(toText(values)...);
}

template <typename... Values>
QString fillText(const char* pattern, const Values&... values)
{
    return fillText(QString::fromUtf8(pattern), values...);
}
