/*
 * Covers reading and writing of property lists, as XML and in the binary form. Small builders
 * assemble documents byte by byte, so that a case can break exactly one property and leave the
 * rest sound. Two parsers are compared throughout: tryParsePlist gives no result for a damaged
 * document, while parsePlist gives empty values. Other cases exchange files with a Python script,
 * or go through the file functions in temporary folders.
 */
#include "filesets/formats/plist.h"

#include "runtime/host/files.h"
#include "runtime/values.h"
#include "support/locations.h"

#include <QDir>
#include <QProcess>
#include <QScopeGuard>
#include <QStringConverter>
#include <QTemporaryDir>
#include <QtEndian>

#include <gtest/gtest.h>

#include <csignal>
#include <sys/resource.h>

namespace {

QByteArray hex(const char* digits)
{
    // fromHex skips whatever is not a hex digit, so the literals may use spaces to group bytes.
    return QByteArray::fromHex(digits);
}

QByteArray word(quint32 value)
{
    // Padding to eight digits yields four big-endian bytes whatever the value: 66 becomes 00 00 00
    // 42.
    return hex(QByteArray::number(value, 16).rightJustified(8, '0'));
}

// The first object is the top; references are one byte wide.
QByteArray binaryList(const QByteArrayList& objects)
{
    QByteArray bytes = "bplist00";
    QByteArray offsets;
    for (const QByteArray& object : objects) {
        // The offset is taken before the object is appended, so it points at the object's first
        // byte; the first one is 8, just behind the magic.
        offsets += word(bytes.size());
        bytes += object;
    }
    // The last 32 bytes are the trailer: six zero bytes, the offset width 4, the reference width
    // 1, then three 64-bit numbers for the object count, the top object and the start of the
    // offset table. Each is written as a high and a low word.
    return bytes + offsets + hex("000000000000 04 01") + word(0) + word(objects.size()) + word(0) +
           word(0) + word(0) + word(bytes.size());
}

// {"k": object 2}, and what that names.
QByteArray binaryValue(const QByteArrayList& objects)
{
    // d1 is a dictionary of one pair whose key is object 1 and whose value is object 2; 51 6b is
    // the text "k". Objects passed in are therefore numbered from 2, which the references inside
    // them must respect.
    return binaryList(QByteArrayList{hex("d1 01 02"), hex("51 6b")} + objects);
}

QByteArray xmlValue(const QByteArray& elements)
{
    return "<plist><dict><key>k</key>" + elements + "</dict></plist>";
}

QByteArray utf16(const QByteArray& document)
{
    QStringEncoder encoder(QStringConverter::Utf16, QStringConverter::Flag::WriteBom);
    return encoder(QString::fromUtf8(document));
}

QByteArray corpus(const QString& name)
{
    const QByteArray bytes = readFileContents(sourcePath("tests/fuzz/corpus/plist/" + name));
    // An empty document counts as readable, so without this check an empty corpus file would only
    // show up as a puzzling parser failure.
    EXPECT_FALSE(bytes.isEmpty());
    return bytes;
}

void writeFile(const QString& path, const QByteArray& bytes)
{
    QFile file(path);
    // ASSERT leaves only this helper; the calling test runs on.
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(bytes);
}

TEST(Plist, PythonReadsBackWhatItWrote)
{
    const QTemporaryDir folder;
    const auto peer = [&](const QString& command) {
        // The result is the script's exit code, or a negative number if Python cannot be started
        // or crashes, so comparing with 0 covers these too.
        return QProcess::execute(
            "/usr/bin/python3",
            {sourcePath("tests/filesets/formats/plist_peer.py"), command, folder.path()});
    };
    ASSERT_EQ(peer("write"), 0);
    // The names are listed before any copy is written, so the loop does not take its own output
    // for input.
    const QStringList names = QDir(folder.path()).entryList(QDir::Files);
    ASSERT_GT(names.size(), 600);
    for (qsizetype i = 0; i < names.size(); ++i) {
        const QString path = folder.filePath(names[i]);
        const auto map = tryParsePlist(readFileContents(path));
        ASSERT_TRUE(map) << qPrintable(names[i]);
        // Every third copy is written formatted, so the peer checks both layouts.
        writeFile(path + ".copy", variantToPlistXml(*map, i % 3 == 0));
    }
    EXPECT_EQ(peer("check"), 0);
}

TEST(Plist, DocumentIsSpelledAsOthersEditIt)
{
    const QByteArray head = R"(<?xml version="1.0" encoding="UTF-8"?>)"
                            R"(<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" )"
                            R"("http://www.apple.com/DTDs/PropertyList-1.0.dtd">)"
                            R"(<plist version="1.0">)";
    EXPECT_EQ(variantToPlistXml({}), head + "<dict/></plist>\n");
    // An invalid value vanishes together with its key, and the point, which has no plist type,
    // vanishes from its list. The date is converted to UTC: 03:04:05 at an offset of 3600 seconds
    // becomes 02:04:05Z.
    const QVariantMap values{{"a", QVariant::fromValue(TwoDecimalDouble{2.5})},
                             {"b", QVariant()},
                             {"c", QVariantList{true, QPoint(), QStringList{"x"}}},
                             {"d", QDateTime({2020, 1, 2}, {3, 4, 5}, Qt::OffsetFromUTC, 3600)},
                             {"e", ""}};
    EXPECT_EQ(variantToPlistXml({values}).toStdString(),
              head.toStdString() +
                  "<dict><key>a</key><real>2.50</real>"
                  "<key>c</key><array><true/><array><string>x</string></array></array>"
                  "<key>d</key><date>2020-01-02T02:04:05Z</date>"
                  "<key>e</key><string></string></dict></plist>\n");
    EXPECT_TRUE(variantToPlistXml({values}, true).contains("\n        <key>a</key>\n"));
}

