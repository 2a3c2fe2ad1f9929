// What an administrator may change and read at each level, however a request reaches the thing.
#include "proto/messages.h"
#include "runtime/names/permission_keys.h"
#include "runtime/paths.h"
#include "runtime/text.h"
#include "support/admin_requests.h"
#include "support/database.h"
#include "support/filesets.h"
#include "support/message_text.h"
#include "support/own_folders.h"
#include "ztconsole/transfers.h"

#include <gtest/gtest.h>

using namespace gpb_server;
using namespace admin_result;

namespace {

using Items = UserClientGroupCloneDataList;

// The client 11 lies in the group 10, below 9. The clone 12 of it lies in the group 20, and so does
// the clone 13 of the clone. Association 700 + N is with item N. The filesets' ids are those of
// their only revisions: 401 lies in the group 400 and has the file 501 in the folder 601, and
// nothing ever stands against 410 with the file 510.
constexpr char kWorld[] = R"(
    INSERT INTO admin.user_clone_group (id, type, name, parent_id, original_id) VALUES
        (9, 14, 'All', NULL, NULL), (10, 14, 'Lab', 9, NULL), (11, 13, 'pc', 10, NULL),
        (20, 14, 'Own', NULL, NULL), (12, 15, NULL, 20, 11), (13, 15, NULL, 20, 12);
    INSERT INTO admin.user (name, unique_machine_id, ucg_id) VALUES ('pc', 'machine', 11);
    INSERT INTO admin.fileset_clone_group (id, name) VALUES (400, 'Secret');
    INSERT INTO admin.fileset (id, name, parent_id) VALUES (401, 'theirs', 400), (410, 'own', 99);
    INSERT INTO admin.fileset_revision (id, fileset_id, is_default) VALUES
        (401, 401, true), (410, 410, true);
    INSERT INTO admin.folder (id, parent_id, name) VALUES (601, 99, 'theirs'), (610, 99, 'own');
    INSERT INTO admin.file (id, parent_id, name, fileset_revision_id) VALUES
        (501, 601, 'theirs.txt', 401), (510, 610, 'own.txt', 410);
    INSERT INTO admin.association (id, user_group_id, fileset_or_group_id, is_imaging) VALUES
        (710, 10, 410, 0), (711, 11, 410, 0), (712, 12, 410, 0), (713, 13, 410, 0);)";

struct Question {
    QList<quint64> fields;
    QByteArray data = {};
};

// One request and how to ask it about a given item. Lower levels allow more: with needed at 1, the
// levels 0 and 1 pass while 2 and 3 are denied.
struct Case {
    AdminRequestType code;
    int needed; // the highest level that suffices
    std::function<Question(quint64 id)> ask;
};

// Builds a question whose payload is the message in text form, with the id put in for %1. For 12,
// "id: 7%1 user_id: %1" becomes the association 712 of the item 12. The lambda keeps just the
// pointer, so the text has to outlive it, as a literal does.
template <typename Message>
auto naming(const char* text, QList<quint64> fields = {})
{
    return [=](quint64 id) { return Question{fields, bytesOf<Message>(fillText(text, id))}; };
}

// Puts the id into one of the fields, counted from 1: field(1, {0, 1}) asked for 11 gives {11, 1}.
// The list must already have a place for it.
auto field(int number, QList<quint64> others, const QByteArray& data = {})
{
    return [=](quint64 id) {
        QList<quint64> fields = others;
        fields[number - 1] = id;
        return Question{fields, data};
    };
}

// Ignores the id, for requests that name a fixed fileset, revision, file or folder themselves.
auto asIs(QList<quint64> fields, const QByteArray& data = {})
{
    return [=](quint64) { return Question{fields, data}; };
}

