/*
 * Feeds packets to a queue and compares what it publishes with expected texts. The fixture turns
 * each published batch into one string, its packet names joined by spaces, so the list shows how
 * packets were batched as well as their order: "a" and "b" flushed together give the single entry
 * "a b". A flush that finds nothing collected must add no entry.
 */
#include "messaging/change_data_manager.h"
#include "support/wait_for.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

class ChangeQueue : public testing::Test {
protected:
    ChangeQueue()
    {
        QObject::connect(&changes, &ChangeDataManager::publishChangePackets,
                         [this](const gpb_server::ChangeVectorResponse& packets) {
                             QStringList names;
                             for (const gpb_server::ChangePacket& packet : packets.change())
                                 names += QString::fromStdString(packet.name());
                             published += names.join(' ');
                         });
    }
    static gpb_server::ChangePacket packet(const char* name)
    {
        gpb_server::ChangePacket packet;
        packet.set_change_type(gpb_server::ZTS_NEW_GROUP);
        packet.set_name(name);
        return packet;
    }

    ChangeDataManager changes;
    QStringList published;
};

TEST_F(ChangeQueue, HandsOnWhatHasCollected)
{
    changes.flush();
    const gpb_server::ChangePacket kept = packet("a");
    changes.addChangePacket(kept);
    changes.addChangeDataPacket(packet("b"));
    // The caller's packet must keep its name although the queue has taken it in.
    EXPECT_EQ(kept.name(), "a");
    changes.flush();
    changes.flush();
    changes.addChangePacket(packet("dropped"));
    changes.clearQueue();
    changes.flush();
    EXPECT_EQ(published, QStringList{"a b"});
}

TEST_F(ChangeQueue, LeavesOutIncompletePackets)
{
    // Neither a packet without a change type nor one with a half-filled object id may hold back
    // the complete one that follows.
    changes.addChangePacket({});
    gpb_server::ChangePacket keyless = packet("keyless");
    keyless.mutable_objectid()->set_objectid(1); // without a type
    changes.addChangePacket(keyless);
    changes.addChangePacket(packet("whole"));
    changes.flush();
    EXPECT_EQ(published, QStringList{"whole"});
}

TEST_F(ChangeQueue, PublishesOnItsOwnThread)
{
    std::thread([this] {
        changes.addChangePacket(packet("a"));
        changes.flush();
        changes.addChangePacket(packet("dropped"));
        changes.clearQueue(); // as when the last administrator logs off at once
    }).join();
    // The flush on the other thread has published nothing by itself. The batch comes only while
    // this thread waits, and the later clearQueue() must not take it back.
    EXPECT_EQ(published, QStringList());
    EXPECT_TRUE(waitFor([this] { return published == QStringList{"a"}; }));
}

} // namespace
