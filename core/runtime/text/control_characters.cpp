/*
 * Turns what would break a line or act as a control character into a visible escape. A first scan
 * returns a text without any unchanged; otherwise a copy is built character by character.
 */
#include "runtime/text/control_characters.h"

#include <algorithm>

namespace {

bool breaksLine(QChar character)
{
    return character.category() == QChar::Other_Control ||
           character.category() == QChar::Separator_Line ||
           character.category() == QChar::Separator_Paragraph;
}

QString visible(QChar character)
{
    switch (character.unicode()) {
    case '\n':
        return QStringLiteral("\\n");
    case '\r':
        return QStringLiteral("\\r");
    case '\t':
        return QStringLiteral("\\t");
    default:
        return QStringLiteral("\\u%1").arg(character.unicode(), 4, 16, QLatin1Char('0'));
    }
}

} // namespace

QString escapeControlCharacters(const QString& text, bool keepIndentedLines)
{
    if (std::ranges::none_of(text, breaksLine))
        return text;
    QString escaped;
    escaped.reserve(text.size());
    for (qsizetype i = 0; i < text.size(); ++i) {
        // At the last character the view holds just that one, so a line break that ends the text
        // is escaped even with `keepIndentedLines`.
        const bool isKept =
            keepIndentedLines &&
            (text[i] == QLatin1Char('\t') || QStringView(text).mid(i, 2) == QLatin1String("\n\t"));
        if (isKept || !breaksLine(text[i]))
            escaped += text[i];
        else
            escaped += visible(text[i]);
    }
    return escaped;
}
