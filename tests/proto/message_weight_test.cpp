#include "proto/message_weight.h"

#include "proto/messages.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <gtest/gtest.h>

namespace {

constexpr qint64 kAll = 1'000'000'000;

QByteArray nested(int depth)
{
    // A ChangePacket has no message that holds itself: groups are what anybody can nest.
    return QByteArray(depth, '\x7b') + QByteArray(depth, '\x7c');
}

} // namespace

TEST(MessageWeight, CountsWhatMultipliesAndStopsWhenThatIsTooMuch)
{
    const gpb_client::FilesetStatusList type;
    gpb_client::FilesetStatusList list;
    for (int i = 0; i < 10; ++i) {
        gpb_client::FilesetStatus& status = *list.add_filesetstatus();
        status.set_fs_revision_id(i);
        status.set_status(4);
        status.add_scripts();
        status.add_scripts();
    }
    list.set_ucgid(7);
    const MessageWeight weight = weighMessage(type, serializeToByteArray(list), kAll);
    EXPECT_EQ(weight.entries, 10);
    EXPECT_EQ(weight.elements, 30);

    const QByteArray flood = QByteArray("\x0a\0", 2).repeated(2'000'000);
    EXPECT_EQ(weighMessage(type, flood, kAll).entries, 2'000'000);
    EXPECT_EQ(weighMessage(type, flood, 20'000).entries, 20'001);
    // Fields that nobody knows are kept as well.
    EXPECT_EQ(weighMessage(type, QByteArray("\x78\x01").repeated(1000), kAll).entries, 1000);
    // So is what a known field can't take: its id as a text.
    EXPECT_EQ(weighMessage(type, QByteArray("\x12\0", 2).repeated(1000), kAll).entries, 1000);
}

TEST(MessageWeight, IsNoLessThanWhatParsingTakes)
{
    const auto expectEnough = [](google::protobuf::Message&& message, const QByteArray& bytes) {
        const qint64 expected = weighMessage(message, bytes, kAll).memory;
        EXPECT_TRUE(message.ParsePartialFromArray(bytes.constData(), int(bytes.size())));
        EXPECT_GE(expected, qint64(message.SpaceUsedLong()));
        EXPECT_LE(expected, 8 * qint64(message.SpaceUsedLong()) + 1000);
    };
    expectEnough(gpb_client::FilesetStatusList(), QByteArray("\x0a\0", 2).repeated(100'000));
    expectEnough(gpb_client::FilesetStatusList(), QByteArray("\x78\x01").repeated(100'000));
    expectEnough(gpb_client::FilesetStatusList(), QByteArray("\x7a\x01x").repeated(100'000));
    expectEnough(gpb_client::FilesetStatusList(), nested(50).repeated(1000));
    // Known fields with values of another kind: a number as a text, a list as a number, a number
    // that the enumeration lacks
    expectEnough(gpb_client::FilesetStatusList(), QByteArray("\x12\0", 2).repeated(100'000));
    expectEnough(gpb_client::FilesetStatusList(), QByteArray("\x08\x01").repeated(100'000));
    expectEnough(gpb_client::FilesetScriptStatus(), QByteArray("\x30\x09").repeated(100'000));
    // Packed and single numbers
    gpb_client::TickleResponse numbers;
    for (int i = 0; i < 100'000; ++i)
        numbers.add_reinstall_filesets(1);
    expectEnough(gpb_client::TickleResponse(), serializeToByteArray(numbers));
}

TEST(MessageWeight, ReadsBytesThatAreNoMessage)
{
    for (const QByteArray& bytes :
         {QByteArray(), QByteArray("\x0a"), QByteArray("\x0a\xff\xff\xff\xff\x0f"),
          QByteArray("\xff").repeated(100), nested(100'000), QByteArray("\x7c\x7c\x0a\x05x")})
        EXPECT_LE(weighMessage(gpb_client::FilesetStatusList(), bytes, kAll).elements,
                  bytes.size());
}
