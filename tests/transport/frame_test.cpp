/*
 * Checks the framing that puts a four-byte big-endian length before a protobuf or JSON message,
 * and how readers treat partial, oversized and malformed frames. Most tests fill a Wire, an
 * in-memory device, then compare the result and the bytes left unread; one sends a frame through
 * real sockets. Several frames can follow each other on a device, so a reader has to take exactly
 * its own bytes, and none while the frame is incomplete.
 */
#include "transport/frame.h"

#include "proto/messages.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QBuffer>
#include <QDataStream>
#include <QTcpServer>
#include <QTcpSocket>

#include <gtest/gtest.h>

namespace {

// A device that holds what the test put there, and remembers how it was read.
class Wire : public QBuffer {
public:
    // Unbuffered keeps QIODevice from reading ahead into a buffer of its own, so `reads` shows the
    // sizes that the code under test really asked for.
    Wire() { open(ReadWrite | Unbuffered); }
    explicit Wire(const QByteArray& bytes) : Wire() { append(bytes); }

    // Goes to the byte array directly: write() would move the position, which a QBuffer shares
    // between reading and writing, past the new bytes.
    void append(const QByteArray& bytes) { buffer().append(bytes); }
    // Looks at the unread bytes without consuming them or adding to `reads`.
    QByteArray rest() { return buffer().mid(pos()); }

    qint64 readData(char* data, qint64 size) override
    {
        // The count can be below the size asked for when the data runs out, and it is the count
        // that is recorded.
        const qint64 count = QBuffer::readData(data, size);
        reads << count;
        return count;
    }
    QList<qint64> reads;
};

gpb_server::AdminRequest request()
{
    gpb_server::AdminRequest message;
    message.set_requesttype(gpb_server::ZTS_ADMIN_REQUEST_LOGON);
    message.set_adminkeyvalue("key");
    return message;
}

} // namespace

TEST(Frame, is_the_big_endian_length_and_the_message)
{
    const QByteArray body = serializeToByteArray(request());
    // The body has seven bytes: two for the request type, and five for the key with its tag, its
    // length and three letters.
    EXPECT_EQ(frameOf(request()), QByteArray::fromHex("00000007") + body);
    // With no field set the body is empty, and the frame is just a zero length.
    EXPECT_EQ(frameOf(gpb_server::ChangeVectorResponse()), QByteArray(4, '\0'));

    // Two frames back to back, the second with an empty body, then bytes that belong to neither
    // and must remain.
    Wire wire(frameOf(request()) + QByteArray(4, '\0') + "next");
    gpb_server::AdminRequest read;
    EXPECT_EQ(readFramedProtobufMessage(wire, read, kDontWait), FrameResult::Complete);
    EXPECT_EQ(read.adminkeyvalue(), "key");
    gpb_server::ChangeVectorResponse empty;
    EXPECT_EQ(readFramedProtobufMessage(wire, empty, kDontWait), FrameResult::Complete);
    EXPECT_EQ(wire.rest(), "next");
}

TEST(Frame, is_left_alone_until_it_is_whole)
{
    const QByteArray frame = frameOf(request());
    Wire wire;
    gpb_server::AdminRequest read;
    // Each pass has i bytes on the wire. From i = 4 on the length is readable but the body isn't
    // whole, and even then the header must stay unread for the next attempt.
    for (qsizetype i = 0; i < frame.size(); ++i) {
        EXPECT_EQ(readFramedProtobufMessage(wire, read, kDontWait), FrameResult::Incomplete);
        EXPECT_EQ(wire.rest(), frame.first(i));
        wire.append(frame.sliced(i, 1));
    }
    EXPECT_EQ(readFramedProtobufMessage(wire, read, kDontWait), FrameResult::Complete);
}

TEST(Frame, arrives_byte_by_byte_over_a_socket)
{
    QTcpServer server;
    ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
    QTcpSocket sender;
    sender.connectToHost(server.serverAddress(), server.serverPort());
    ASSERT_TRUE(server.waitForNewConnection(5000));
    // The server is the socket's parent. Being declared later, the pointer deletes the socket
    // first, which takes it off the server's list of children.
    const std::unique_ptr<QTcpSocket> receiver(server.nextPendingConnection());

    const QByteArray frame = frameOf(request());
    gpb_server::AdminRequest read;
    for (const char byte : frame) {
        EXPECT_EQ(readFramedProtobufMessage(*receiver, read, kDontWait), FrameResult::Incomplete);
        sender.write(&byte, 1);
        ASSERT_TRUE(sender.waitForBytesWritten(5000));
        // No event loop runs here, so this wait is what moves the byte into the receiver's buffer.
        ASSERT_TRUE(receiver->waitForReadyRead(5000));
    }
    EXPECT_EQ(readFramedProtobufMessage(*receiver, read, kDontWait), FrameResult::Complete);
    EXPECT_EQ(read.adminkeyvalue(), "key");

    // A peer that goes away in the middle ends the wait at once.
    sender.write(frame.first(5));
    sender.disconnectFromHost();
    // The disconnect may already be complete, and waitForDisconnected() would then return false;
    // hence the look at the state first.
    ASSERT_TRUE(sender.state() == QAbstractSocket::UnconnectedState ||
                sender.waitForDisconnected(5000));
    // Five bytes are the header and one of seven body bytes. This read may wait, yet has to return
    // without the rest once the peer is gone.
    EXPECT_EQ(readFramedProtobufMessage(*receiver, read, kIoTimeoutMs), FrameResult::Incomplete);
}

