// Texts made from values, and texts changed into the form that somebody expects.
#pragma once

#include <QByteArray>
#include <QDateTime>
#include <QString>
#include <QStringList>

// Code units with the high byte first, without a byte-order mark.
QByteArray toUtf16BigEndian(const QString& text);
// `units` as they were stored, so still in that order.
QString fromUtf16BigEndian(const char16_t* units, qsizetype count);

// In decimal, with the separator between them.
template <typename Numbers>
QString joinNumbers(const Numbers& numbers, const char* separator)
{
    QStringList texts;
    for (const auto number : numbers)
        texts.append(QString::number(number));
    return texts.join(QLatin1String(separator));
}

// "rwxr-xr-x". A set-user-id or set-group-id bit shows as "S", the sticky bit as "t" or "T".
QString unixModeString(quint32 mode);
// The bytes of the code from the highest on, up to the first zero.
QString fourCharCodeToString(quint32 code);
// How a registry file names a kind of value; "Unknown" for a number without a kind.
QString registryValueTypeName(int kind);

// Replaces what some file system forbids in names, the separators "/" and "\" included. The length
// stays.
QString sanitizeFileName(const QString& text, QChar replacement = QLatin1Char('_'));

// Splits a command line at white space. Double quotes hold a token together and stay part of it. A
// backslash takes the next character as it is, or is an ordinary character with `keepBackslashes`.
QStringList splitArguments(const QString& text, bool keepBackslashes);

// The part after the first "=", or all of it without one.
QString valueAfterEquals(const QString& text);

// Change the first letter of each word; blanks between words become single ones.
QString capitalizeWords(const QString& text);
QString lowercaseWords(const QString& text);
QString underscoresToBlanks(const QString& text);
QString blanksToUnderscores(const QString& text);

// Accepts white space around the date; invalid when the text is none.
QDateTime dateTimeFromString(const QString& text, Qt::DateFormat format);
