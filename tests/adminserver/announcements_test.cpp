// What the running admin server publishes and audits.
#include "admindb/locks.h"
#include "adminserver/sessions.h"
#include "proto/messages.h"
#include "runtime/db/transaction.h"
#include "runtime/names/object_key.h"
#include "runtime/text.h"
#include "support/admin_server.h"
#include "support/change_feed.h"

using namespace gpb_server;
using namespace admin_result;

namespace {

constexpr auto kSetLevel = ZTS_USERADMIN_SET_CLIENTS_GROUP_PERMISSION;

// The clients get their ids from the sequence, which the tests expect to begin at 1000: lab-1 is
// 1000, lab-2 is 1001.
void addGroupWithClients(TestDatabase& database, int clients)
{
    database.run(fillText("INSERT INTO admin.user_clone_group (id, type, name) "
                          "VALUES (900, 14, 'Lab');"
                          "INSERT INTO admin.user_clone_group (type, name, parent_id) "
                          "SELECT 13, 'lab-' || n, 900 FROM generate_series(1, %1) n",
                          clients));
}

// Asks in one request for the levels administrator 2 has on these items. They come in the order of
// the ids, with 0 where none is set. Without an answer the test fails and the list is empty.
QList<int> levelsOf(ConsoleClient& console, const QList<quint64>& ids)
{
    IDList asked;
    asked.mutable_ids()->Add(ids.begin(), ids.end());
    const auto answer = console.ask(ZTS_USERADMIN_BATCH_GET_ITEM_PERMISSIONS,
                                    {2, 0, KeyType::Device}, serializeToByteArray(asked));
    PermissionsItemResponse read;
    EXPECT_TRUE(answer && readProtobufFromByteArray(read, answer->data));
    QList<int> levels;
    for (const PermissionsItem& item : read.items())
        levels.append(item.perms());
    return levels;
}

TEST(Announcements, TellOfEveryItemWhoseLevelIsSet)
{
    if (!inOwnFolders(Network::Own))
        return;
    // The group counts as one item, so it gets 19999 clients.
    constexpr size_t kItems = 20000;
    AdminServer server;
    addGroupWithClients(server.system.database, kItems - 1);
    const QString key = server.openSessionWithAllKeys("anna");
    ChangeFeed feed(server);
    const auto console = server.logOn(key);
    // The logon is announced and audited too. Both are taken out of the feed here, so that what
    // follows begins with the group.
    EXPECT_EQ(feed.packets(1).at(0).change_type(), ZTS_ADMIN_REQUEST_LOGON);
    feed.records();

    EXPECT_EQ(resultOf(console->ask(kSetLevel, {2, 900, 1, 1, KeyType::Device})), kDone);
    EXPECT_EQ(levelsOf(*console, {1000, 7, 900}), (QList<int>{1, 0, 1}));
    // One record stands for the whole request, however many items it changed; a second would show
    // up after a |. The session key appears as its hash.
    EXPECT_EQ(feed.records().join('|').toStdString(),
              "Request id: ZTS_USERADMIN_SET_CLIENTS_GROUP_PERMISSION, name: 'set clients/groups "
              "admin permissions', owner session key hash: " +
                  sha256Hex(key).toStdString() +
                  ", owner name: 'anna', objectID: device:900, name: 'Lab', admin_uniqueid:2, "
                  "name: 'anna', result: 0, name: 'read / write'");
    // Level 3 stays with the group, while client 1000 drops from 1 to 0. This request adds the
    // last of the packets read below.
    EXPECT_EQ(resultOf(console->ask(kSetLevel, {2, 900, 3, 1, KeyType::Device})), kDone);
    EXPECT_EQ(levelsOf(*console, {1000, 900}), (QList<int>{0, 3}));

    // Many times what the bus takes in one message.
    const std::vector<ChangePacket> packets = feed.packets(kItems + 1);
    ASSERT_EQ(packets.size(), kItems + 1);
    EXPECT_EQ(packets[0].name(), "Lab");
    // Packet 0 is the group, and packet i the client with id 999 + i, up to 20998 for i = 19999.
    // filesetid carries the administrator and user_data the level.
    for (size_t i = 1; i < kItems; ++i) {
        ASSERT_EQ(packets[i].objectid().objectid(), 999 + i);
        ASSERT_EQ(packets[i].name(), "lab-" + std::to_string(i));
        ASSERT_EQ(packets[i].parentid().objectid(), 900u);
        ASSERT_EQ(packets[i].filesetid().objectid(), 2u);
        ASSERT_EQ(packets[i].user_data(), 1u);
    }
    EXPECT_EQ(packets.back().user_data(), 3u);
}

TEST(Announcements, TellOfFailuresButNotOfRefusals)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    TestDatabase& database = server.system.database;
    addGroupWithClients(database, 3);
    const QString key = server.openSessionWithAllKeys("anna");
    const QString limited = server.openSessionWithAllKeys(
        "lena", {"--user-ids", "2", "--without",
                 "ztauth.clients.set_permissions,ztauth.filesets.set_permissions"});
    // Both log on before the feed is opened, so their logons aren't in it.
    server.logOn(key);
    server.logOn(limited);
    ChangeFeed feed(server);
    const auto ask = [&](const QString& session, AdminRequestType code) {
        return resultOf(server.connect(session)->ask(code, {2, 900, 1, 1, KeyType::Device}));
    };