// Asked about the client 11 and its clones 12 and 13 in turn. What else a request names, such as
// the group 20 or the filesets 401 and 410, has no level during these cases, so a denial comes
// from the client's side. The two statistics just read and therefore pass at level 2.
const std::vector<Case> kOnClients{
    {ZTS_ADMIN_REMOTE_WIPE, 1, field(1, {0, 1})},
    {ZTS_UCG_BATCH_CHANGE_STATE, 1, naming<Items>("userData { id: %1 }", {1})},
    {ZTS_UCG_BATCH_CHANGE_MANAGEMENT_MODE, 1, naming<Items>("userData { id: %1 }", {1})},
    {ZTS_CLONE_BATCH_CREATE, 1,
     naming<CloneItemResponse>("items { original_id: %1 parent_id: 20 }")},
    {ZTS_ASSOCIATION_BATCH_CREATE, 1,
     naming<Associations>("associations { user_id: %1 fileset_or_group_id: 401 }")},
    {ZTS_IMAGING_ASSOCIATION_BATCH_CREATE, 1,
     naming<Associations>(
         "associations { user_id: %1 fileset_or_group_id: 401 is_imaging: true }")},
    {ZTS_ASSOCIATION_BATCH_EDIT, 1,
     naming<Associations>("associations { id: 7%1 user_id: %1 fileset_or_group_id: 410 }")},
    {ZTS_ASSOCIATION_BATCH_DELETE, 1, naming<DeleteItemResponse>("items { id: 7%1 type: 21 }")},
    {ZTS_IMAGING_ASSOCIATION_BATCH_DELETE, 1,
     naming<DeleteItemResponse>("items { id: 7%1 type: 21 }")},
    {ZTS_SUBASSOCIATION_UPDATE, 1,
     naming<Association>("id: 7%1 user_id: %1 fileset_or_group_id: 410")},
    {ZTS_SERVER_LOCK_UNLOCK_CLIENT, 1,
     naming<UserStatusDataResponse>("userStatus { ucgid: %1 locked: 1 }")},
    {ZTS_CLEAR_FILESET_STATUS_FOR_CLIENT_ID, 1, field(1, {0})},
    {ZTS_SERVER_GET_SHORT_USER_STATS, 2, field(1, {0})},
    {ZTS_SERVER_GET_USER_STATS, 2, field(1, {0})},
};

// The group 10 is here the place something is put into, or the group that is itself converted or
// chosen for new clients. ZTS_CLONE_BATCH_CREATE stands in both tables for that reason: there the
// original has the level, here the new parent.
const std::vector<Case> kOnGroups{
    {ZTS_NEW_USERS, 1, naming<Items>("userData { id: 0 type: 13 name: 'new' parent_id: %1 }")},
    {ZTS_CLONE_BATCH_CREATE, 1,
     naming<CloneItemResponse>("items { original_id: 20 parent_id: %1 }")},
    {ZTS_ASSOCIATION_BATCH_CREATE, 1,
     naming<Associations>("associations { user_id: %1 fileset_or_group_id: 401 }")},
    {ZTS_CONVERT_SG_TO_STANDARD, 1,
     naming<ConvertSmartGroupToStandardResponse>(
         "items { objectKeys { objectID: %1 objectType: 14 } }")},
    {ZTS_ADMIN_SET_PREFERENCES, 1,
     naming<Preferences>("serverName: 's' auto_add_new_desktop_clients: %1")},
    {ZTS_ADMIN_SET_PREFERENCES, 1,
     naming<Preferences>("serverName: 's' auto_add_new_mobile_clients: %1")},
};