TEST(Frame, above_the_limit_is_refused_unread)
{
    struct Case {
        const char* header;
        quint32 limit;
        FrameResult result;
    };
    // The limit itself is allowed: 0x3e8 is 1000 and merely incomplete, 0x3e9 is 1001 and refused.
    // In 32 bits, 0xFFFFFFFF plus the four header bytes would wrap to 3, and the eight bytes
    // present would pass for a whole frame.
    for (const auto& [header, limit, result] : {
             Case{"000003e8", 1000, FrameResult::Incomplete},
             Case{"000003e9", 1000, FrameResult::Refused},
             Case{"04000001", kMaxFrameSize, FrameResult::Refused},
             // The length and the header together don't fit into 32 bits.
             Case{"ffffffff", 0xFFFFFFFF, FrameResult::Incomplete},
         }) {
        const QByteArray bytes = QByteArray::fromHex(header) + "abcd";
        Wire wire(bytes);
        quint32 length = 0;
        EXPECT_EQ(readFrameHeader(wire, length, kDontWait, limit), result) << header;
        // Neither outcome moves the position, so a refused header is still there too.
        EXPECT_EQ(wire.rest(), bytes);
    }
}

TEST(Frame, with_a_large_body_is_parsed_in_blocks)
{
    gpb_server::PartialFileData sent;
    // The four bytes taken off are the field's tag and the three-byte length that a string of this
    // size needs.
    sent.set_data(std::string(600'000 - 4, 'x'));
    ASSERT_EQ(sent.ByteSizeLong(), 600'000u);
    Wire wire(frameOf(sent) + "next");
    quint32 length = 0;
    ASSERT_EQ(readFrameHeader(wire, length, kDontWait), FrameResult::Complete);
    // Forgets the reads made for the header, leaving those for the body.
    wire.reads.clear();
    gpb_server::PartialFileData read;
    EXPECT_TRUE(readProtobufMessage(wire, read, length));
    // 524,288 and 75,712 add up to 600,000. The second read stops at the frame's end although more
    // bytes are available.
    EXPECT_EQ(wire.reads, (QList<qint64>{524'288, 75'712}));
    EXPECT_EQ(read.data(), sent.data());
    EXPECT_EQ(wire.rest(), "next");
}

TEST(Frame, that_is_no_message_of_the_type_is_refused)
{
    gpb_server::AdminRequest read;
    // Both bytes have the continuation bit set, so the first field's tag never ends.
    Wire malformed(QByteArray::fromHex("00000002ffff"));
    EXPECT_EQ(readFramedProtobufMessage(malformed, read, kDontWait), FrameResult::Refused);
    // An empty body parses, but leaves a required field unset.
    Wire missingField(QByteArray::fromHex("00000000"));
    EXPECT_EQ(readFramedProtobufMessage(missingField, read, kDontWait), FrameResult::Refused);

    Wire again(QByteArray::fromHex("00000000"));
    try {
        // FAIL() keeps a call that throws nothing from passing.
        readProtobufMessageOrThrow(again, read);
        FAIL();
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(), "Reading of protobuf msg failed: status=2");
    }
}

TEST(Frame, is_not_written_without_a_required_field_or_an_open_device)
{
    Wire wire;
    EXPECT_FALSE(writeProtobufMessage(gpb_server::AdminRequest(), wire));
    EXPECT_TRUE(wire.rest().isEmpty());
    wire.close();
    EXPECT_FALSE(writeProtobufMessage(request(), wire));

    QByteArray bytes;
    // Built from a byte array rather than a pointer to one, the stream can only be read.
    QDataStream readOnly(bytes);
    EXPECT_THROW(writeProtobufMessageToStream(readOnly, request()), std::runtime_error);
}

TEST(Frame, carries_json_as_well)
{
    Wire wire;
    ASSERT_TRUE(writeJsonMessageNoWait(request(), wire));
    // Writing left the position at the end of the data, where there is nothing to read.
    wire.seek(0);
    gpb_server::AdminRequest read;
    EXPECT_EQ(readJsonMessage(wire, read, kDontWait), FrameResult::Complete);
    // Generated messages have no equality operator, so their serialized bytes are compared.
    EXPECT_EQ(serializeToByteArray(read), serializeToByteArray(request()));

    // 0x1f is 31, the characters up to the closing brace; the space after it lies outside the
    // frame. The unknown field is skipped instead of spoiling the message.
    Wire unknownField(QByteArray::fromHex("0000001f") + R"({"requestType": 2, "colour": 1} )");
    EXPECT_EQ(readJsonMessage(unknownField, read, kDontWait), FrameResult::Complete);
    Wire noJson(QByteArray::fromHex("00000002") + "{]");
    EXPECT_EQ(readJsonMessage(noJson, read, kDontWait), FrameResult::Refused);
}
