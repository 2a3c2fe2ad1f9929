/*
 * Fixes the exact bytes of requests, replies and legacy records, and the rules by which a
 * request's type and subtype decide its handling. wireBytes() collects what a writer puts on a
 * QDataStream, and the tests compare that with hex text, then read it back and write it again to
 * show that nothing is lost. Short input is tried as well: some readers return zero, one throws,
 * and the records rely on the stream's status.
 */
#include "transport/request.h"

#include <QBuffer>

#include <gtest/gtest.h>

namespace {

// What `write` puts on the wire.
template <typename Write>
QByteArray wireBytes(Write write)
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    write(stream);
    return bytes;
}

// The array type admits only literals of four characters plus the terminator, so a code of another
// length doesn't compile.
BoosterRequest requestOf(const char (&code)[5], char subType = 0)
{
    BoosterRequest request;
    request.type = fourCharCode(code);
    request.subType = subType;
    return request;
}

} // namespace

TEST(BoosterRequest, has_32_bytes_in_reading_order)
{
    BoosterRequest request = requestOf("dlFI", 'D');
    // Four different bytes, so a wrong byte order would show.
    request.ucgId = 0x01020304;
    request.platform = 'L';
    request.param1 = 7;
    request.param3 = 5; // an offset of 2^32 + 5
    request.param4 = 1;
    const QByteArray bytes = wireBytes([&](QDataStream& out) { request.writeToStream(out); });
    // The magic, the type and ucgId take twelve bytes. Then come platform 'L' (4c), subtype 'D'
    // (44) and two zero bytes, and the four parameters fill the remaining sixteen.
    EXPECT_EQ(bytes, QByteArray("ZeTodlFI") + QByteArray::fromHex("01020304"
                                                                  "4c440000"
                                                                  "00000007"
                                                                  "00000000"
                                                                  "00000005"
                                                                  "00000001"));

    QByteArray padded = bytes;
    // These two follow the platform at 12 and the subtype at 13. Writing the request again gives
    // zeros there, which is why it equals `bytes` and not `padded`.
    padded[14] = padded[15] = '\x7f'; // ignored
    QBuffer device(&padded);
    device.open(QIODevice::ReadOnly);
    BoosterRequest read;
    EXPECT_EQ(readBoosterRequest(device, read), 32);
    EXPECT_EQ(wireBytes([&](QDataStream& out) { read.writeToStream(out); }), bytes);

    // The device works on this same array, so it now holds 31 bytes. One too few gives zero and
    // leaves the position alone, so a caller can try again when more has come.
    padded.chop(1);
    device.seek(0);
    EXPECT_EQ(readBoosterRequest(device, read), 0);
    EXPECT_EQ(device.pos(), 0);
}

TEST(RequestKinds, decide_how_a_request_is_served)
{
    // Each row gives the request, then the expected answers in the order of the fields; the last
    // is the payload size.
    struct Case {
        BoosterRequest request;
        bool valid, download, version2, nats;
        quint32 payload;
    };
    // The answers are independent of each other. "dlFi" with subtype 'X' is invalid and still
    // counts as a worker pool download, "ZBHB" accepts the same 'X', and even the unknown "none"
    // is valid. "dlFI" goes to the pool with 'F' but not with 'M'.
    const Case cases[] = {
        {requestOf("dlFi", 'P'), true, true, false, false, 0},
        {requestOf("dlFi", 'X'), false, true, false, false, 0},
        {requestOf("dlFi"), false, true, false, false, 0},
        {requestOf("dlFI", 'F'), true, true, true, true, 0},
        {requestOf("dlFI", 'M'), true, false, true, true, 0},
        {requestOf("dLAF", 'D'), true, true, true, false, 0},
        {requestOf("ZSpt", 'D'), true, true, true, false, 0},
        {requestOf("gFIN", 'D'), true, false, true, false, 0},
        {requestOf("gFIn", 'D'), true, false, false, false, 0},
        {requestOf("ZBHB", 'X'), true, false, false, false, 0},
        {requestOf("ZTss"), true, false, false, false, 0},
        {requestOf("Z2BL"), true, false, false, true, 3},
        {requestOf("ZTtk"), true, false, false, true, 3},
        {requestOf("Zsul"), true, false, false, true, 3},
        {requestOf("fsV2"), true, false, false, true, 1},
        {requestOf("ssV2"), true, false, false, true, 1},
        {requestOf("none"), true, false, false, false, 0},
    };
    for (Case one : cases) {
        // Four different values reveal which parameter holds the payload size: 3 in the table
        // means param3, 1 means param1, and 0 that there is no payload.
        one.request.param1 = 1;
        one.request.param2 = 2;
        one.request.param3 = 3;
        one.request.param4 = 4;
        SCOPED_TRACE(requestHeaderText(one.request).toStdString());
        EXPECT_EQ(one.request.isValid(), one.valid);
        EXPECT_EQ(one.request.isWorkerPoolDownload(), one.download);
        EXPECT_EQ(requiresVersion2Reply(one.request), one.version2);
        EXPECT_EQ(isAllowedOverNats(one.request.type), one.nats);
        EXPECT_EQ(one.request.payloadSize(), one.payload);
        // A wrong magic makes any of these requests invalid, whatever its type.
        one.request.magic = 0;
        EXPECT_FALSE(one.request.isValid());
    }
}