// About the fileset 401, its revision, its file and its folder.
const std::vector<Case> kOnFilesets{
    {ZTS_ASSOCIATION_BATCH_CREATE, 2,
     asIs({}, bytesOf<Associations>("associations { user_id: 20 fileset_or_group_id: 401 }"))},
    {ZTS_ASSOCIATION_BATCH_CREATE, 2,
     asIs({}, bytesOf<Associations>("associations { user_id: 20 fileset_or_group_id: 410 "
                                    "pinned_fileset_revisions: 401 }"))},
    {ZTS_ASSOCIATION_BATCH_EDIT, 2,
     asIs({}, bytesOf<Associations>("associations { id: 710 user_id: 10 fileset_or_group_id: 410 "
                                    "pinned_fileset_revisions: 401 }"))},
    {ZTS_SET_FILESET_DEPENDENCIES, 1,
     asIs({401},
          bytesOf<FilesetDependencies>("filesetAndRevisionId { filesetId: 401 revisionId: 401 }"))},
    {ZTS_SET_FILESET_DEPENDENCIES, 2,
     asIs({410},
          bytesOf<FilesetDependencies>("filesetAndRevisionId { filesetId: 410 revisionId: 410 } "
                                       "dependencies { filesetId: 401 revisionId: 0 }"))},
    {ZTS_DUPLICATE_FILESET, 2, asIs({401, 410})},
    {ZTS_DUPLICATE_FILESET, 1, asIs({410, 401})},
    {ZTS_COMPLETE_BATCH_FILESET, 1, asIs({401, 0, 1})},
    {ZTS_COMPLETE_BATCH_FILESET, 1, asIs({410, 501, 1})},
    {ZTS_DELETE_FILESET_OBJECTS, 1, asIs({401, 401}, keyList({501}))},
    {ZTS_DELETE_FILESET_REVISION, 0, asIs({0, 401})},
    {ZTS_FILESET_BATCH_CREATE_FILES_FOLDERS, 1,
     asIs({401, 0, 0, 401}, batchPayload(TestTree({"new"}).records))},
    {ZTS_MERGE_FOLDER_TO_FOLDER, 1, asIs({601, 610, 401, 410})},
    {ZTS_MERGE_FOLDER_TO_FOLDER, 1, asIs({610, 601, 410, 401})},
    {ZTS_SET_FILESET_PROPERTIES, 1, asIs({401, 401}, propertiesWithScripts({}))},
    {ZTS_SET_FILESET_PROPERTIES, 2,
     asIs({410, 410}, propertiesWithScripts({{ScriptKind::Requirements, {501}}}))},
    {ZTS_GET_PROPERTIES_OF_FILESET, 2, asIs({401, 401})},
    {ZTS_DELETE_FOLDER, 1, asIs({601, 401, 401})},
    {ZTS_CHANGE_FOLDER, 1, asIs({601}, nameComment("new"))},
    {ZTS_SET_FOLDER_ATTRIBUTES, 1, asIs({601, 1, 1, 0777})},
    {ZTS_SET_MULTI_FILE_MODE, 1, asIs({601, 0777, 0, 0, 401, 401})},
    {ZTS_SET_MULTI_FILE_OWNERSHIP, 1, asIs({601, 1, 1, 0, 401, 401})},
    {ZTS_SET_MULTI_FILE_VERIFICATION, 1, asIs({601, 401, 1, 401})},
    {ZTS_NEW_FILE, 1, asIs({601, 0, 0, 0, 0, 0, 401, 401}, nameComment("new"))},
    {ZTS_SEND_FILEFORK_DATA, 1, asIs({501})},
    {ZTS_GET_FILEFORK_DATA, 2, asIs({501, 0})},
    {ZTS_GET_FILEFORK_DATA, 2, asIs({401, 2})},
    {ZTS_GET_FILESET_SPECIAL_FILE_PAYLOAD, 2, asIs({401}, "txt")},
    {ZTS_DELETE_FILE, 1, asIs({501})},
    {ZTS_CHANGE_FILE, 1, asIs({501}, nameComment("new"))},
    {ZTS_CHANGE_FILE, 1, asIs({510, 0, 401, 401})},
    {ZTS_MOVE_FILES, 1, asIs({610, 410}, keyList({501}))},
    {ZTS_MOVE_FILES, 1, asIs({601, 401}, keyList({510}))},
    {ZTS_SET_FILE_ATTRIBUTES, 1, asIs({501, 1})},
    {ZTS_SET_FILE_VERIFICATION, 1, asIs({501, 1})},
};

// These change nothing that has a level, or ask for none on purpose.
const QSet<int> kWithoutLevel{
    ZTS_ADMIN_REQUEST_LOGON,
    ZTS_ADMIN_SCHEDULE_LDAP_EXTRACT,
    ZTS_ADMIN_REVERT_MODEL,
    ZTS_DUPLICATE_USER, // passes over what is blocked, and counts it
    ZTS_SET_KIOSK_CATEGORIES,
    ZTS_READ_SMART_FILTER,
    ZTS_REFRESH_SMART_GROUP,
    ZTS_REFRESH_ALL_SMART_GROUPS,
    ZTS_NEW_FOLDER,                               // an empty one, which no fileset has yet
    ZTS_USERADMIN_SET_FILESETS_GROUPS_PERMISSION, // a lock-out can be undone
    ZTS_USERADMIN_SET_CLIENTS_GROUP_PERMISSION,
    ZTS_RESTART_WEB_SERVICES,
    ZTS_RESTART_GRAFANA_SERVICE,
};

