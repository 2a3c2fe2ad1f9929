/*
 * Compares versions in two ways: dotted numbers part by part, and Debian versions by epoch, then
 * upstream version, then revision. For the latter, text and digits are compared in turns, with
 * weights that give each character its place.
 */
#include "peers/version_compare.h"

#include <QStringList>

#include <algorithm>

namespace {

bool isDigit(char character)
{
    return character >= '0' && character <= '9';
}

// "~" sorts before the end, letters before all other characters.
int weightOf(char character)
{
    if (character == '~')
        return -1;
    if (character == '\0' || isDigit(character))
        return 0;
    // Setting bit 0x20 folds the case for this test only; the weight keeps it, so "A" (65) comes
    // before "a" (97). The 256 lifts "+" from 43 to 299, past all letters.
    const bool isLetter = (character | 0x20) >= 'a' && (character | 0x20) <= 'z';
    return uchar(character) + (isLetter ? 0 : 256);
}

// Without its leading zeros. As a text, since it may be longer than any number.
std::string_view takeNumber(const char*& text)
{
    // Moves the caller's pointer past the number. "007" gives "7", and "0" gives an empty text,
    // the same as no digits at all.
    while (*text == '0')
        ++text;
    const char* const begin = text;
    while (isDigit(*text))
        ++text;
    return {begin, text};
}

int compareVersionParts(const char* a, const char* b)
{
    while (*a || *b) {
        // Goes on until both sides stand at a digit or the end. For "1.0~rc1" against "1.0", "~"
        // weighs -1 and the end 0, so the first is older.
        for (; weightOf(*a) != 0 || weightOf(*b) != 0; ++a, ++b) {
            if (const int order = weightOf(*a) - weightOf(*b))
                return order;
        }
        const std::string_view first = takeNumber(a), second = takeNumber(b);
        // Without leading zeros the longer number is the greater: "10" beats "9", though as a text
        // it would sort before it.
        if (first.size() != second.size())
            return first.size() < second.size() ? -1 : 1;
        if (const int order = first.compare(second))
            return order;
    }
    return 0;
}

} // namespace

bool versionAtLeast(const QString& first, const QString& second)
{
    const QStringList ours = first.split(QLatin1Char('.'));
    const QStringList theirs = second.split(QLatin1Char('.'));
    for (qsizetype i = 0; i < std::min(ours.size(), theirs.size()); ++i) {
        // As numbers, so that 10.10 comes after 10.9. A part that is no number counts as 0.
        const quint64 a = ours[i].toULongLong();
        const quint64 b = theirs[i].toULongLong();
        if (a != b)
            return a > b;
    }
    return true;
}

DebianVersion parseDebianVersion(const QString& version)
{
    DebianVersion parsed;
    QString rest = version.trimmed();
    // The first colon and the last dash are the borders: "1:2.0-rc1-3" gives epoch 1, upstream
    // version "2.0-rc1" and revision "3".
    if (const qsizetype colon = rest.indexOf(QLatin1Char(':')); colon >= 0) {
        parsed.epoch = rest.left(colon).toInt();
        rest.remove(0, colon + 1);
    }
    if (const qsizetype dash = rest.lastIndexOf(QLatin1Char('-')); dash >= 0) {
        parsed.debianRevision = rest.mid(dash + 1).toLatin1();
        rest.truncate(dash);
    }
    parsed.upstreamVersion = rest.toLatin1();
    return parsed;
}

int compareDebianVersions(const QString& a, const QString& b)
{
    const DebianVersion first = parseDebianVersion(a), second = parseDebianVersion(b);
    if (first.epoch != second.epoch)
        return first.epoch < second.epoch ? -1 : 1;
    const int order = compareVersionParts(first.upstreamVersion, second.upstreamVersion);
    // Only the sign of the result counts, as it may be a difference of weights. A missing revision
    // equals "0".
    return order ? order : compareVersionParts(first.debianRevision, second.debianRevision);
}
