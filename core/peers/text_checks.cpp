/*
 * Judges texts by counting, searching or matching whole patterns, without changing them. The
 * device identifier check picks one of the two pattern checks by platform.
 */
#include "peers/text_checks.h"

#include "runtime/names/platforms.h"

#include <QRegularExpression>

namespace {

bool matches(const QRegularExpression& expression, const QString& text)
{
    // Lets the empty text pass before the pattern is tried, as both patterns demand at least one
    // character.
    return text.isEmpty() || expression.match(text).hasMatch();
}

QRegularExpression wholeText(const char* pattern)
{
    // Not "^...$": that would let a line feed at the end pass.
    return QRegularExpression(QRegularExpression::anchoredPattern(QLatin1String(pattern)));
}

} // namespace

bool usesCrLfLineEndings(const QString& text)
{
    // "a\r\nb\n" has two line feeds but one CR LF, so it is mixed and neither this function nor
    // the next says yes.
    const auto lineFeeds = text.count(QLatin1Char('\n'));
    return lineFeeds > 0 && text.count(QLatin1String("\r\n")) == lineFeeds;
}

bool usesLfLineEndings(const QString& text)
{
    return text.contains(QLatin1Char('\n')) && !text.contains(QLatin1String("\r\n"));
}

bool looksLikeXml(const QString& text)
{
    return text.contains(QLatin1String("/>")) || text.contains(QLatin1String("</"));
}

bool isValidMacAddress(const QString& text)
{
    static const QRegularExpression expression = wholeText("([a-fA-F0-9]{2}:){5}[a-fA-F0-9]{2}");
    return matches(expression, text);
}

bool isValidSerialNumber(const QString& text)
{
    static const QRegularExpression expression = wholeText("[A-Z0-9]+");
    return matches(expression, text);
}

bool isValidDeviceIdentifier(const QString& identifier, int platformCode)
{
    // The range is checked before the cast, which would otherwise turn 257 into 1.
    const bool isMac =
        platformCode > 0 && platformCode <= 0xff && isMacPlatform(quint8(platformCode));
    return isMac ? isValidSerialNumber(identifier) : isValidMacAddress(identifier);
}
