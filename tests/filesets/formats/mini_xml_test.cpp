/*
 * Checks the tagged line format from three sides: what the writers put out, what the getters read
 * back from that same document, and which code a failed lookup gives. Each line holds a name, a
 * type, a length and a value in angle brackets, between a begin and an end line. The written text
 * is compared literally, so a change of spelling fails even if the getters could still read it.
 */
#include "filesets/formats/mini_xml.h"

#include <gtest/gtest.h>

namespace {

QByteArray documentWith(const QByteArray& lines)
{
    return "<miniXML 1.0 >\n<begin>\n" + lines + "<end>\n";
}

} // namespace

TEST(MiniXml, WritesTheLinesThatBoostersRead)
{
    QByteArray document;
    MiniXML::writeHeader(document);
    MiniXML::writeUInt16(document, "port", 20015);
    MiniXML::writeUInt64(document, "free", ~0ull);
    MiniXML::writeAscii(document, "place", "");
    MiniXML::writeHex(document, "key", QByteArray("\x0a\xff"));
    MiniXML::writeUtf16(document, "name", QStringLiteral("h\u00e9"));
    MiniXML::writeEnd(document);
    EXPECT_TRUE(document.startsWith("<miniXML 1.0 "));
    // The comparison starts after the first newline, so the rest of the header line stays open.
    // The third field counts characters as written, not bytes of the value: two UTF-16 units
    // become eight hex digits, hence 8.
    EXPECT_EQ(document.mid(document.indexOf('\n') + 1), "<begin>\n"
                                                        "<port><UINT16><5><20015>\n"
                                                        "<free><UINT64><20><18446744073709551615>\n"
                                                        "<place><ASCII><0><>\n"
                                                        "<key><HEX><4><0aff>\n"
                                                        "<name><UTF16><8><006800e9>\n"
                                                        "<end>\n");

    quint64 free = 0;
    quint16 port = 0;
    QByteArray key;
    QString text;
    EXPECT_EQ(MiniXML::getUInt64(document, "free", free), MiniXML::Found);
    EXPECT_EQ(free, ~0ull);
    EXPECT_EQ(MiniXML::getHex(document, "key", key), MiniXML::Found);
    EXPECT_EQ(key, QByteArray("\x0a\xff"));
    EXPECT_EQ(MiniXML::getUtf16(document, "name", text), MiniXML::Found);
    EXPECT_EQ(text, QStringLiteral("h\u00e9"));
    // A value of another type is refused rather than narrowed, and the variant with a default
    // hides that refusal behind its fixed text.
    EXPECT_EQ(MiniXML::getUInt16(document, "free", port), MiniXML::WrongType);
    EXPECT_EQ(MiniXML::getUtf16OrDefault(document, "free"), "(no value)");
}

TEST(MiniXml, WritesMapsByTheTypeOfTheirValues)
{
    // Negative numbers are written as their unsigned bit pattern, so -1 becomes 4294967295 or
    // 18446744073709551615 depending on its width. The list under "e" leaves no line at all.
    const QByteArray document = MiniXML::writeVariantMap(
        {{"a", -1}, {"b", "hi"}, {"c", qlonglong(-1)}, {"d", true}, {"e", QVariantList{1}}});
    EXPECT_EQ(document.mid(document.indexOf("<a>")), "<a><UINT32><10><4294967295>\n"
                                                     "<b><UTF16><8><00680069>\n"
                                                     "<c><UINT64><20><18446744073709551615>\n"
                                                     "<d><UINT32><1><1>\n"
                                                     "<end>\n");
}

TEST(MiniXml, TellsWhyAValueIsNotFound)
{
    // The frame is checked before the entry: header, begin and end fail as -2, -3 and -4. Names
    // are case-sensitive, so "ID" does not answer for "id".
    struct {
        QByteArray document;
        int result;
    } const cases[] = {
        {"<xml>", -2},
        {"<miniXML 1.0 >\n<id><ASCII><1><x>\n<end>\n", -3},
        {"<miniXML 1.0 >\n<begin>\n<id><ASCII><1><x>\n", -4},
        {documentWith("<ID><ASCII><1><x>\n"), -5},
        {documentWith("<id><><1><x>\n"), -6},
        {documentWith("<id><ASCII><1000><x>\n"), -6},
        {documentWith("<id><ASCII><999><x>\n"), -6}, // longer than the document
        {documentWith("<id><FLOAT><1><x>\n"), -7},
        {documentWith("<id><ASCII><1><x>\n"), 0},
        {documentWith("<id>"), -7}, // the next line is taken for the type
    };
    for (const auto& test : cases) {
        QByteArray value;
        EXPECT_EQ(MiniXML::getRawValue(test.document, "id", value), test.result)
            << test.document.constData();
    }
}