    // None of these answers may leave a trace. That is checked further down, where the first
    // expectOnly would meet their packets or records.
    EXPECT_EQ(ask(key, ZTS_ADMIN_SERVER_STATUS), kDone);
    EXPECT_EQ(ask("nobody's", ZTS_ADMIN_REQUEST_LOGON), kUnknownAdmin);
    EXPECT_EQ(ask("nobody's", ZTS_NEW_AUTOADD_USERS), kUnknownSession);
    EXPECT_EQ(ask(limited, kSetLevel), kPermissionDenied);
    EXPECT_EQ(ask(limited, ZTS_USERADMIN_SET_FILESETS_GROUPS_PERMISSION), kPermissionDenied);
    {
        // The lock lasts as long as the transaction, so the braces give it back before the next
        // requests.
        const ZT::DatabaseTransaction update("model update", database.connection());
        ASSERT_TRUE(database.connection()->advisoryTransactionLock(kModelLock));
        EXPECT_EQ(ask(key, kSetLevel), kModelUpdateRunning);
    }
    const auto expectOnly = [&](AdminRequestType code, quint32 result, const QString& text) {
        const std::vector<ChangePacket> packets = feed.packets(1);
        ASSERT_EQ(packets.size(), 1u);
        EXPECT_EQ(packets[0].change_type(), code);
        EXPECT_EQ(packets[0].request_result(), result);
        const QStringList records = feed.records();
        ASSERT_EQ(records.size(), 1);
        EXPECT_TRUE(records[0].endsWith(text)) << records[0].toStdString();
    };
    EXPECT_EQ(ask(key, ZTS_NEW_AUTOADD_USERS), kIllegalRequest);
    // The packet has an unsigned field for the result, where -1 becomes 4294967295; the record
    // keeps the sign.
    expectOnly(ZTS_NEW_AUTOADD_USERS, 4294967295, "owner name: 'anna', result: -1");

    // The connection dies when all is written and the commit begins.
    database.run("CREATE FUNCTION admin.die() RETURNS trigger LANGUAGE plpgsql AS "
                 "'BEGIN PERFORM pg_terminate_backend(pg_backend_pid()), pg_sleep(30); "
                 "RETURN NULL; END';"
                 "CREATE CONSTRAINT TRIGGER die AFTER INSERT ON admin.admin_ucg_permissions "
                 "INITIALLY DEFERRED FOR EACH ROW EXECUTE FUNCTION admin.die()");
    // A deferred trigger waits for the commit, so the inserts have already succeeded. The sleep
    // keeps the function from returning before the termination takes effect.
    EXPECT_EQ(ask(key, kSetLevel), kDatabaseError);
    expectOnly(kSetLevel, quint32(kDatabaseError), "result: -200, name: 'read / write'");
    // This connection survives, as the trigger ends the one that did the insert. The rows must be
    // gone with the failed commit.
    EXPECT_EQ(database.read("SELECT count(*) FROM admin.admin_ucg_permissions"), "0");
}

} // namespace
