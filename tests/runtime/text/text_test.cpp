/*
 * Runs small text functions over tables of inputs and expected results. The tests share no state,
 * and a table gains a case by gaining a row. Most rows stand for an edge: mixed line endings, a
 * trailing newline, an open quote, a zero byte within the text.
 */
#include "peers/text_checks.h"
#include "peers/text_scrambler.h"
#include "runtime/text/text_forms.h"

#include <gtest/gtest.h>

namespace {

TEST(Text, LineEndings)
{
    // A text must keep to one convention throughout: "a\r\nb\n" mixes two and counts for neither.
    // A lone carriage return ends no line, so "a\rb\n" is still LF.
    const struct {
        const char* text;
        bool crLf;
        bool lf;
    } cases[] = {
        {"one line", false, false}, {"a\nb\n", false, true}, {"a\r\nb\r\n", true, false},
        {"a\r\nb\n", false, false}, {"a\rb\n", false, true}, {"a\r", false, false},
    };
    for (const auto& [text, crLf, lf] : cases) {
        EXPECT_EQ(usesCrLfLineEndings(text), crLf) << text;
        EXPECT_EQ(usesLfLineEndings(text), lf) << text;
    }
}

TEST(Text, DeviceIdentifiers)
{
    // The platform decides which form is valid. A trailing newline must not slip past the end of a
    // pattern, and 'k' + 256 would pass for 'k' if the number were cut to eight bits.
    const struct {
        const char* identifier;
        int platform;
        bool valid;
    } cases[] = {
        {"", 'W', true},
        {"00:1b:63:84:45:E6", 'W', true},
        {"00-1b-63-84-45-e6", 'W', false},
        {"00:1b:63:84:45:e6\n", 'W', false},
        {"00:1b:63:84:45:e6:00", 'L', false},
        {"C02XK1ZZJGH5", 'k', true},
        {"C02XK1ZZJGH5\n", 'k', false},
        {"c02xk1zzjgh5", 'k', false},
        {"C02XK1ZZJGH5", 'W', false},
        {"C02XK1ZZJGH5", 0, false},
        {"C02XK1ZZJGH5", 'k' + 256, false},
    };
    for (const auto& [identifier, platform, valid] : cases)
        EXPECT_EQ(isValidDeviceIdentifier(identifier, platform), valid) << identifier << platform;
}

TEST(Text, UnixModes)
{
    // The sticky bit shows as t where others may execute (01777) and as T where they may not
    // (01776).
    const std::pair<quint32, const char*> cases[] = {
        {0755, "rwxr-xr-x"},  {0640, "rw-r-----"},  {04755, "rwSr-xr-x"}, {02644, "rw-r-Sr--"},
        {01777, "rwxrwxrwt"}, {01776, "rwxrwxrwT"}, {0, "---------"},
    };
    for (const auto& [mode, text] : cases)
        EXPECT_EQ(unixModeString(mode), text);
}

TEST(Text, ArgumentsAreSplit)
{
    // Quotes stay in their token and the closing one ends it, so "a"b gives two tokens. An escaped
    // quote opens nothing, and a lone backslash at the end is dropped.
    const struct {
        const char* text;
        bool keepBackslashes;
        QStringList tokens;
    } cases[] = {
        {"a  b \"c d\"", false, {"a", "b", "\"c d\""}},
        {"x\\ y", false, {"x y"}},
        {"x\\ y", true, {"x\\", "y"}},
        {"\"a\"b", false, {"\"a\"", "b"}},
        {"\\\"a b\\", false, {"\"a", "b"}},
        {"\"open end", false, {"\"open end"}},
        {" \t ", false, {}},
    };
    for (const auto& [text, keepBackslashes, tokens] : cases)
        EXPECT_EQ(splitArguments(text, keepBackslashes), tokens) << text;
}

TEST(Text, FormsOfValues)
{
    // The length is given because the first byte is zero and would end the literal.
    EXPECT_EQ(toUtf16BigEndian(u"A\u20ac"_qs), QByteArray("\0A\x20\xac", 4));
    // On a little-endian machine 0x4100 lies in memory as 00 41, which is a big-endian A.
    const char16_t stored[] = {0x4100, 0xac20};
    EXPECT_EQ(fromUtf16BigEndian(stored, 2), u"A\u20ac"_qs);
    EXPECT_EQ(fourCharCodeToString(0x4150504c), "APPL");
    // The zero byte ends the text, so the two letters after it are lost.
    EXPECT_EQ(fourCharCodeToString(0x41004142), "A");
    EXPECT_EQ(sanitizeFileName("a/b\\c:d\te.txt"), "a_b_c_d_e.txt");
    EXPECT_EQ(valueAfterEquals("a=b=c"), "b=c");
    EXPECT_EQ(valueAfterEquals("a="), "");
    EXPECT_EQ(valueAfterEquals("a"), "a");
    EXPECT_EQ(capitalizeWords(underscoresToBlanks("total_mobile__clients")),
              "Total Mobile Clients");
    EXPECT_TRUE(dateTimeFromString(" 2024-02-29T10:00:00Z\n", Qt::ISODate).isValid());
}

TEST(Text, ScrambledTextComesBack)
{
    const QString key = "somekey";
    const QString text = u"a text longer than its key, and \u20ac"_qs;
    const QString scrambled = scrambleString(text, key);
    EXPECT_NE(scrambled, text);
    EXPECT_EQ(unscrambleString(scrambled, key), text);
    // Scrambling twice changes nothing more, and unscrambling plain text leaves it alone, so
    // callers needn't know which of the two they hold.
    EXPECT_EQ(scrambleString(scrambled, key), scrambled);
    EXPECT_EQ(unscrambleString(text, key), text);
    EXPECT_EQ(scrambleString("", key), "");
}

} // namespace