// The tests start from the same small world and talk to the request handlers as one administrator,
// whose user ids can be changed in between. Levels are stored per user id, so changing the ids
// changes what is allowed.
class ItemLevels : public testing::Test {
protected:
    bool hasWorld()
    {
        if (!inOwnFolders() || !initServerPaths(defaultServerBasePath()))
            return false;
        database.run(kWorld);
        admin.session.permissions = {permission_keys::kAssociationsModify,
                                     permission_keys::kAssociationsModifyImaging};
        return true;
    }

    // Whether the request passes; what it does is undone.
    bool passes(AdminRequestType code, const Question& question)
    {
        // Static, so that the lambda below can call it without capturing anything. It is set anew
        // on each call.
        static AdminHandler handler;
        AdminRequestKind kind = adminRequestKind(code);
        handler = kind.handler;
        // The real handler runs to its end, and then the request is failed with kDone to roll its
        // changes back. Otherwise ZTS_DELETE_FILE would take away the file 501, which
        // ZTS_CHANGE_FILE asks for next.
        kind.handler = [](ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& database) {
            handler(request, database);
            throw ZT::RequestFailure(kDone);
        };
        // Anything but the denial counts as passing, even an error. A case that breaks off before
        // its level is looked at still shows up, because with level 3 on the item itself each case
        // has to be denied.
        return admin.ask(kind, question.fields, question.data).result != kPermissionDenied;
    }
    // Tries each case by each route with the four levels, stored first on the thing itself and
    // then on the group that holds it. With 2 on the group 10 a wipe of 11 passes, with 2 on 11
    // itself it doesn't.
    void expectLevels(const std::vector<Case>& cases, const char* table, quint64 thing,
                      quint64 group, const std::vector<quint64>& routes)
    {
        for (const quint64 place : {thing, group}) {
            for (const int level : {0, 1, 2, 3}) {
                // The old row goes first, so that one level is in force at a time.
                database.run(fillText("DELETE FROM admin.%1; INSERT INTO admin.%1 VALUES "
                                      "(1, %2, %3)",
                                      table, place, level));
                // What a group holds is hidden with it, and that's all.
                const int meant = place == thing || level == 3 ? level : 0;
                for (const Case& c : cases) {
                    for (const quint64 id : routes)
                        EXPECT_EQ(passes(c.code, c.ask(id)), meant <= c.needed)
                            << AdminRequestType_Name(c.code) << " by " << id << ", with level "
                            << level << " on " << place;
                }
            }
        }
    }
    int wipe(quint64 id)
    {
        const int result = admin.ask(ZTS_ADMIN_REMOTE_WIPE, {id, 1}).result;
        // Here the request takes effect, unlike in passes(), so the flags are cleared for all rows
        // before the next wipe.
        database.run("UPDATE admin.user_clone_group SET flags = 0");
        return result;
    }
    int addClient(const char* name, quint64 group)
    {
        return admin
            .ask(ZTS_NEW_USERS, {},
                 bytesOf<Items>(
                     fillText("userData { id: 0 type: 13 name: '%1' parent_id: %2 }", name, group)))
            .result;
    }
    // Clients are added with the id 0 and get their real one from the server, so the tests find
    // them by name.
    quint64 idOf(const char* name)
    {
        return database
            .read(fillText("SELECT id FROM admin.user_clone_group WHERE name = '%1'", name))
            .toULongLong();
    }
    QString nameOf(quint64 id)
    {
        return database.read(fillText("SELECT name FROM admin.user_clone_group WHERE id = %1", id));
    }
    // With 1 in the fourth field the level also reaches what the group holds: after Read on the
    // group 9, the client 14 in it can't be wiped. setAlone below sends 0 there, and the group
    // alone gets the level.
    int set(AdminRequestType code, quint64 thing, int level, int keyType)
    {
        return admin.ask(code, {1, thing, quint64(level), 1, quint64(keyType)}).result;
    }

    TestDatabase database;
    AdminRequests admin;
};

TEST_F(ItemLevels, OfClientsHoldForTheirClonesToo)
{
    if (!hasWorld())
        return;
    // The clones have no levels of their own and take those of the client 11, the clone 13 by way
    // of 12.
    expectLevels(kOnClients, "admin_ucg_permissions", 11, 10, {11, 12, 13});
}

