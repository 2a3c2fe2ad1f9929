// Loading many rows at once, with COPY.
//
//     ZT::CopyRows rows;
//     for (const Folder& folder : folders)
//         rows.add(folder.id, folder.name, folder.created);
//     databaseFastCopy(connection, "admin.folder (id, name, created)", {rows.text()});
#pragma once

#include "runtime/db/query.h"

#include <QByteArrayList>

#include <concepts>
#include <string_view>

// Sends `rows`, which are in COPY's text format and may be cut anywhere, into `table`. The table
// and its columns are SQL text and never come from outside. A failure throws DatabaseSQLException,
// so that `ZT::attempt` serves here too.
void databaseFastCopy(const ZT::DatabaseConnectionPtr& connection, const QString& table,
                      const QByteArrayList& rows);

namespace ZT {

// Rows in COPY's text format. Values mean what they mean when they are bound (query.h); an empty
// optional is NULL, and a std::string must be valid UTF-8.
class CopyRows {
public:
    template <typename... Values>
    void add(const Values&... values)
    {
        ((append(values), m_text += '\t'), ...);
        m_text.back() = '\n';
    }
    const QByteArray& text() const { return m_text; }

private:
    template <std::integral Number>
    void append(Number number)
    {
        m_text += QByteArray::number(+number);
    }
    template <typename Value>
    void append(const std::optional<Value>& value)
    {
        value ? append(*value) : append(std::nullopt);
    }
    void append(std::nullopt_t);
    void append(const char* text) { appendText(text); }
    void append(const std::string& text) { appendText(text); }
    void append(const QString& text) { appendText(text.toStdString()); }
    void append(const QByteArray& bytes);
    void append(const QDateTime& time);
    void appendText(std::string_view text);

    QByteArray m_text;
};

} // namespace ZT
