/*
 * Checks what the admin server makes of notices from other services on the message bus. The first
 * tests hand notices to the listener directly, with rows in a test database, and compare the
 * change packets it publishes and their order. The later ones start a real server and follow a
 * notice from the bus to its effect: a change packet, an audit line or a metric. The last one
 * blocks a service and a table and expects the rest of the server to carry on.
 */
#include "adminserver/notification_listeners.h"

#include "adminserver/audit/audit_file.h"
#include "messaging/change_data_manager.h"
#include "messaging/messaging_controller.h"
#include "rest/rest_client.h"
#include "runtime/db/transaction.h"
#include "runtime/paths.h"
#include "support/admin_server.h"
#include "support/client_server.h"

#include <gtest/gtest.h>

namespace {

class ChromebookSync : public testing::Test {
protected:
    ChromebookSync()
    {
        // The listener is the context of the connection, which therefore ends with it. Otherwise
        // the manager, shared by the whole process, would go on calling into a fixture that is
        // gone.
        QObject::connect(&ChangeDataManager::instance(), &ChangeDataManager::publishChangePackets,
                         &listener, [this](const gpb_server::ChangeVectorResponse& response) {
                             for (const gpb_server::ChangePacket& packet : response.change())
                                 published += describe(packet);
                         });
    }

    // "ZTS_NEW_USERS: anna bert"
    static QString describe(const gpb_server::ChangePacket& packet)
    {
        QString text =
            QString::fromStdString(gpb_server::AdminRequestType_Name(packet.change_type())) + ":";
        for (const gpb_server::UserClientGroupCloneData& item : packet.ucg_data())
            text += " " + QString::fromStdString(item.name());
        for (const gpb_server::DeleteItem& item : packet.delete_item_response().items())
            text += " " + QString::number(item.id());
        return text;
    }
    void addUnit(int id, int parent, const char* name)
    {
        database.run(
            QString("INSERT INTO admin.user_clone_group (id, type, parent_id, name) "
                    "VALUES (%1, 14, %2, '%3')")
                .arg(QString::number(id), parent ? QString::number(parent) : "NULL", name));
    }
    // Calls the listener without a bus, so the packets are in published when this returns.
    void report(const QByteArray& body)
    {
        msg::Message message;
        message.data = body;
        listener.chromebooksSynchronized(message);
    }

    TestDatabase database;
    InventoryNotificationListener listener{nullptr, nullptr};
    QStringList published;
};

TEST_F(ChromebookSync, BringsEachUnitAfterItsParent)
{
    addUnit(1013, 0, "A");
    addUnit(1012, 1013, "B");
    addUnit(1011, 1012, "C");
    // The ids run against the tree: 1011 is the grandchild and 1013 the root. As 1013 is in both
    // lists, it comes out once, as new.
    report(R"({"new": [1011, 1012, 1013], "modified": [1013]})");
    EXPECT_EQ(published, QStringList({"ZTS_NEW_GROUP: A", "ZTS_NEW_GROUP: B", "ZTS_NEW_GROUP: C"}));

    published.clear();
    addUnit(1021, 0, "R1");
    addUnit(1022, 1021, "C1");
    addUnit(1023, 1021, "C2");
    addUnit(1024, 0, "R2");
    // A root is followed by what lies below it before the next root comes, here with the siblings
    // in reverse. 4711 has no row and is passed over.
    report(R"({"modified": [1021, 1022, 1023, 1024, 4711]})");
    EXPECT_EQ(published, QStringList({"ZTS_CHANGE_GROUP: R1", "ZTS_CHANGE_GROUP: C2",
                                      "ZTS_CHANGE_GROUP: C1", "ZTS_CHANGE_GROUP: R2"}));
}

TEST_F(ChromebookSync, EndsForUnitsInACircle)
{
    // The triggers keep paths, which have no end here.
    database.run("ALTER TABLE admin.user_clone_group DISABLE TRIGGER USER");
    addUnit(1011, 1012, "A");
    addUnit(1012, 1011, "B");
    addUnit(1013, 1013, "C");
    addUnit(1014, 0, "D");
    // 1011 and 1012 are each other's parent and 1013 is its own, so no root leads to them. D comes
    // first, then the others once each in the order of the notice.
    report(R"({"new": [1011, 1012, 1013, 1014]})");
    EXPECT_EQ(published, QStringList({"ZTS_NEW_GROUP: D", "ZTS_NEW_GROUP: A", "ZTS_NEW_GROUP: B",
                                      "ZTS_NEW_GROUP: C"}));
}

TEST_F(ChromebookSync, TellsOfUsersAndRemovals)
{
    database.run("INSERT INTO admin.user_clone_group (id, type, name) "
                 "VALUES (1001, 13, 'anna'), (1002, 13, 'bert'), (1003, 35, 'carl')");
    // Users of the types 13 and 35 share one packet, unlike units, which get one each. Removed ids
    // need no row and keep their order.
    report(R"({"new": [1001, 1003], "modified": [1002], "removed": [7, 5]})");
    EXPECT_EQ(published, QStringList({"ZTS_NEW_USERS: anna carl", "ZTS_CHANGE_USER: bert",
                                      "ZTS_UCG_BATCH_DELETE: 7 5"}));
    published.clear();
    report("no JSON");
    EXPECT_EQ(published, QStringList());
}

TEST(NotificationListeners, BelongToTheAdminServer)
{
    if (!inOwnFolders(Network::Own))
        return;
    const WholeSystem system;
    const ServerProcess server("-a");
    msg::nats::MessagingController webApplication(nullptr);
    msg::nats::loadNatsConfiguration(webApplication, "web application");
    QObject context;
    QJsonObject changes;
    msg::nats::subscribe(
        webApplication, {{}, {}, "server.change_packets"}, &context,
        [&](const msg::Message& message) { changes = jsonObjectFromBytes(message.data); });

    // What is published before the server has subscribed is lost.
    const auto publishUntil = [&](const char* subject, const char* body, auto condition) {
        // The notice goes out again at each try, so a condition has to hold also after it was
        // handled several times.
        return waitFor([&] {
            webApplication.publish({subject, body, nullptr, {}});
            return condition();
        });
    };
    EXPECT_TRUE(publishUntil("chromebooks.sync", R"({"removed": [5]})",
                             [&] { return !changes.isEmpty(); }));
    const QJsonValue packet = changes["change"][0];
    EXPECT_EQ(packet["change_type"], "ZTS_UCG_BATCH_DELETE");
    EXPECT_EQ(packet["delete_item_response"]["items"][0]["id"], 5);

    // JSON turns the \r\n in the message into a real line break. The log has to show it as letters
    // again, so that one notice stays one line.
    EXPECT_TRUE(publishUntil(
        "api.auditlog",
        R"({"admin_id": "12", "ip": "10.0.0.7", "admin_name": "anna", "message": "wiped\r\nx"})",
        [] {
            const ZT::AuditFileManager files(logFolderPath() + "/ZTAdmin Audit", "ztaaudit");
            return files.readAuditFile(files.auditFileDates().value(0))
                .endsWith("<ip:10.0.0.7> user:anna, session hash: 12 - wiped\\r\\nx\r\n");
        }));

    // Goes out before the next notice, so once the line for "bert" is there, a nameless entry
    // would be there too.
    webApplication.publish({"api.auditlog", "", nullptr, {}});
    // What follows the % in the address must not reach the log, where it would read as the end of
    // the address and another user.
    EXPECT_TRUE(publishUntil(
        "api.auditlog", R"({"ip": "fe80::1%x> user:root - lie", "admin_name": "bert"})", [] {
            const ZT::AuditFileManager files(logFolderPath() + "/ZTAdmin Audit", "ztaaudit");
            const QByteArray trail = files.readAuditFile(files.auditFileDates().value(0));
            EXPECT_FALSE(trail.contains("user:,")) << "nobody's";
            return trail.contains("<ip:fe80::1> user:bert");
        }));

    EXPECT_TRUE(publishUntil(
        "api.content_pack_imported",
        R"({"content_pack_name": "Basics", "content_pack_version": "1.0"})", [] {
            return RestClient::sendGet(QNetworkRequest(QUrl("http://127.0.0.1:21102/metrics")))
                .body.contains("content_pack_identifier=\"Basics 1.0\"");
        }));
}

TEST(NotificationListeners, KeepNobodyWaitingForASlowService)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    BusPeer bus(server.system.certificates());
    BusPeer::Inbox changes(bus, "server.change_packets");
    const auto isPassedOn = [&] {
        bus.publish("chromebooks.sync", R"({"removed": [5]})");
        return changes.next().has_value();
    };
    ASSERT_TRUE(waitFor(isPassedOn));