TEST(Plist, EveryTextGivesADocumentThatCanBeRead)
{
    // The two halves of the surrogate pair for 😀. Alone or in the wrong order, each half must
    // become U+FFFD; only high followed by low survives as a character.
    const QString high(QChar(0xD83D));
    const QString low(QChar(0xDE00));
    const std::pair<QString, QString> cases[] = {
        {"\ra\r\nb\r", "\ra\r\nb\r"},
        {" \n ", " \n "},
        {"]]></dict></plist>", "]]></dict></plist>"},
        {"a" + high, "a\uFFFD"},
        {low + high + high + low, "\uFFFD\uFFFD😀"},
        {"a\x01\v\uFFFFz", "az"},
    };
    for (const auto& [text, read] : cases) {
        for (const bool formatted : {false, true}) {
            // Each text serves as key and as value, since both must be escaped. The second entry
            // shows that a text such as "]]></dict></plist>" does not end the document early.
            const QByteArray document = variantToPlistXml({{{text, text}, {"~", 1}}}, formatted);
            EXPECT_EQ(parsePlist(document).values, QVariantMap({{read, read}, {"~", 1}}))
                << document.toStdString();
        }
    }
    // With control characters kept, \x01 is written raw, yet markup and the carriage return are
    // still escaped.
    EXPECT_TRUE(variantToPlistXml({{{"k", "\x01<&>\r"}}, true})
                    .contains("</key><string>\x01&lt;&amp;&gt;&#13;</string></dict>"));
}