TEST_F(ItemLevels, OfGroupsHoldForWhatIsPutIntoThem)
{
    if (!hasWorld())
        return;
    expectLevels(kOnGroups, "admin_ucg_permissions", 10, 9, {10});
}

TEST_F(ItemLevels, OfFilesetsHoldForRevisionsFilesAndFolders)
{
    if (!hasWorld())
        return;
    expectLevels(kOnFilesets, "admin_fileset_permissions", 401, 400, {401});
}

TEST_F(ItemLevels, OpenOneBranchOfATreeThatIsOnlyLookedAt)
{
    if (!hasWorld())
        return;
    // The client 14 lies beside the group 10, directly in 9, and shows that opening the branch
    // leaves the rest as it was.
    database.run("INSERT INTO admin.user_clone_group (id, type, name, parent_id) "
                 "VALUES (14, 13, 'office', 9)");
    constexpr auto kSet = ZTS_USERADMIN_SET_CLIENTS_GROUP_PERMISSION;
    // The outer group comes first. The other way round, Read on 9 would also reach the group 10
    // and take back the Full set there.
    ASSERT_EQ(set(kSet, 9, AdminPermissionLevel::Read, KeyType::Device), kDone);
    ASSERT_EQ(set(kSet, 10, AdminPermissionLevel::Full, KeyType::Device), kDone);
    EXPECT_EQ(addClient("new", 10), kDone);
    EXPECT_EQ(addClient("new too", 9), kPermissionDenied);
    EXPECT_EQ(wipe(11), kDone);
    EXPECT_EQ(wipe(idOf("new")), kDone);
    EXPECT_EQ(wipe(14), kPermissionDenied);
}

TEST_F(ItemLevels, OpenOneBranchOfAHiddenTree)
{
    if (!hasWorld())
        return;
    database.run("INSERT INTO admin.user_clone_group (id, type, name, parent_id) "
                 "VALUES (14, 13, 'office', 9)");
    const auto setAlone = [&](quint64 group, int level) {
        EXPECT_EQ(admin
                      .ask(ZTS_USERADMIN_SET_CLIENTS_GROUP_PERMISSION,
                           {1, group, quint64(level), 0, KeyType::Device})
                      .result,
                  kDone);
    };
    // Expects exactly one: none would mean that 11 is still hidden, two that 14 has come out along
    // with it.
    const auto isListed = [&] {
        return admin.ask(ZTS_SERVER_GET_ALL_CLIENT_STATS)
                   .message<UserStatusDataResponse>()
                   .userstatus_size() == 1;
    };
    setAlone(9, AdminPermissionLevel::Hidden);
    setAlone(10, AdminPermissionLevel::Read);
    EXPECT_EQ(wipe(11), kPermissionDenied) << "looking at a group opens nothing in it";
    EXPECT_FALSE(isListed());
    // Full on the nearer group lifts the Hidden of 9 for what lies in 10, which Read wasn't enough
    // for. The client 14 has no such group in between and stays closed.
    setAlone(10, AdminPermissionLevel::Full);
    EXPECT_EQ(wipe(11), kDone);
    EXPECT_TRUE(isListed());
    EXPECT_EQ(wipe(14), kPermissionDenied);
}

