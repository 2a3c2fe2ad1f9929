/*
 * Rewrites the placeholders of a statement as $1, $2 and so on, from left to right.
 * numberPlaceholders runs number() over the UTF-8 text, first for names and, when none turn up,
 * again for question marks. At each position endOfOpaque tells how much must be copied untouched;
 * what remains is a cast, a placeholder or a single byte to copy. The names are gathered in the
 * order of the numbers, so index 0 belongs to $1.
 */
#include "runtime/db/placeholders.h"

#include <string_view>

namespace ZT {
namespace {

bool isNameStart(char c)
{
    // The high bit marks a byte of a non-ASCII UTF-8 character, which PostgreSQL allows in names.
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || (c & 0x80);
}

bool isNamePart(char c)
{
    return isNameStart(c) || (c >= '0' && c <= '9');
}

bool isBlank(char c)
{
    return c == ' ' || (c >= '\t' && c <= '\r');
}

size_t endOfName(std::string_view text, size_t from)
{
    while (from < text.size() && isNamePart(text[from]))
        ++from;
    return from;
}

// Past what begins at `from` and holds no placeholders: a quoted text or name, a comment. `from`
// itself when nothing of the kind begins there.
size_t endOfOpaque(std::string_view text, size_t from)
{
    const auto after = [text](size_t found, size_t length) {
        return found == std::string_view::npos ? text.size() : found + length;
    };
    const std::string_view rest = text.substr(from);
    if (rest[0] == '\'' || rest[0] == '"') {
        // A backslash escapes only in E'...', and the E must stand alone: in date'...' the e ends
        // a longer name.
        const bool escapes = rest[0] == '\'' && from > 0 && (text[from - 1] | 0x20) == 'e' &&
                             (from == 1 || !isNamePart(text[from - 2]));
        size_t at = from + 1;
        // A doubled quote ends one text and begins the next, which comes to the same.
        while (at < text.size() && text[at] != rest[0])
            at += escapes && text[at] == '\\' ? 2 : 1;
        // An escape skips two bytes and may pass the end of an unclosed text, hence the limit.
        return std::min(at + 1, text.size());
    }
    if (rest.starts_with("--"))
        return after(text.find('\n', from), 1);
    if (rest.starts_with("/*")) {
        size_t at = from + 2;
        for (int depth = 1; depth > 0 && at < text.size(); ++at) {
            const std::string_view pair = text.substr(at, 2);
            if (pair == "*/" || pair == "/*") {
                depth += pair == "/*" ? 1 : -1;
                ++at;
            }
        }
        return std::min(at, text.size());
    }
    // A text in dollar quotes runs from "$$" or "$tag$" to the same tag again. After a name
    // character the dollar belongs to the name.
    if (rest[0] == '$' && (from == 0 || !isNamePart(text[from - 1]))) {
        const size_t tagEnd = endOfName(text, from + 1);
        if (tagEnd < text.size() && text[tagEnd] == '$') {
            const std::string_view tag = text.substr(from, tagEnd + 1 - from);
            return after(text.find(tag, tagEnd + 1), tag.size());
        }
    }
    return from;
}

// Whether the "?" at `at` is an operator of jsonb by what follows it.
bool isOperator(std::string_view text, size_t at)
{
    // "?|" is the operator, but "?||" is a placeholder followed by a concatenation.
    const std::string_view rest = text.substr(at + 1);
    if ((rest.starts_with('|') && !rest.starts_with("||")) || rest.starts_with('&'))
        return true;
    const auto next = std::find_if_not(rest.begin(), rest.end(), isBlank);
    return next != rest.end() && (*next == '\'' || *next == '?' || *next == '$');
}

PlaceholderText number(std::string_view text, bool named)
{
    PlaceholderText result;
    result.sql.reserve(qsizetype(text.size()) + 16);
    const auto copy = [&](size_t from, size_t to) {
        result.sql.append(text.data() + from, qsizetype(to - from));
    };
    const auto add = [&](const QByteArray& name) {
        result.names.push_back(name);
        // A name used twice gets two numbers: ":a + :a" becomes "$1 + $2", with ":a" twice in
        // names.
        result.sql += '$' + QByteArray::number(qsizetype(result.names.size()));
    };
    for (size_t at = 0; at < text.size();) {
        size_t end = endOfOpaque(text, at);
        if (end > at) {
            copy(at, end);
        } else if (text.substr(at, 2) == "::") {
            // Both colons go at once; otherwise the second one of "id::text" would pass for the
            // start of a placeholder ":text".
            end = at + 2;
            copy(at, end);
        } else if (named && text[at] == ':' && at + 1 < text.size() && isNameStart(text[at + 1])) {
            end = endOfName(text, at + 1);
            add(QByteArray(text.data() + at, qsizetype(end - at)));
        } else if (!named && text[at] == '?' && !isOperator(text, at)) {
            end = at + 1;
            add({});
        } else {
            end = at + 1;
            copy(at, end);
        }
        at = end;
    }
    return result;
}

} // namespace

PlaceholderText numberPlaceholders(const QString& statement)
{
    const QByteArray text = statement.toUtf8();
    const std::string_view view(text.constData(), size_t(text.size()));
    PlaceholderText named = number(view, true);
    return named.names.empty() ? number(view, false) : named;
}

} // namespace ZT
