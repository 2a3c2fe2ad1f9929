// What becomes of a handler's work, of its packets and of its audit records.
#include "messaging/change_data_manager.h"
#include "runtime/db/query.h"
#include "support/admin_requests.h"
#include "support/database.h"

#include <gmock/gmock.h>

using namespace gpb_server;
using namespace admin_result;
using testing::ElementsAre;

namespace {

using Request = ZT::AdminRequestData;
using Connection = ZT::DatabaseConnectionPtr;

// "7:1200 10:99 0:0 0:0": object, parent, fileset, revision
std::string keysOf(const ChangePacket& packet)
{
    QStringList keys;
    for (const auto& key :
         {packet.objectid(), packet.parentid(), packet.filesetid(), packet.filesetrevision()})
        keys << (key.has_objectid() ? fillText("%1:%2", key.objecttype(), key.objectid()) : "none");
    return keys.join(' ').toStdString();
}

class Changes : public testing::Test {
protected:
    // The row of `code`, with a handler of the test's own.
    Handled handle(AdminRequestType code, const QList<quint64>& fields,
                   std::function<void(Request&, const Connection&)> handler)
    {
        // Being static, it can be used by the lambda below without a capture. Each call replaces
        // the handler of the call before.
        static std::function<void(Request&, const Connection&)> current;
        current = std::move(handler);
        // A copy of the row, so replacing its handler leaves the other tests alone, while the rest
        // of the row still applies to the request.
        AdminRequestKind kind = adminRequestKind(code);
        kind.handler = [](Request& request, const Connection& connection) {
            current(request, connection);
        };
        return admin.ask(kind, fields);
    }

    // All that a handler can leave behind.
    void work(Request& request, const Connection& connection)
    {
        // This row shows whether the transaction was kept: folders() gives 1 after a commit and 0
        // after a rollback.
        connection->execute("INSERT INTO admin.folder (id, name) VALUES (1500, 'new')");
        request.setChangedObjects(KeyType::Folder, 1500, 99);
        request.changePacket.set_name("new");
        request.setChangeUserData(5);
        request.addChangePacket(request.makeChangePacket(ZTS_NEW_FILE));
        request.addAuditRecord(request.makeChangePacket(ZTS_DELETE_FILE));
        request.setReplyData("data");
        // Both actions note the count at the moment they run. "deferred 1" thus proves that the
        // commit came first, and "rollback 0" that the work was already undone.
        request.addDeferredAction([this] { steps << "deferred " + folders(); });
        request.addRollbackAction([this] { steps << "rollback " + folders(); });
    }
    QString folders() { return database.read("SELECT count(*) FROM admin.folder WHERE id = 1500"); }

