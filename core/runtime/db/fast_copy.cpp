/*
 * Sends rows with COPY and writes single values in its text format, where a backslash, tab or line
 * end inside a value has to be escaped.
 */
#include "runtime/db/fast_copy.h"

void databaseFastCopy(const ZT::DatabaseConnectionPtr& connection, const QString& table,
                      const QByteArrayList& rows)
{
    connection->copyIn(QStringLiteral("COPY %1 FROM STDIN").arg(table), rows);
}

namespace ZT {

void CopyRows::append(std::nullopt_t)
{
    m_text += "\\N";
}

void CopyRows::append(const QByteArray& bytes)
{
    // COPY removes one backslash, so that bytea reads \x and hex digits: the bytes 01 FF are
    // written as \\x01ff.
    m_text += "\\\\x";
    m_text += bytes.toHex();
}

void CopyRows::append(const QDateTime& time)
{
    if (time.isValid())
        m_text += time.toUTC().toString(Qt::ISODateWithMs).toLatin1();
    else
        append(std::nullopt);
}

void CopyRows::appendText(std::string_view text)
{
    text = text.substr(0, text.find('\0'));
    constexpr std::string_view kSpecial = "\\\t\n\r";
    // Matches kSpecial index by index: a tab, found at 1, becomes a backslash and "t".
    constexpr std::string_view kEscaped = "\\tnr";
    for (size_t at; (at = text.find_first_of(kSpecial)) != text.npos; text.remove_prefix(at + 1))
        m_text.append(text.data(), qsizetype(at))
            .append('\\')
            .append(kEscaped[kSpecial.find(text[at])]);
    m_text.append(text.data(), qsizetype(text.size()));
}

} // namespace ZT