TEST(RequestKinds, have_names)
{
    EXPECT_EQ(requestKindName(fourCharCode("ZTtk")), "BR_SERVER_SEND_TICKLE");
    // Single letters and four-character codes share one lookup. 'P' is accepted as a subtype above
    // but has no name, and the result is then null, not just empty.
    EXPECT_EQ(requestKindName('D'), "kREQUEST_DATA_FORK");
    EXPECT_TRUE(requestKindName('P').isNull());
    EXPECT_TRUE(requestKindName(0).isNull());
    EXPECT_EQ(requestTypeDisplayName(5), "request type 5 not defined. If DB access needed by a new "
                                         "request, then put in needsDB()");
}

TEST(BoosterReply, has_20_or_44_bytes_by_the_request)
{
    BoosterReply reply(requestOf("dlFi", 'D'));
    reply.status = -1;
    reply.sizeLow = 5;
    // The status takes only two bytes, so -1 appears as ffff, followed by the platform 'L'. The
    // size 5 stands before it in four bytes.
    EXPECT_EQ(wireBytes([&](QDataStream& out) { EXPECT_EQ(reply.toStream(out), 20); }),
              "ZeTodlFi" + QByteArray::fromHex("0000000100000005ffff4c00"));

    // "dlFI" calls for the longer reply. Six more words follow the first 20 bytes: the high half
    // of the size, a zero, the checksum and the three extra words, 24 bytes in all.
    BoosterReply second(requestOf("dlFI", 'D'));
    second.sizeHigh = 1;
    second.crc = 3;
    second.words32 = {4, 5, 6};
    const QByteArray bytes =
        wireBytes([&](QDataStream& out) { EXPECT_EQ(second.toStream(out), 44); });
    EXPECT_EQ(bytes, "ZeTodlFI" + QByteArray::fromHex("000000010000000000004c00"
                                                      "000000010000000000000003"
                                                      "000000040000000500000006"));

    QBuffer device;
    // The data must be set before the device is opened; QBuffer doesn't accept it afterwards.
    device.setData(bytes);
    device.open(QIODevice::ReadOnly);
    // There is no request to decide the length here, so the reader states version 2 and thereby
    // expects 44 bytes.
    BoosterReply read(2);
    EXPECT_EQ(readBoosterReply(device, read), 44);
    EXPECT_EQ(wireBytes([&](QDataStream& out) { read.toStream(out); }), bytes);
    // At the end of the data the read returns zero and leaves the earlier values in place.
    EXPECT_EQ(readBoosterReply(device, read), 0);
    EXPECT_EQ(read.crc, 3u);
}

TEST(ServerReply, has_56_bytes)
{
    // Word 0 isn't set here, yet the magic comes out, so a new reply already contains it. Words 3
    // to 12 stay zero and make up the 40 zero bytes.
    ServerReply reply;
    reply.words[1] = fourCharCode("ssV2");
    reply.words[2] = 56;
    reply.words[13] = 9;
    const QByteArray bytes = wireBytes([&](QDataStream& out) { writeServerReply(out, reply); });
    EXPECT_EQ(bytes, "ZeTossV2" + QByteArray::fromHex("00000038") + QByteArray(40, '\0') +
                         QByteArray::fromHex("00000009"));

    ServerReply read;
    QDataStream in(bytes);
    readServerReply(in, read);
    EXPECT_EQ(read.words, reply.words);
    // The first read used up all 56 bytes. This reader throws on missing input instead of
    // returning a count.
    EXPECT_THROW(readServerReply(in, read), std::runtime_error);
    EXPECT_THROW(writeServerReply(in, reply), std::runtime_error); // takes nothing
}

TEST(LegacyRecords, have_52_and_56_bytes)
{
    const LegacyRecord52 shorter{{1, 2, 3}, 0xAB, {4, 5, 6, 7, 8, 9, 10, 11, 12}};
    const QByteArray bytes = wireBytes([&](QDataStream& out) { out << shorter; });
    EXPECT_EQ(bytes.size(), 52);
    // Three numbers, one byte and nine numbers are 49 bytes; three zero bytes after the 0xAB bring
    // the record to 52 and align the numbers that follow.
    EXPECT_EQ(bytes.sliced(8, 12), QByteArray::fromHex("00000003ab00000000000004"));
    QDataStream in(bytes);
    LegacyRecord52 read;
    in >> read;
    EXPECT_EQ(read, shorter);
    in >> read;
    // Reading past the end throws nothing here. Callers must check the stream's status to know
    // whether the record is real.
    EXPECT_EQ(in.status(), QDataStream::ReadPastEnd);
    EXPECT_EQ(wireBytes([&](QDataStream& out) { out << LegacyRecord56(); }).size(), 56);
}
