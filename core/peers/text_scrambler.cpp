/*
 * Combines each character with the repeated key by XOR, so the same step scrambles and restores.
 * The marker at the end tells the two states apart.
 */
#include "peers/text_scrambler.h"

namespace {

constexpr QChar kMarker(0xff);

QString combined(QString text, QStringView key)
{
    // The key must not be empty, as the remainder would divide by zero; both callers check that.
    for (qsizetype i = 0; i < text.size(); ++i)
        text[i] = QChar(text[i].unicode() ^ key[i % key.size()].unicode());
    return text;
}

} // namespace

QString scrambleString(const QString& text, QStringView key)
{
    if (text.isEmpty() || text.endsWith(kMarker) || key.isEmpty())
        return text;
    return combined(text, key) + kMarker;
}

QString unscrambleString(const QString& text, QStringView key)
{
    return text.endsWith(kMarker) && !key.isEmpty() ? combined(text.chopped(1), key) : text;
}