TEST(Plist, OddButReadableDocuments)
{
    const auto k = [](const QVariant& value) { return QVariantMap{{"k", value}}; };
    // Pins down the lenient side of the reader. Dictionaries in a top array are merged and the
    // later value wins, as it does when two values follow one key. A value without a key lands
    // under the empty key, a malformed integer reads as 0 and an unknown element as an invalid
    // value. In the last binary case the key is itself an XML fragment of 0x15 = 21 bytes, which
    // is unwrapped to "abc".
    const std::pair<QByteArray, QVariantMap> cases[] = {
        {"", {}},
        {"<plist/>", {}},
        {"<plist><array><string>x</string></array></plist>", {}},
        {"<plist><array><dict><key>k</key><true/><key>a</key><true/></dict>"
         "<dict><key>k</key><false/></dict></array></plist>",
         {{"a", true}, {"k", false}}},
        {"<plist><dict><true/></dict></plist>", {{"", true}}},
        {xmlValue("<true/><string>second</string>"), k("second")},
        {xmlValue("<integer>12x</integer>"), k(0)},
        {xmlValue("<foo>1</foo>"), k({})},
        {xmlValue("<true>\n<!-- c --> </true>"), k(true)},
        {xmlValue("<string>a<!-- c -->b<![CDATA[<c>]]>d</string>"), k("ab<c>d")},
        {"<?xml version='1.0'?><!DOCTYPE plist SYSTEM '>'>" +
             xmlValue("<!--" + QByteArray(2000, '<') + "--><string a='>\"'>" +
                      QByteArray(2000, '>') + "</string>"),
         k(QString(2000, '>'))},
        {utf16(xmlValue("<true/>")), k(true)},
        {binaryValue({hex("80 07")}), k(7)},
        {binaryValue({hex("a2 03 04"), hex("50"), hex("00")}), k(QVariantList{"", QVariant()})},
        {binaryList({hex("d1 01 02"), hex("5f 10 15") + "<string>abc</string>\n", hex("09")}),
         {{"abc", true}}},
    };
    for (const auto& [document, values] : cases) {
        const auto map = tryParsePlist(document);
        ASSERT_TRUE(map) << document.toStdString();
        EXPECT_EQ(map->values, values) << document.toStdString();
    }
}

TEST(Plist, DamageIsToldFromAnEmptyDictionary)
{
    const QByteArray sound = binaryValue({hex("09")});
    // Overwrites bytes at a position within the 32-byte trailer: 6 is the offset width, while 12,
    // 20 and 28 are the low words of object count, top object and table start. The sound list has
    // objects 0 to 2, so 3 names none.
    const auto withTrailer = [&](int at, const QByteArray& bytes) {
        return QByteArray(sound).replace(sound.size() - 32 + at, bytes.size(), bytes);
    };
    // Not in the corpus: a fuzzer would spend its time on the variants that just fit.
    QByteArrayList doubling;
    // Each array refers twice to the object after it. Sixty of them take little space but would
    // unfold to 2^60 values.
    for (char next = 3; next < 63; ++next)
        doubling.append(hex("a2") + next + next);
    const QByteArray longText = hex("5f 12 00010000") + QByteArray(65536, 'x');
    // Repeats one reference to a text of 65536 characters. 260 uses, about 17.0 million
    // characters, are still read; 280, about 18.4 million, are refused.
    const auto namedOften = [&](quint32 times) {
        return binaryValue({hex("af 12") + word(times) + QByteArray(times, 3), longText});
    };
    // The names differ because a repeated attribute would already be an XML error, and the case
    // would prove nothing about their number.
    QByteArray attributes;
    for (int i = 0; i < 200; ++i)
        attributes += " a" + QByteArray::number(i) + "=''";
    // The huge text has a count that, doubled for two-byte characters, wraps round to 2 in 64
    // bits, so a check made after the multiplication would pass it.
    const std::pair<const char*, QByteArray> cases[] = {
        {"no XML", "words"},
        {"another root", "<dict/>"},
        {"a text at the top", "<plist><string>x</string></plist>"},
        {"cut off", xmlValue("<true/>").chopped(12)},
        {"the wrong end", xmlValue("<array></dict>")},
        {"an element in a text", xmlValue("<string>a<b/></string>")},
        {"an element in a key", xmlValue("<key><b/></key>")},
        {"a text in a bool", xmlValue("<false>true</false>")},
        {"a control character", xmlValue("<string>\x01</string>")},
        {"entities that unfold", corpus("empty-entities")},
        // Qt takes hours for some hundred kilobytes of either.
        {"a tag full of attributes", xmlValue("<true" + attributes + "/>")},
        {"the same behind a >", xmlValue("<true a='>'" + attributes + "/>")},
        {"the same in UTF-16", utf16(xmlValue("<true" + attributes + "/>"))},
        {"declared attributes",
         "<!DOCTYPE plist [<!ATTLIST true a CDATA ''>]>" + xmlValue("<true/>")},
        {"no trailer", "bplist00"},
        {"offsets without width", withTrailer(6, hex("00"))},
        {"more objects than bytes", withTrailer(12, word(~0U))},
        {"no such top object", withTrailer(20, word(3))},
        {"a table beyond the end", withTrailer(28, word(~0U))},
        {"no such object", binaryValue({hex("a1 03")})},
        {"a cycle", corpus("cycle")},
        {"a huge text", binaryValue({hex("6f 13 8000000000000001")})},
        {"a huge array", binaryValue({hex("af 13 ffffffffffffffff")})},
        {"a count that is none", binaryValue({hex("4f 51 01 00")})},
        {"arrays that double", binaryValue(doubling << hex("09"))},
        {"a long text named often", namedOften(280)},
    };
    for (const auto& [what, document] : cases) {
        EXPECT_FALSE(tryParsePlist(document)) << what;
        EXPECT_TRUE(parsePlist(document).values.isEmpty()) << what;
    }
    // The counterparts of the refused cases: the unaltered list parses, so the trailer cases fail
    // because of their changed bytes.
    EXPECT_TRUE(tryParsePlist(sound));
    EXPECT_TRUE(tryParsePlist(namedOften(260)));
}