    TestDatabase database;
    AdminRequests admin;
    QStringList steps;
};

TEST_F(Changes, LeaveAfterTheCommitAndInOrder)
{
    // The connection made below ends when this object is destroyed, so the signal can't reach the
    // fixture after the test.
    const QObject listener;
    const Handled done = handle(ZTS_NEW_FOLDER, {99}, [&](Request& request, auto& connection) {
        work(request, connection);
        // Another request that ends meanwhile takes nothing along.
        QObject::connect(&ChangeDataManager::instance(), &ChangeDataManager::publishChangePackets,
                         &listener, [this] { steps << "published"; });
        // The packets of this request aren't handed over before the commit, so this flush
        // publishes nothing and adds no step.
        ChangeDataManager::instance().flush();
        request.addDeferredAction([] { ChangeDataManager::instance().flush(); });
        // A deferred action that throws doesn't stop those after it and can't undo the commit, but
        // the request then ends with kUnexpectedError.
        request.addDeferredAction([] { throw std::runtime_error("the service is away"); });
        request.addDeferredAction([&] {
            steps << "last";
            // A packet that is added as late as this must still go out, which accounts for the
            // second "published".
            request.addChangePacket(request.makeChangePacket(ZTS_CHANGE_FOLDER));
        });
    });
    // The first "published" comes from the deferred flush, the second from the end of the request.
    EXPECT_EQ(steps.join(", ").toStdString(), "deferred 1, published, last, published");
    EXPECT_EQ(done.result, kUnexpectedError);
    // The request's own packet goes last, after those added by the handler and by the deferred
    // action.
    ASSERT_THAT(done.types(), ElementsAre(ZTS_NEW_FILE, ZTS_CHANGE_FOLDER, ZTS_NEW_FOLDER));
    EXPECT_EQ(done.packets[0].request_result(), 0u);
    const ChangePacket& own = done.packets[2];
    // The field is unsigned, so the negative code has to be cast back before the comparison.
    EXPECT_EQ(qint32(own.request_result()), kUnexpectedError);
    // The parent was given as a bare 99 and comes out with key type 10, while the folder itself
    // has type 9.
    EXPECT_EQ(keysOf(own), "9:1500 10:99 0:0 0:0");
    EXPECT_EQ(own.name(), "new");
    EXPECT_EQ(own.change_owner_session_key_hash(), "3f0c");
    ASSERT_EQ(done.records.size(), 2);
    // Records added by the handler come before the request's own, just as with the packets.
    EXPECT_TRUE(done.records[0].startsWith("Request id: ZTS_DELETE_FILE,"));
    EXPECT_EQ(done.records[1].toStdString(),
              "Request id: ZTS_NEW_FOLDER, name: 'New Folder', owner session key hash: 3f0c, owner "
              "name: 'anna', objectID: folder:1500, name: 'new', result: -199, name: 'new'");
}

TEST_F(Changes, ThatAreUndoneLeaveOnlyTheirKeysAndResult)
{
    // The ways to fail are an SQL error, a standard exception, a thrown value that is no exception
    // object, a failure that brings its own code, and lost connections. In the last case the
    // handler itself ends normally and the error comes up at the commit.
    const struct {
        int result;
        std::function<void(const Connection&)> fail;
    } cases[] = {
        {kDatabaseError, [](auto& connection) { connection->execute("SELECT 1 / 0"); }},
        {kUnexpectedError, [](auto&) { throw std::logic_error("a slip"); }},
        {kUnexpectedError, [](auto&) { throw 7; }},
        {kItemExists, [](auto&) { throw ZT::RequestFailure(kItemExists); }},
        {kDatabaseError, [&](auto&) { database.killConnections(); }}, // the commit fails
    };
    for (const auto& c : cases) {
        const Handled done = handle(ZTS_NEW_FOLDER, {99}, [&](Request& request, auto& connection) {
            work(request, connection);
            // This too is undone by the failure: the request's own packet is sent all the same, as
            // the check of the types shows.
            request.suppressOwnPacket();
            // An exception from a rollback action must not replace the result of the original
            // failure.
            request.addRollbackAction([] { throw std::runtime_error("changes no result"); });
            c.fail(connection);
        });
        EXPECT_EQ(done.result, c.result);
        EXPECT_EQ(done.data, "");
        // Taking the steps out also empties the list for the next case. No deferred action may
        // have run.
        EXPECT_EQ(std::exchange(steps, {}), QStringList{"rollback 0"});
        ASSERT_THAT(done.types(), ElementsAre(ZTS_NEW_FOLDER));
        // The keys set by work() are gone and those of the request's fields are back: field 99 as
        // the parent folder, 9:99, and no object yet.
        EXPECT_EQ(keysOf(done.packets[0]), "0:0 9:99 0:0 0:0");
        EXPECT_EQ(qint32(done.packets[0].request_result()), c.result);
        EXPECT_FALSE(done.packets[0].has_name());
        ASSERT_EQ(done.records.size(), 1);
        EXPECT_TRUE(done.records[0].endsWith(fillText("result: %1", c.result)));
    }
    // The same work must succeed after five failures, the last of which cost the connections. A
    // count of 1 shows that no earlier row was left behind.
    const auto next = [&](Request& request, auto& connection) { work(request, connection); };
    EXPECT_EQ(handle(ZTS_NEW_FOLDER, {99}, next).result, kDone);
    EXPECT_EQ(folders(), "1");
}

TEST_F(Changes, NameWhatTheRequestIsAbout)
{
    database.run("INSERT INTO admin.fileset (id) VALUES (1200);"
                 "INSERT INTO admin.fileset_revision (id, fileset_id) VALUES (1201, 1200);"
                 "INSERT INTO admin.file (id, parent_id, name, fileset_revision_id) "
                 "VALUES (1300, 99, 'a', 1201)");
    // 2^32 + 5 = 4294967301 doesn't fit into 32 bits. A device key keeps it whole, while a fileset
    // key holds just the lower part, 5.
    constexpr quint64 kWide = (1ull << 32) + 5;
    // The keys come from the request's fields: of the eight in ZTS_NEW_FILE, the first gives the
    // parent and the last two the fileset and its revision. ZTS_DELETE_FILE sends only the file,
    // so fileset 1200 and revision 1201 are looked up before the handler deletes the row. The
    // order of the last two cases matters: the second finds no row any more and gets 0:0.
    const struct {
        AdminRequestType code;
        QList<quint64> fields;
        const char* keys;
    } cases[] = {
        {ZTS_ADMIN_REMOTE_WIPE, {kWide}, "1:4294967301 0:0 0:0 0:0"},
        {ZTS_SET_FILESET_PROPERTIES, {kWide, 2}, "7:5 0:0 7:5 7:2"},
        {ZTS_NEW_FILE, {1, 2, 3, 4, 5, 6, 7, 8}, "0:0 9:1 7:7 11:8"},
        {ZTS_DELETE_FILE, {1300}, "8:1300 0:0 7:1200 11:1201"}, // although it is gone by then
        {ZTS_DELETE_FILE, {1300}, "8:1300 0:0 0:0 0:0"},
    };
    for (const auto& c : cases) {
        const Handled done = handle(c.code, c.fields, [&](Request&, auto& connection) {
            if (c.code == ZTS_DELETE_FILE)
                connection->execute("DELETE FROM admin.file");
        });
        ASSERT_EQ(done.packets.size(), 1u);
        EXPECT_EQ(keysOf(done.packets[0]), c.keys);
    }
}

TEST_F(Changes, AreNotAllTold)
{
    // Packets and records are decided separately: the report keys send a packet but leave no
    // record. For the imaging associations a field decides, as {0, 1} is silent and {0, 0} is
    // told.
    const struct {
        AdminRequestType code;
        QList<quint64> fields;
        size_t packets;
        qsizetype records;
    } cases[] = {
        {ZTS_SEND_FILEFORK_DATA, {1300}, 0, 0},
        {ZTS_IMAGING_ASSOCIATION_BATCH_CREATE, {0, 1}, 0, 0},
        {ZTS_IMAGING_ASSOCIATION_BATCH_CREATE, {0, 0}, 1, 1},
        {ZTS_ADMIN_GET_MOBILE_FILESET_REPORT_KEYS, {}, 1, 0},
        {ZTS_LIST_ALL_FILES, {}, 0, 0},
    };
    for (const auto& c : cases) {
        // The handler does nothing, so just the request's own packet and record are counted.
        const Handled done = handle(c.code, c.fields, [](Request&, auto&) {});
        EXPECT_EQ(done.packets.size(), c.packets) << c.code;
        EXPECT_EQ(done.records.size(), c.records) << c.code;
    }
}

TEST_F(Changes, OfPreferencesCarryNoSecrets)
{
    // The same word goes into every secret field that is set here, so that one search through the
    // packet finds whichever is left.
    Preferences preferences;
    preferences.set_servername("server");
    LDAPServer& directory = *preferences.add_ldapserver();
    directory.set_id(1);
    directory.set_password("secret");
    ProxyAuthentication& proxy =
        *preferences.mutable_proxy_server_credentials()->add_authentications();
    proxy.set_password("secret");
    preferences.mutable_mdm()->set_shared_secret("secret");
    preferences.mutable_inventorysettings()->set_shared_secret("secret");
    // Only the part after the colon may be removed here; "anna:" must stay, as is checked below.
    preferences.mutable_imagingsettings()->add_items()->set_user_data("anna:secret");
    preferences.mutable_nats_configuration()->set_client_private_key("secret");
    const Handled done = handle(ZTS_ADMIN_SET_PREFERENCES, {}, [&](Request& request, auto&) {
        setChangePacketPayload(request.changePacket, preferences);
        setChangePacketPreviousPayload(request.changePacket, preferences);
    });
    ASSERT_EQ(done.packets.size(), 1u);
    // The payloads are nested as plain bytes, so searching the serialized packet covers both of
    // them as well.
    EXPECT_THAT(done.packets[0].SerializeAsString(), testing::Not(testing::HasSubstr("secret")));
    EXPECT_THAT(done.packets[0].payload(), testing::HasSubstr("anna:"));
    // The previous payload must lose its secrets but not its other content.
    EXPECT_THAT(done.packets[0].previous_payload(), testing::HasSubstr("server"));
}

class Levels : public Changes {
protected:
    Levels()
    {
        // A lower level allows more: 3 hides, 2 is read only, 1 is read and write. Permission rows
        // hold administrator, item and level. Items 1002 and 1200 have no row for administrator 1
        // but lie below a hidden group; 1006 has its own row two levels down. 1999 has a row
        // although no such fileset exists. Administrator 5 starts without rows.
        database.run(R"(
            INSERT INTO admin.user_clone_group (id, type, name, parent_id) VALUES
                (1001, 14, 'hidden', NULL), (1002, 13, 'below', 1001), (1003, 13, 'shown', NULL),
                (1004, 13, 'shared', NULL), (1005, 14, 'inner', 1001), (1006, 13, 'deep', 1005);
            INSERT INTO admin.admin_ucg_permissions VALUES
                (1, 1001, 3), (1, 1003, 2), (1, 1004, 2), (2, 1004, 1), (2, 1002, 3), (1, 1006, 3);
            INSERT INTO admin.fileset_clone_group (id, name, parent_id) VALUES
                (1100, 'hidden', 99), (1101, 'inner', 1100), (1102, 'read only', 99);
            INSERT INTO admin.fileset (id, name, parent_id) VALUES
                (1200, 'deep', 1101), (1210, 'read only', 99), (1220, 'own row', 1100),
                (1230, 'below read only', 1102);
            INSERT INTO admin.fileset_revision (id, fileset_id) VALUES (1211, 1210);
            INSERT INTO admin.file (id, parent_id, name, fileset_revision_id)
                VALUES (1300, 99, 'a', 1211);
            INSERT INTO admin.admin_fileset_permissions VALUES
                (1, 1100, 3), (1, 1210, 2), (1, 1220, 1), (1, 1102, 2), (2, 1100, 1), (1, 1999, 3);
            INSERT INTO admin.association (id, user_group_id, fileset_or_group_id)
                VALUES (1400, 1003, 1230))");
    }
    QString rows(const char* table, const char* column)
    {
        // Gives the levels of administrator 5 as "id=level" in order of id, such as "1100=1
        // 1101=1". Without rows the text is empty.
        return database.read(
            fillText("SELECT string_agg(%2 || '=' || permissions, ' ' ORDER BY %2) "
                     "FROM admin.%1 WHERE admin_id = 5",
                     table, column));
    }
    QString itemRows() { return rows("admin_ucg_permissions", "ucg_id"); }
    QString filesetRows() { return rows("admin_fileset_permissions", "fileset_or_group_id"); }
};

TEST_F(Levels, HoldForChanges)
{
    using namespace KeyType;
    // A hidden group passes its level 3 down to items without a row, but a read-only group
    // doesn't, so fileset 1230 gets 0. An own row goes before the group: 1220 has 1 although 1100
    // is hidden. With several administrators the lowest level counts, and with several items the
    // highest. A file and a revision count as their fileset, an association as its client. Ids
    // that name nothing restrict nothing, even 1999 with its row.
    const struct {
        const char* what;
        std::vector<::ObjectKey> items;
        int level; // the lowest that passes
        AdminIds admins = {1};
    } cases[] = {
        {"own row", {{Device, 1003}}, 2},
        {"a client without a row below a hidden group", {{Device, 1002}}, 3},
        {"a fileset without a row below a hidden group", {{Fileset, 1200}}, 3},
        {"a group below a hidden group", {{FilesetGroup, 1101}}, 3},
        {"a group that is named as a fileset", {{Fileset, 1102}}, 2},
        {"a fileset with a row below a hidden group", {{Fileset, 1220}}, 1},
        {"a fileset below a read-only group", {{Fileset, 1230}}, 0},
        {"the lower of two administrators", {{Device, 1004}}, 1, {1, 2}},
        {"a group that is hidden from one of two", {{Fileset, 1200}}, 0, {1, 2}},
        {"nobody knows which administrator", {{Device, 1001}}, 3, {}},
        {"a file of a read-only fileset", {{File, 1300}}, 2},
        {"its revision", {{FilesetRevision, 1211}}, 2},
        {"the client of an association", {{KeyType::Association, 1400}}, 2},
        {"one of many", {{Device, 1002}, {Fileset, 1220}, {Device, 1001}}, 3},
        {"ids that name nothing", {{Fileset, 1999}, {File, 7}, {Device, ~0ull}}, 0},
        {"no item", {}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        admin.session.userIds = c.admins;
        const auto ask = [&](int level) {
            return handle(ZTS_CHANGE_FILE, {}, [&](Request& request, auto& connection) {
                request.requireLevel(connection, c.items, level);
            });
        };
        // Passing at the level and failing one below it pins the item's level exactly. Level 0 has
        // nothing below it, so it is tried just once.
        EXPECT_EQ(ask(c.level).result, kDone);
        if (c.level == 0)
            continue;
        const Handled refused = ask(c.level - 1);
        EXPECT_EQ(refused.result, kPermissionDenied);
        EXPECT_EQ(refused.reply.datafield1(), quint64(ZTS_CHANGE_FILE));
        // A refused request is still told, with its own packet and a record that holds the result.
        EXPECT_EQ(refused.packets.size(), 1u);
        EXPECT_TRUE(refused.records.join("").endsWith("result: -4"));
    }
}

TEST_F(Levels, AreSetOnFilesetsAndTheirGroups)
{
    constexpr auto kSet = ZTS_USERADMIN_SET_FILESETS_GROUPS_PERMISSION;
    // The fields are administrator, item, level, whether to include everything below, and the type
    // of the item.
    const Handled done = admin.ask(kSet, {5, 1100, 1, 1, KeyType::FilesetGroup});
    EXPECT_EQ(filesetRows(), "1100=1 1101=1 1200=1 1220=1");
    std::vector<std::string> told;
    for (const ChangePacket& packet : done.packets)
        told.push_back(keysOf(packet) + " " + packet.name() + std::to_string(packet.user_data()));
    // Each changed item gets its own packet, with the administrator 4:5 in the place of the
    // fileset. The last word joins name and level: "hidden1" is 'hidden' with level 1. There is
    // still only one audit record.
    EXPECT_THAT(told,
                ElementsAre("10:1100 10:99 4:5 0:0 hidden1", "10:1101 10:1100 4:5 0:0 inner1",
                            "7:1200 10:1101 4:5 0:0 deep1", "7:1220 10:1100 4:5 0:0 own row1"));
    EXPECT_EQ(
        done.records.join('|').toStdString(),
        "Request id: ZTS_USERADMIN_SET_FILESETS_GROUPS_PERMISSION, name: 'set filesets/groups "
        "permissions', owner session key hash: 3f0c, owner name: 'anna', objectID: "
        "fileset_group:1100, name: 'hidden', admin_uniqueid:5, name: 'anna', result: 0, name: "
        "'read / write'");

    // The field is unsigned, so a negative level is sent wrapped round and must come back as -7.
    admin.ask(kSet, {5, 1210, quint64(-7), 1, KeyType::Fileset});
    // With 0 in the fourth field just the group itself changes: 1101 becomes 2 and fileset 1200
    // below it stays at 1.
    admin.ask(kSet, {5, 1101, 2, 0, KeyType::FilesetGroup});
    // The top is no row, and can't stand for those below it.
    admin.ask(kSet, {5, 99, 3, 1, KeyType::FilesetGroup});
    EXPECT_EQ(filesetRows(), "1100=1 1101=2 1200=1 1210=-7 1220=1");
    // Hiding a group with all below it removes the rows of 1101, 1200 and 1220, since its own row
    // already covers them. That leaves one packet; 1210 isn't below it and keeps -7.
    EXPECT_EQ(admin.ask(kSet, {5, 1100, 3, 1, KeyType::FilesetGroup}).packets.size(), 1u);
    EXPECT_EQ(filesetRows(), "1100=3 1210=-7");

    IDList ids;
    // The answer has one item for each id asked, in the same order and with duplicates. An id
    // without a row gives 0, even 1200, whose group is hidden: levels aren't inherited here.
    for (const quint64 id : {1210ull, 1200ull, ~0ull, 1100ull, 1210ull})
        ids.add_ids(id);
    const auto answer =
        admin.ask(ZTS_CURRENTADMIN_BATCH_GET_ITEM_PERMISSIONS, {5, 0, KeyType::Fileset}, ids)
            .message<PermissionsItemResponse>();
    std::vector<int> levels;
    for (const PermissionsItem& item : answer.items())
        levels.push_back(item.perms());
    EXPECT_THAT(levels, ElementsAre(-7, 0, 0, 3, -7));
}

TEST_F(Levels, OfOneTreeAreNotSetWithTheKeyOfTheOther)
{
    constexpr auto kFilesets = ZTS_USERADMIN_SET_FILESETS_GROUPS_PERMISSION;
    constexpr auto kItems = ZTS_USERADMIN_SET_CLIENTS_GROUP_PERMISSION;
    EXPECT_EQ(admin.ask(kFilesets, {5, 1001, 1, 1, KeyType::Device}).result, kWrongParameter);
    EXPECT_EQ(admin.ask(kItems, {5, 1200, 1, 1, KeyType::Fileset}).result, kWrongParameter);
    // Cut to 32 bits this type would be 1, a valid device key, so it must be checked at full
    // width.
    EXPECT_EQ(admin.ask(kItems, {5, 1001, 1, 1, (1ull << 32) + 1}).result, kWrongParameter);
    EXPECT_EQ(admin.ask(ZTS_USERADMIN_BATCH_GET_ITEM_PERMISSIONS, {5, 0, KeyType::File}).result,
              kWrongParameter);
    EXPECT_EQ(itemRows() + filesetRows(), "");
}

TEST_F(Levels, AreReadInheritedAndBlockClones)
{
    const Connection connection = database.connection();
    EXPECT_EQ(dbObjectsGetAdminItemPermissions(connection, {KeyType::Device, 1004}, {1, 2}), 1);
    // Just own rows count here: client 1002 lies below a hidden group and yet gets 0, whereas
    // requireLevel() treats it as hidden.
    EXPECT_EQ(dbObjectsGetAdminItemPermissions(connection, {KeyType::Device, 1002}, {1}), 0);
    EXPECT_EQ(dbObjectsGetPermissionsMapForAdmins(connection, {2}, KeyType::Device),
              (LevelsById{{1002, 3}, {1004, 1}}));
    // An empty list of administrators takes in the rows of all of them: 1100 has 3 and 1, and the
    // lower one wins.
    EXPECT_EQ(dbObjectsGetPermissionsMapForAdmins(connection, {}, KeyType::Fileset).at(1100), 1);

    BlockedClonesByReason blocked =
        dbGetBlockedClonesByPermission(connection, {1001, 1002, 1003, 1006}, {1});
    // 1003 has level 2 and isn't blocked. 1006 is blocked for both reasons: by its own row, and by
    // 1001 above its parent 1005, which has no row itself.
    EXPECT_EQ(blocked[DirectAccessBlock], (QSet<ucgid_t>{1001, 1006}));
    EXPECT_EQ(blocked[ParentGroupAccessBlock], (QSet<ucgid_t>{1002, 1006}));

    database.run("INSERT INTO admin.admin_ucg_permissions VALUES (5, 1001, 2)");
    dbUserInheritParentAdminPermissions(connection, 1002, 1001);
    // Each item takes the levels of its own parent: 1005 gets 2 from 1001, while 1003 has no
    // parent and gets no row.
    dbUsersInheritParentAdminPermissions(connection, {1003, 1005});
    EXPECT_EQ(itemRows(), "1001=2 1002=2 1005=2");
}

} // namespace
