/*
 * Converts values into texts and texts into other texts, with functions that share no state. The
 * two functions that change words pass their change to `changeWords`; the others work directly on
 * what they are given. Unusual input still has a defined result, such as for an unknown kind, an
 * unclosed quote or a missing "=".
 */
#include "runtime/text/text_forms.h"

#include <QtEndian>

#include <utility>

namespace {

template <typename Change>
QString changeWords(const QString& text, Change change)
{
    QStringList words = text.split(QLatin1Char(' '), Qt::SkipEmptyParts);
    // An empty part would have no first character to change, which is why the split skips those.
    for (QString& word : words)
        word[0] = change(word[0]);
    // The split is at blanks alone, so a tab or line break at either end is still part of a word
    // until it is trimmed here.
    return words.join(QLatin1Char(' ')).trimmed();
}

} // namespace

QByteArray toUtf16BigEndian(const QString& text)
{
    QByteArray bytes(text.size() * 2, Qt::Uninitialized);
    qToBigEndian<quint16>(text.utf16(), text.size(), bytes.data());
    return bytes;
}

QString fromUtf16BigEndian(const char16_t* units, qsizetype count)
{
    QString text(count, Qt::Uninitialized);
    qFromBigEndian<quint16>(units, count, text.data());
    return text;
}

QString unixModeString(quint32 mode)
{
    QString text = QStringLiteral("rwxrwxrwx");
    // The mask walks from 0400, the owner's read bit, down to 01: mode 0750 gives "rwxr-x---".
    for (int i = 0; i < 9; ++i) {
        if (!(mode & (0400U >> i)))
            text[i] = QLatin1Char('-');
    }
    if (mode & 04000)
        text[2] = QLatin1Char('S');
    if (mode & 02000)
        text[5] = QLatin1Char('S');
    // Has to follow the loop, as it overwrites the last place: 01777 gives "rwxrwxrwt", 01776
    // "rwxrwxrwT".
    if (mode & 01000)
        text[8] = QLatin1Char(mode & 01 ? 't' : 'T');
    return text;
}

QString fourCharCodeToString(quint32 code)
{
    QString text;
    // Takes the top byte and shifts it out until a zero arrives there: 0x41420043 gives "AB".
    for (; code & 0xff000000; code <<= 8)
        text.append(QLatin1Char(char(code >> 24)));
    return text;
}

QString registryValueTypeName(int kind)
{
    // These numbers aren't the constants of the Windows API, where REG_SZ is 1 and REG_DWORD is 4.
    switch (kind) {
    case 0:
        return QStringLiteral("REG_SZ");
    case 1:
        return QStringLiteral("REG_EXPAND_SZ");
    case 2:
        return QStringLiteral("REG_BINARY");
    case 3:
        return QStringLiteral("REG_DWORD");
    case 5:
        return QStringLiteral("REG_QWORD");
    case 6:
        return QStringLiteral("REG_MULTI_SZ");
    case 10:
        return QStringLiteral("REG_LINK");
    default:
        return QStringLiteral("Unknown");
    }
}

QString sanitizeFileName(const QString& text, QChar replacement)
{
    QString name = text;
    for (QChar& c : name) {
        if (c.unicode() < 0x20 || QLatin1String("/\\:?*<>\"|").contains(c))
            c = replacement;
    }
    return name;
}

QStringList splitArguments(const QString& text, bool keepBackslashes)
{
    QStringList tokens;
    QString token;
    const auto endToken = [&] {
        if (!token.isEmpty())
            tokens.append(std::exchange(token, {}));
    };
    bool isQuoted = false;
    for (qsizetype i = 0; i < text.size(); ++i) {
        const QChar c = text[i];
        if (c == QLatin1Char('"')) {
            token.append(c);
            isQuoted = !isQuoted;
            // A closing quote ends the token even without white space after it, while an opening
            // one continues it: `x="a b"c` gives `x="a b"` and `c`.
            if (!isQuoted)
                endToken();
        } else if (!isQuoted && c.isSpace()) {
            endToken();
        } else if (c == QLatin1Char('\\') && !keepBackslashes) {
            // Holds inside quotes too, so an escaped quote doesn't close them. A backslash at the
            // very end is dropped.
            if (++i < text.size())
                token.append(text[i]);
        } else {
            token.append(c);
        }
    }
    // Also ends a token whose quote was never closed; it then reaches to the end of the text.
    endToken();
    return tokens;
}

QString valueAfterEquals(const QString& text)
{
    // Without a "=" the index is -1, and adding 1 makes that the start of the text.
    return text.mid(text.indexOf(QLatin1Char('=')) + 1);
}

QString capitalizeWords(const QString& text)
{
    return changeWords(text, [](QChar c) { return c.toUpper(); });
}

QString lowercaseWords(const QString& text)
{
    return changeWords(text, [](QChar c) { return c.toLower(); });
}

QString underscoresToBlanks(const QString& text)
{
    return QString(text).replace(QLatin1Char('_'), QLatin1Char(' '));
}

QString blanksToUnderscores(const QString& text)
{
    return QString(text).replace(QLatin1Char(' '), QLatin1Char('_'));
}

QDateTime dateTimeFromString(const QString& text, Qt::DateFormat format)
{
    return QDateTime::fromString(text.trimmed(), format);
}