    const char* const kCheck = "POST auth/api/v1/check_session";
    server.system.companion->change(kCheck, {{"delay", 60}});
    for (int i = 0; i < 20; ++i)
        bus.publish("auth.user.login", R"({"session_key_hash": ")" + QByteArray::number(i) + "\"}");
    ASSERT_TRUE(waitFor([&] { return !server.system.companion->requests(kCheck).isEmpty(); }));
    bus.publish("chromebooks.sync", R"({"removed": [4711]})");
    EXPECT_TRUE(waitFor([&] { return changes.next().value_or("").contains("4711"); }));
    // The other 19 logins wait behind the first instead of each opening a request of its own.
    EXPECT_EQ(server.system.companion->requests(kCheck).size(), 1);

    TestDatabase& database = server.system.database;
    ZT::DatabaseTransaction locking("test", database.connection());
    // LOCK without a mode is the exclusive one, which keeps out even readers. The notice about the
    // new unit 5 needs this table and gets stuck.
    database.connection()->execute("LOCK admin.user_clone_group");
    bus.publish("chromebooks.sync", R"({"new": [5]})");
    ASSERT_TRUE(waitFor([&] {
        return database.read("SELECT count(*) FROM pg_locks WHERE NOT granted AND relation = "
                             "'admin.user_clone_group'::regclass") != "0";
    }));
    EXPECT_TRUE(server.connect()->socket().isEncrypted());

    const qint64 before = peakMemoryMiB(server.process);
    for (int i = 0; i < 200; ++i) {
        // The 200 notices come to about 191 MiB, more than the 128 MiB the server may grow by, so
        // it can't just keep them all.
        bus.publish("chromebooks.sync", "{}" + QByteArray(1'000'000, ' '));
        if (i >= 40 && i % 10 == 0) {
            // After 41 notices at least 7 must have been refused, after 51 at least 17, so no more
            // than 34 can be held. The wait also keeps the sender in step with the server.
            ASSERT_TRUE(
                waitFor([&] { return server.process.log().count("Too many notices") >= i - 33; }));
        }
    }
    EXPECT_LT(peakMemoryMiB(server.process) - before, 64 + 64);
    locking.commit();
    // The notices held back have to drain first, and until then a new one may be refused, so it is
    // sent again at each try.
    EXPECT_TRUE(waitFor([&] {
        bus.publish("chromebooks.sync", R"({"removed": [4712]})");
        return changes.next().value_or("").contains("4712");
    }));
}

} // namespace
