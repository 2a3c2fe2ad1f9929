/*
 * Splits sets of change packets into JSON messages of at most kLimit bytes and checks that a
 * receiver gets what can be sent at all. asReceived() plays that receiver: it parses each message
 * and merges the results, so comparing debug strings shows loss, repetition and wrong order alike.
 */
#include "messaging/change_messages.h"
#include "proto/messages.h"

#include <gtest/gtest.h>

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

using namespace gpb_server;

namespace {

constexpr qsizetype kLimit = 2000;

ChangePacket& addPacket(ChangeVectorResponse& packets, const std::string& name)
{
    ChangePacket& packet = *packets.add_change();
    packet.set_change_type(ZTS_ASSOCIATION_BATCH_DELETE);
    packet.set_name(name);
    return packet;
}

ChangeVectorResponse asReceived(const ChangeVectorResponse& packets)
{
    ChangeVectorResponse all;
    for (const QByteArray& message : changeMessages(packets, kLimit)) {
        EXPECT_LE(message.size(), kLimit);
        ChangeVectorResponse some;
        EXPECT_TRUE(parseJsonIntoMessage(message, some));
        all.MergeFrom(some);
    }
    return all;
}

TEST(ChangeMessages, CarryAllPacketsInOrder)
{
    ChangeVectorResponse packets;
    // JSON writes a quote as two characters, so the names alone take 2 * 44,850 = 89,700 bytes, at
    // least 45 messages. Staying below 100 shows that messages are filled well.
    for (size_t length = 0; length < 300; ++length)
        addPacket(packets, std::string(length, '"'));
    EXPECT_EQ(asReceived(packets).DebugString(), packets.DebugString());
    EXPECT_LT(changeMessages(packets, kLimit).size(), 100);
}

TEST(ChangeMessages, ShareOutTheListsOfALargePacket)
{
    ChangeVectorResponse packets;
    ChangePacket& large = addPacket(packets, "large");
    for (int id = 0; id < 200; ++id) {
        large.add_ucg_data()->set_id(id);
        DeleteItem& item = *large.mutable_delete_item_response()->add_items();
        item.set_id(id);
        item.set_type(21);
        // Ids 0, 50, 100 and 150 get names so long that no two of them fit into one message.
        item.set_name(std::string(id % 50 == 0 ? 1500 : 1, 'x'));
    }
    const ChangeVectorResponse shares = asReceived(packets);
    ChangePacket joined;
    for (const ChangePacket& share : shares.change()) {
        EXPECT_EQ(share.name(), "large");
        // Merging appends lists but overwrites single fields, so the name repeated in each share
        // does no harm.
        joined.MergeFrom(share);
    }
    EXPECT_EQ(joined.DebugString(), large.DebugString());
}

TEST(ChangeMessages, LeaveOutWhatCannotFit)
{
    const std::string huge(kLimit, 'x');
    ChangeVectorResponse packets;
    ChangePacket& heavy = addPacket(packets, "heavy");
    heavy.set_payload(huge);
    heavy.add_ucg_data()->set_id(1);
    heavy.add_ucg_data()->set_id(2);
    // Only the field that is too long goes; change type and user data still arrive.
    addPacket(packets, huge).set_user_data(7);
    EXPECT_EQ(asReceived(packets).ShortDebugString(),
              "change { change_type: ZTS_ASSOCIATION_BATCH_DELETE name: \"heavy\" "
              "ucg_data { id: 1 } ucg_data { id: 2 } } "
              "change { change_type: ZTS_ASSOCIATION_BATCH_DELETE user_data: 7 }");
}

} // namespace
