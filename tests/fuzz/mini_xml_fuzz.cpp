// Any bytes as a MiniXML document: a value that is found lies within them, all readers agree about
// it, and what a booster is said to have sent can be written again.

#include "filesets/formats/mini_xml.h"
#include "peers/booster_documents.h"
#include "runtime/log.h"

#include <cstdio>
#include <cstdlib>

namespace {

// Aborts, as a fuzzer takes a crash for a finding; the complaint tells which rule was broken.
void require(bool holds, const char* complaint)
{
    if (holds)
        return;
    fprintf(stderr, "%s\n", complaint);
    abort();
}

// Looks the name up without regard to its type first, then holds the typed readers against that
// answer.
void readInEveryWay(const QByteArray& document, const char* name)
{
    using namespace MiniXML;
    QByteArray raw, bytes;
    qint16 type = 0;
    const bool isThere = findValue(document, name, raw, type) == Found;
    // The raw value is compared only if one was found.
    require(!isThere || document.contains(raw), "a value isn't from the document");

    quint16 small = 0;
    quint32 number = 0;
    quint64 large = 0;
    QString text;
    const std::pair<Type, Result> readers[] = {{UINT16, getUInt16(document, name, small)},
                                               {UINT32, getUInt32(document, name, number)},
                                               {UINT64, getUInt64(document, name, large)},
                                               {HEX, getHex(document, name, bytes)},
                                               {UTF16, getUtf16(document, name, text)}};
    // Exactly the reader of the stored type may succeed: for a UINT32 value getUInt32 must find it
    // and the other four must not. A missing name fails in all five.
    for (const auto& [wanted, result] : readers)
        require((result == Found) == (isThere && type == wanted), "a reader ignores the type");
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    setLogLevel(0);
    const auto document = QByteArray::fromRawData(reinterpret_cast<const char*>(data), size);
    readInEveryWay(document, "value");

    const QByteArrayList series = MiniXML::getRawSeries(document, "chainFsId-");
    // The series and the single lookup must agree on where counting starts, at 1, and on the value
    // there.
    if (QByteArray first; !series.isEmpty())
        require(MiniXML::getRawValue(document, "chainFsId-1", first) == MiniXML::Found &&
                    first == series.first(),
                "a series begins with another value");

    // The results are dropped; what matters is that any document gets through both conversions.
    MiniXML::writeBoosterPreferences(boosterPreferencesToJson(document));
    MiniXML::writeBoosterStatus(boosterStatusToJson(document));
    return 0;
}