TEST(Plist, NestingEndsAt256Levels)
{
    for (const int levels : {256, 257}) {
        // The outer dictionary is a level too, hence one array fewer than levels.
        const int arrays = levels - 1;
        const QByteArray xml = xmlValue(QByteArray("<array>").repeated(arrays) +
                                        QByteArray("</array>").repeated(arrays));
        EXPECT_EQ(tryParsePlist(xml).has_value(), levels == 256);

        // With references of two bytes.
        QByteArrayList objects{hex("d1 0001 0002"), hex("51 6b")};
        // The size before appending is the new array's own number, so size + 1 names the next
        // object. At 256 levels the numbers reach 256, too many for one-byte references.
        for (int i = 1; i < arrays; ++i)
            objects.append(hex("a1") + word(objects.size() + 1).right(2));
        QByteArray binary = binaryList(objects << hex("a0"));
        // 25 bytes from the end is byte 7 of the trailer, the reference width that binaryList set
        // to 1.
        binary[binary.size() - 25] = 2;
        EXPECT_EQ(tryParsePlist(binary).has_value(), levels == 256);
    }
}

TEST(Plist, SingleValues)
{
    EXPECT_EQ(variantToXmlString(true), "<true/>");
    const QVariant value = QVariantList{"a\r", 5};
    EXPECT_EQ(variantFromXmlString(variantToXmlString(value)), value);
    EXPECT_FALSE(variantFromXmlString("<array><true/>").isValid());
    // Unlike a whole document, where empty input gives an empty dictionary, a single value has no
    // such reading.
    EXPECT_FALSE(variantFromXmlString("").isValid());
}

TEST(Plist, FilesOfOtherPrograms)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("list");
    // No file exists at this path yet; the flag is on in that case.
    EXPECT_TRUE(readPlistFile(path, false).keepControlCharacters);

    ASSERT_TRUE(writePlistFile({{{"k", "a\x01"}}, true}, path, true));
    // The raw control character makes the XML unreadable without the second argument; with it, the
    // character is read as a question mark. The binary form below keeps it unchanged.
    EXPECT_TRUE(readPlistFile(path, false).values.isEmpty());
    EXPECT_EQ(readPlistFile(path, true).values.value("k"), "a?");

    writeFile(path, binaryValue({hex("52 61 01")}));
    EXPECT_EQ(readPlistFile(path, true).values.value("k"), "a\x01");
}

TEST(Plist, WriteThatFailsLeavesTheOldFile)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("list");
    writeFile(path, "old");
    bool written = true;
    {
        rlimit before{};
        getrlimit(RLIMIT_FSIZE, &before);
        const auto restore = qScopeGuard([&] { setrlimit(RLIMIT_FSIZE, &before); });
        // Even the document head exceeds 50 bytes, so the write must fail. Only the soft limit is
        // lowered, which lets the guard raise it again.
        const rlimit small{50, before.rlim_max};
        // By default this signal would end the test process; ignored, the write returns an error
        // instead.
        signal(SIGXFSZ, SIG_IGN);
        setrlimit(RLIMIT_FSIZE, &small);
        written = writePlistFile({}, path, false);
    }
    EXPECT_FALSE(written);
    EXPECT_EQ(readFileContents(path), "old");
    // No temporary file may be left beside the old one.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files), QStringList{"list"});
}

} // namespace