TEST_F(ItemLevels, HideWhatWasInAGroupBeforeAndWhatComesAfterwards)
{
    if (!hasWorld())
        return;
    ASSERT_EQ(set(ZTS_USERADMIN_SET_CLIENTS_GROUP_PERMISSION, 10, AdminPermissionLevel::Hidden,
                  KeyType::Device),
              kDone);
    ASSERT_EQ(set(ZTS_USERADMIN_SET_FILESETS_GROUPS_PERMISSION, 400, AdminPermissionLevel::Hidden,
                  KeyType::FilesetGroup),
              kDone);
    EXPECT_EQ(addClient("shown", 20), kDone);
    // The levels were stored for the user id 1. Under the id 2 the group 10 is open, so a client
    // can be added to it after it was hidden.
    admin.session.userIds = {2};
    EXPECT_EQ(addClient("after", 10), kDone);
    // Both filesets come into the group 400 after it was hidden. 402 has to be hidden along with
    // it, while the level 2 stored for 403 itself makes its file visible again.
    database.run(
        "INSERT INTO admin.fileset (id, parent_id) VALUES (402, 400), (403, 400);"
        "INSERT INTO admin.fileset_revision (id, fileset_id) VALUES (402, 402), (403, 403);"
        "INSERT INTO admin.file (parent_id, name, fileset_revision_id) VALUES "
        "(601, 'after.txt', 402), (601, 'again shown.txt', 403);"
        "INSERT INTO admin.admin_fileset_permissions VALUES (1, 403, 2)");
    // Puts the names of the clients and files that the session gets to see into one sorted text,
    // so the order of the answers doesn't matter. The search for "TXT" has to find names in ".txt"
    // too.
    const auto lists = [&] {
        QStringList names;
        const auto clients =
            admin.ask(ZTS_SERVER_GET_ALL_CLIENT_STATS).message<UserStatusDataResponse>();
        for (const auto& status : clients.userstatus())
            names += nameOf(status.ucgid());
        const auto files = admin.ask(ZTS_LIST_ALL_FILES_WITH_NAME, {1}, nameComment("TXT"))
                               .message<FileSearchDataResponse>();
        for (const auto& file : files.filesearchdata())
            names += QString::fromStdString(file.filename());
        names.sort();
        return names.join(", ").toStdString();
    };
    EXPECT_EQ(lists(), "after, after.txt, again shown.txt, own.txt, pc, shown, theirs.txt");
    admin.session.userIds = {1};
    // The group 10 hides "pc" and "after", and 400 hides the files of 401 and 402. "shown" lies in
    // the group 20 and own.txt in the fileset 410, outside of both.
    EXPECT_EQ(lists(), "again shown.txt, own.txt, shown");
    EXPECT_EQ(wipe(11), kPermissionDenied);
    EXPECT_EQ(wipe(idOf("after")), kPermissionDenied);
    // The id 2 has no stored level at this point, and that doesn't count as full access: the
    // Hidden of the id 1 still holds.
    admin.session.userIds = {1, 2};
    EXPECT_EQ(wipe(11), kPermissionDenied);
    // With 3 for one id and 1 for the other, 1 counts, which is just enough for a wipe.
    database.run("INSERT INTO admin.admin_ucg_permissions VALUES (2, 10, 1)");
    EXPECT_EQ(wipe(11), kDone) << "the lowest of several stored levels counts";
}

TEST_F(ItemLevels, HideWhatARevertPutsBackBeforeItsGroup)
{
    if (!hasWorld())
        return;
    // The rows go back by descending id, so the client 11 arrives before its group 10, and that
    // before 9. Whatever is worked out for a row on its arrival can't rely on its parent yet. The
    // levels come last, when their groups are there again.
    database.run("INSERT INTO admin.admin_ucg_permissions VALUES (1, 10, 3);"
                 "CREATE TABLE items AS TABLE admin.user_clone_group;"
                 "CREATE TABLE levels AS TABLE admin.admin_ucg_permissions;"
                 "DELETE FROM admin.user_clone_group;"
                 "INSERT INTO admin.user_clone_group SELECT * FROM items ORDER BY id DESC;"
                 "INSERT INTO admin.admin_ucg_permissions TABLE levels");
    EXPECT_EQ(wipe(11), kPermissionDenied);
}

// A request that is announced or takes an upload needs a row in one of the three tables or an
// entry in kWithoutLevel. A new one with neither fails here under its name.
TEST_F(ItemLevels, HaveACaseForEachChange)
{
    QSet<int> codes = kWithoutLevel;
    for (const std::vector<Case>& cases : {kOnClients, kOnGroups, kOnFilesets}) {
        for (const Case& c : cases)
            codes += c.code;
    }
    for (int code = AdminRequestType_MIN; code <= AdminRequestType_MAX; ++code) {
        // The numbers of the enum may have gaps, and adminRequestKind() is asked just about those
        // that exist.
        if (!AdminRequestType_IsValid(code))
            continue;
        const AdminRequestKind& kind = adminRequestKind(AdminRequestType(code));
        if (kind.handler && (kind.has(AdminRequestKind::Announced) || kind.isUpload())) {
            EXPECT_TRUE(codes.contains(code)) << AdminRequestType_Name(AdminRequestType(code));
        }
    }
}

} // namespace
