/*
 * Checks the readable audit text that is made from change packets. Packets are written as protobuf
 * text, passed with a database connection to makeAuditPacket(), and its result is turned into text
 * by changeRecordText(). Some tests compare the whole record; others use rowsOf(), which puts a
 * new and a previous payload into a packet and keeps just the rows that tell the differences. The
 * names in the text come from rows that the fixture inserts, or from the packet where the database
 * has none. One test also counts the SQL statements, and the last one checks how preferences are
 * merged on enrolment.
 */
#include "adminserver/audit/audit_packet.h"
#include "adminserver/audit/audit_text.h"
#include "adminserver/handlers/toolkit.h"
#include "filesets/formats/plist.h"
#include "proto/messages.h"
#include "support/database.h"

#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>
#include <libpq-fe.h>

#include "zephtor/zt_gpb/KioskProtocol.pb.h"
#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

using namespace gpb_server;

namespace {

template <typename Message>
Message from(const std::string& text)
{
    Message message;
    // A typing error in a test's text is reported together with that text, and the test goes on
    // with what was parsed.
    EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(text, &message)) << text;
    return message;
}

template <typename Message>
QByteArray bytesOf(const std::string& text)
{
    return serializeToByteArray(from<Message>(text));
}

class AuditText : public testing::Test {
protected:
    AuditText()
    {
        // The ids are chosen for the lookups: 1003 has no name and must borrow 'lab-7' from its
        // original 1002, 1004 has line breaks in its name, and 1200 is both a fileset and a
        // revision, so a lookup in the wrong table shows up as a wrong name. Filesets 1200 and
        // 1210 each have a default revision.
        database.run(R"(
            INSERT INTO admin.user_clone_group (id, type, name, original_id) VALUES
                (1001, 14, 'Lab', NULL), (1002, 13, 'lab-7', NULL), (1003, 15, NULL, 1002),
                (1004, 13, E'a\r\nb\n\tc', NULL);
            INSERT INTO admin.fileset_clone_group (id, name) VALUES (1100, 'Tools');
            INSERT INTO admin.fileset (id, name) VALUES (1200, 'Editor'), (1210, 'Fonts');
            INSERT INTO admin.fileset_revision (id, fileset_id, name, is_default) VALUES
                (1200, 1200, 'first', false), (1201, 1200, 'second', true), (1210, 1210, 'x', true);
            INSERT INTO admin.file (id, parent_id, name) VALUES (1300, 99, 'run.sh'))");
    }

    std::string textOf(const ChangePacket& packet)
    {
        // The connection goes to makeAuditPacket() alone, so names have to be looked up there;
        // changeRecordText() works from the finished audit packet.
        return changeRecordText(makeAuditPacket(database.connection(), packet, {})).toStdString();
    }
    // What follows the result.
    std::string rowsOf(AdminRequestType type, const QByteArray& now, const QByteArray& before)
    {
        ChangePacket packet;
        packet.set_change_type(type);
        packet.set_payload(now.toStdString());
        packet.set_previous_payload(before.toStdString());
        const std::string text = textOf(packet);
        // The marker ", result: 0" is 11 characters long, so the text starts right behind it. The
        // packets built here set no result, which reads as 0.
        return text.substr(text.find(", result: 0") + 11);
    }

    TestDatabase database;
};

// clang-format off
TEST_F(AuditText, NamesWhatAPacketHolds)
{
    // Each pair holds a packet without its change_type label and the record without "Request id:
    // ". The result is read as signed, so 4294967295 becomes -1. Ids 0 and 99 are shown as
    // '(root)'. An object that isn't in the database, such as device 7, takes the name in the
    // packet, or none if there is none. In the third association, the pinned revision 1210 belongs
    // to another fileset, and of the two that fit, 1200 is shown and not the default 1201; without
    // pins the default is shown, marked '<default>'.
    const std::pair<const char*, const char*> cases[] = {
        {"ZTS_DELETE_FILESET_OBJECTS request_result: 4294967295 name: 'n' comment: 'c'",
         "ZTS_DELETE_FILESET_OBJECTS, name: 'ZTS_DELETE_FILESET_OBJECTS', result: -1, name: 'n', comment: 'c'"},
        {"ZTS_DELETE_FILE objectID { objectID: 1300 objectType: 8 } filesetID { objectID: 1200 objectType: 7 } "
         "filesetRevision { objectID: 1201 objectType: 11 }",
         "ZTS_DELETE_FILE, name: 'delete a single file object', objectID: file:1300, name: 'run.sh', "
         "fileset:1200, name: 'Editor', fileset_revision:1201, name: 'second', result: 0"},
        {"ZTS_CHANGE_FILESET_OR_GROUP objectID { objectID: 99 objectType: 10 } "
         "fileset_data { itemID: 1200 filesetSubType: 17 name: 'Editor' }",
         "ZTS_CHANGE_FILESET_OR_GROUP, name: 'modify a fileset or fileset group', objectID: fileset_group:99, "
         "name: '(root)', FILESET:1200, name: 'Editor', result: 0"},
        {"ZTS_NEW_FILESET_GROUP name: 'n' filesetID { objectType: 10 } fileset_data { itemID: 1101 name: 'New' }",
         "ZTS_NEW_FILESET_GROUP, name: 'new fileset group', fileset_group:1101, name: 'New', result: 0"},
        {"ZTS_NEW_GROUP name: 'New' objectID { objectID: 7 objectType: 1 }",
         "ZTS_NEW_GROUP, name: 'create a new group', objectID: device:7, name: 'New', result: 0"},
        {"ZTS_DELETE_FILESET name: 'Gone' objectID { objectID: 7 objectType: 7 } filesetID { objectID: 7 objectType: 7 }",
         "ZTS_DELETE_FILESET, name: 'delete fileset', fileset:7, name: 'Gone', result: 0"},
        {"ZTS_NEW_USERS ucg_data { id: 5 name: 'five' } ucg_data { id: 6 }",
         "ZTS_NEW_USERS, name: 'create new users from a list', result: 0\n\tid: '5, name: 'five'\n\tid: '6"},
        {"ZTS_ASSOCIATION_BATCH_CREATE associations { "
         "associations { id: 1 user_id: 1001 fileset_or_group_id: 1100 } "
         "associations { id: 2 user_id: 1003 fileset_or_group_id: 1200 } "
         "associations { id: 3 user_id: 7 fileset_or_group_id: 1200 pinned_fileset_revisions: [1201, 1200, 1210] } }",
         "ZTS_ASSOCIATION_BATCH_CREATE, name: 'create new associations', result: 0"
         "\n\tclient id: '1001, name: 'Lab', fileset group id: 1100, name: 'Tools', ID: '1100', association id: 1"
         "\n\tclient id: '1003, name: 'lab-7', fileset group id: 1200, name: 'Editor', revision: '<default> second', "
         "revision ID: '1201', association id: 2"
         "\n\tclient id: '7, fileset group id: 1200, name: 'Editor', revision: 'first', revision ID: '1200', association id: 3"},
        {"ZTS_UCG_BATCH_MOVE moved_item_response { items { id: 1002 pid: 1001 } items { id: 1001 } items { id: 7 pid: 1001 } }",
         "ZTS_UCG_BATCH_MOVE, name: 'move clients/groups/clones', result: 0"
         "\n\tid: 1002, name: 'lab-7', parent - id: 1001, name: 'Lab'\n\tid: 1001, name: 'Lab', parent - id: 0, name: '(root)'\n\tid: 7"},
        {"ZTS_ASSOCIATION_BATCH_DELETE delete_item_response { items { id: 1 type: 21 name: 'one' } items { id: 2 type: 21 } }",
         "ZTS_ASSOCIATION_BATCH_DELETE, name: 'delete associations', result: 0\n\tid: 1, name: 'one'\n\tid: 2"},
        {"ZTS_SERVER_LOCK_UNLOCK_CLIENT ucg_status_data { ucgid: 1002 locked: 1 } ucg_status_data { ucgid: 7 }",
         "ZTS_SERVER_LOCK_UNLOCK_CLIENT, name: 'lock/unlock client', result: 0\n\tid: 1002, name: 'lab-7', locked: 1\n\tid: 7, locked: 0"},
        {"ZTS_UCG_BATCH_CHANGE_STATE ucg_data { id: 1002 state: 1 }",
         "ZTS_UCG_BATCH_CHANGE_STATE, name: 'change client state', result: 0\n\tid: '1002\n\tid: 1002, name: 'lab-7', state: Archived"},
        {"ZTS_UCG_BATCH_CHANGE_MANAGEMENT_MODE ucg_data { id: 7 management_mode: 1 }",
         "ZTS_UCG_BATCH_CHANGE_MANAGEMENT_MODE, name: 'change management mode', result: 0\n\tid: '7\n\tid: 7, management mode: Inventory only"},
        // No text begins a record or a line.
        {R"(ZTS_NEW_USERS objectID { objectID: 1004 objectType: 1 } comment: 'x\n\ty' ucg_data { id: 5 name: 'x\r\n2025' })",
         R"(ZTS_NEW_USERS, name: 'create new users from a list', objectID: device:1004, name: 'a\r\nb\n\tc', result: 0, comment: 'x\n\ty')"
         "\n\tid: '5, name: 'x\\r\\n2025'"},
    };
    // In the last case, text from the packet and from the database is escaped, so a name with \r\n
    // can't start a new line. The only real line breaks are the "\n\t" that set off the rows.
    for (const auto& [packet, text] : cases)
        EXPECT_EQ(textOf(from<ChangePacket>(std::string("change_type: ") + packet)), std::string("Request id: ") + text);
}

TEST_F(AuditText, ComparesAttributesAndDependencies)
{
    const std::string file = "id: 1300 name: 'run.sh' parent_id: 99 type: 20 unix_owner: 5 ";
    // The owner, 5 on both sides, gets no row. The mode is missing here, so its default must
    // appear as the previous value.
    const QByteArray before = bytesOf<FileFolderInfo>(file + "comment: 'old' unix_group: 3 data_size: 1");
    // The first row names the file as it is now, which is why the comment is empty. After it come
    // the changed fields with both values: mode 0640 is written out as rw-r-----, and the size of
    // 5000000000 must survive without being cut to 32 bits.
    EXPECT_EQ(rowsOf(ZTS_SET_FILE_ATTRIBUTES, bytesOf<FileFolderInfo>(file + "unix_mode: 0640 data_size: 5000000000"), before),
              "\n\tid: 1300, name: 'run.sh', comment: '', parent id: 99, type: 20"
              "\n\tunix group: 0, previous unix group: 3"
              "\n\tunix mode: rw-r-----, previous unix mode: rwxrwxr-x"
              "\n\tdata size: 5000000000, previous data size: 1");
    // Equal payloads give no rows at all, not even the one that names the file.
    EXPECT_EQ(rowsOf(ZTS_SET_FILE_ATTRIBUTES, before, before), "");
    // The previous payload isn't a valid message, so there is nothing to compare with and no row
    // is written.
    EXPECT_EQ(rowsOf(ZTS_SET_FILE_ATTRIBUTES, before, "no message"), "");

    const std::string revision = "filesetAndRevisionId { filesetId: 1 revisionId: 1 } ";
    const std::string fonts = "dependencies { filesetId: 1210 revisionId: 0 } ";
    // Both lists are written out in full when they differ, not just the added entry. Fileset 7
    // isn't in the database and keeps its label with an empty name.
    EXPECT_EQ(rowsOf(ZTS_SET_FILESET_DEPENDENCIES,
                     bytesOf<FilesetDependencies>(revision + fonts + "dependencies { filesetId: 7 revisionId: 0 }"),
                     bytesOf<FilesetDependencies>(revision + fonts)),
              "\n\tdependencies:  id: 1210, name: Fonts, id: 7, name: \n\tprevious dependencies:  id: 1210, name: Fonts");
}

TEST_F(AuditText, ComparesPreferences)
{
    // A field that is missing on one side counts with its default, so an empty "before" still
    // gives previous values such as localhost or 24. LDAP servers are matched by id and not by
    // position: server 1 moves from second to first place and is compared with itself, 2 is added
    // and 3 removed. A new password alone, as for server 4, gives no row, and neither does the
    // shared secret.
    const struct {
        std::string now, before, rows;
    } cases[] = {
        {"bandwidthLimit: 100", "", "\n\tbandwidth limit: 100, previous bandwidth limit: 0"},
        {"default_device_state: kTracked auto_add_new_desktop_clients: 1001 auto_add_new_mobile_clients: 7 "
         "auto_conflict_resolution_type: kConflictResolutionRemoveNew ignore_apn_status_notification: false", "",
         "\n\tdefault device state: 'Tracked', previous default device state: 'Untracked'"
         "\n\tautomatically add new desktop clients to the group: 1001, name: 'Lab', "
         "previous automatically add new desktop clients to the group: 0, name: '(root)'"
         "\n\tresolve conflicts automatically by ignoring of new conflicting clients, previous don't resolve conflicts automatically"
         "\n\tautomatically add new mobile devices to the group: 7, "
         "previous automatically add new mobile devices to the group: 0, name: '(root)'"
         "\n\tignore APN status notifications: 0, previous ignore APN status notifications: 1"},
        {R"(mdm { host: 'a\n\tb' inventory_interval: 2 shared_secret: 's' } inventorysettings { server_ssl_port: 1 })", "",
         "\n\tmdm server address: a\\n\\tb, previous mdm server address: localhost"
         "\n\tdevice inventory poll interval (hours): 2, previous device inventory poll interval (hours): 24"
         "\n\tinventory server port: 1, previous inventory server port: 20445"},
        {"ldapServer { id: 1 displayName: 'one' host: 'b' baseDN: 'dc=b' } ldapServer { id: 2 displayName: 'two' host: 'c' } "
         "ldapServer { id: 4 password: 'new' } ldap_auth_server_id: 2 extract_from_ldap_auth: true",
         "ldapServer { id: 3 displayName: 'three' host: 'd' } ldapServer { id: 1 host: 'a' } ldapServer { id: 4 }",
         "\n\tldap server 'one' changed\n\tldap server address: b, previous ldap server address: a"
         "\n\tldap server base dn: dc=b, previous ldap server base dn: "
         "\n\tadded ldap server\n\tname: two\n\thost/ip: c\n\tremoved ldap server\n\tname: three\n\thost/ip: d"
         "\n\tauthentication server: two, previous authentication server: None"
         "\n\tuse auth server for extraction: 1, previous use auth server for extraction: 0"},
    };
    // Both sides get the same serverName, which therefore adds no row of its own.
    for (const auto& c : cases)
        EXPECT_EQ(rowsOf(ZTS_ADMIN_SET_PREFERENCES, bytesOf<Preferences>("serverName: 's' " + c.now),
                         bytesOf<Preferences>("serverName: 's' " + c.before)), c.rows);
}

TEST_F(AuditText, ComparesFilesetProperties)
{
    using Scripts = gpb_client::FileToExecuteArray;
    // Stands on both sides of one case, where the unchanged preflight scripts must give no row
    // next to the changed activation scripts.
    const QByteArray kept = bytesOf<Scripts>("filesToExecute { id: 8 }");
    // Entries of a list are compared one by one: 'osxKey' stays and gives no row, 'sonoma' is
    // added and goes from 0 to 1. A false value that was missing before is no change. The
    // deleteList case compares the lists and not their joined text, as {"a", "b"} and {"a,b"} both
    // print as a,b. The app configuration tells added and changed keys; the removed key "d" gives
    // no row.
    const struct {
        QVariantMap now, before;
        std::string rows;
    } cases[] = {
        {{{"reboot", true}, {"rebootOption", 2}, {"EVID", 5000000000ll}, {"applyToActive", false}}, {},
         "\n\texternal version identifier: 5000000000, previous external version identifier: 0"
         "\n\trequires reboot: 1, previous requires reboot: 0\n\treboot option:: 2, previous reboot option:: 0"},
        {{{"requirements", QStringList{"osxKey", "sonoma"}}}, {{"requirements", QStringList{"osxKey"}}},
         "\n\tsystem version 14.x: 1, previous system version 14.x: 0"},
        {{{"requirements", QStringList{"linux"}}}, {{"requirements", QStringList{"silicon"}}},
         "\n\tplatform Linux: 1, previous platform Linux: 0\n\tarchitecture silicon: 0, previous architecture silicon: 1"},
        {{{"AutomaticAppUpdates", "AlwaysOn"}, {"AllowDownloadsOverCellular", "StoreSettings"}, {"autopkgDescription", "a\n\tb"}}, {},
         "\n\tautomatic app updates: AlwaysOn, previous automatic app updates: StoreSettings"
         "\n\tautopkg fileset description: a\\n\\tb, previous autopkg fileset description: "},
        {{{"iOSAppConfig", QVariantMap{{"a", 1}, {"b", "x"}, {"c", "same"}}}},
         {{"iOSAppConfig", QVariantMap{{"b", "y"}, {"c", "same"}, {"d", 1}}}},
         "\n\tadded new key: a, value: 1\n\tchanged value for key: b value: x, previous value: y"},
        {{{"iOSAppConfig", QVariantMap{{"adminPassword", "hush"}, {"requirePassword", true}, {"server", "a b"}}},
          {"customMsiInstallOptions", "/quiet LICENSE_KEY=\"hu sh\""},
          {"activationScripts", bytesOf<Scripts>("filesToExecute { id: 7 arguments: ['reset-password.sh', '--password', 'hu sh'] }")}},
         {{"iOSAppConfig", QVariantMap{{"adminPassword", "hush-hush"}}}},
         "\n\ttype: Activation Scripts, id: 7, wait for executable to finish: 1, non-interactive , arguments: reset-password.sh,--password,***"
         "\n\tchanged value for key: adminPassword value: ***, previous value: ***"
         "\n\tadded new key: requirePassword, value: true\n\tadded new key: server, value: a b"
         "\n\tCustom MSI Install Options: /quiet LICENSE_KEY=***, previous Custom MSI Install Options: "
         "\n\tActivation scripts changed."},
        {{{"atomicVerification", 0x11}, {"deleteList", QStringList{"a", "b"}}}, {{"atomicVerification", 8}, {"deleteList", QStringList{"a,b"}}},
         "\n\tverification settings: Download If Missing, previous verification settings: Self Healing"
         "\n\toverwrite settings: No Overwrite, previous overwrite settings: "
         "\n\tpaths to delete: a,b, previous paths to delete: a,b"},
        {{{"preflightScripts", kept},
          {"activationScripts", bytesOf<Scripts>("filesToExecute { id: 1300 wait: false dos_window: true arguments: ['-a', 'b'] } filesToExecute { id: 7 }")}},
         {{"preflightScripts", kept}},
         "\n\ttype: Activation Scripts, id: 1300, name: 'run.sh', wait for executable to finish: 0, interactive , arguments: -a,b"
         "\n\ttype: Activation Scripts, id: 7, wait for executable to finish: 1, non-interactive "
         "\n\tActivation scripts changed."},
        {{{"kioskInfo", bytesOf<gpb_kiosk::KioskInfo>("title: 'New' icon_data: 'png' rating: 4.123456789")}}, {},
         "\n\tKiosk title: New, previous Kiosk title: \n\tKiosk icon changed \n\tKiosk rating: 4.12346, previous Kiosk rating: 0"},
    };
    // Secrets are masked but their change is still told: adminPassword shows *** on both sides.
    // The true in requirePassword stays readable, as does the argument 'reset-password.sh', while
    // the one after '--password' is masked. A quoted value is masked as a whole, including its
    // space. For a kiosk icon the row says that it changed, without its bytes.
    for (const auto& c : cases) {
        const QByteArray now = variantToPlistXml({c.now});
        EXPECT_EQ(rowsOf(ZTS_SET_FILESET_PROPERTIES, now, variantToPlistXml({c.before})), c.rows);
        // The same properties on both sides must give nothing, which also covers the script lists
        // that are otherwise written out one by one.
        EXPECT_EQ(rowsOf(ZTS_SET_FILESET_PROPERTIES, now, now), "");
        // The same payload under another request type gives no rows, since the type decides
        // whether a payload is read as fileset properties.
        EXPECT_EQ(rowsOf(ZTS_SET_MULTI_FILE_MODE, now, {}), "");
    }
}
// clang-format on

TEST_F(AuditText, LosesOnlyTheNamesThatCannotBeRead)
{
    // With the column renamed, the query for file names fails. The record must still be made, and
    // the lookup of the fileset's name must not suffer from it.
    database.run("ALTER TABLE admin.file RENAME name TO other");
    const auto packet =
        from<ChangePacket>("change_type: ZTS_NEW_FILE objectID { objectID: 1300 objectType: 8 } "
                           "filesetID { objectID: 1200 objectType: 7 }");
    EXPECT_EQ(textOf(packet), "Request id: ZTS_NEW_FILE, name: 'new file object', objectID: "
                              "file:1300, fileset:1200, name: 'Editor', result: 0");
}

TEST_F(AuditText, TakesAsManyStatementsForManyAssociationsAsForFew)
{
    // Returns how many statements the server completed while the text for `count` associations was
    // made.
    const auto statementsFor = [&](int count) {
        ChangePacket packet;
        packet.set_change_type(ZTS_ASSOCIATION_BATCH_CREATE);
        for (int i = 0; i < count; ++i) {
            Association& association = *packet.mutable_associations()->add_associations();
            // Ids 1000 to 1009 take in client 1004, whose name has line breaks. The count of '\n'
            // below holds only because they are escaped.
            association.set_user_id(1000 + i);
            association.set_fileset_or_group_id(1200 + i);
        }
        char* trace = nullptr;
        size_t size = 0;
        FILE* const stream = open_memstream(&trace, &size);
        // libpq writes each protocol message to the stream; a completed statement appears there as
        // CommandComplete.
        PQtrace(database.connection()->handle(), stream);
        EXPECT_EQ(std::ranges::count(textOf(packet), '\n'), count);
        // Tracing ends before the stream is closed, or libpq would write to a closed stream.
        PQuntrace(database.connection()->handle());
        // The buffer and its size are valid only after a flush or close, so they are read after
        // this. The buffer belongs to the caller, who frees it.
        fclose(stream);
        const qsizetype statements = QByteArray(trace, qsizetype(size)).count("\tCommandComplete");
        free(trace);
        return statements;
    };
    const qsizetype few = statementsFor(10);
    // Without this check, a trace in which nothing is found would pass the comparison below as 0
    // == 0.
    EXPECT_GT(few, 0);
    // 10000 associations take as many statements as 10, so names must be fetched in sets and not
    // one query per row.
    EXPECT_EQ(statementsFor(10000), few);
}

TEST(HandlerToolkit, TakesOnlyTheSettingsOnEnrolment)
{
    const auto stored =
        from<Preferences>("serverName: 's' bandwidthLimit: 1 auto_add_new_mobile_clients: 5 "
                          "auto_conflict_resolution_type: kConflictResolutionRemoveNew");
    const auto sent =
        from<Preferences>("serverName: 't' bandwidthLimit: 2 auto_add_new_desktop_clients: 0");
    // The server name and bandwidth limit stay as stored, although others were sent. The settings
    // for new clients are taken even where they weren't sent: the stored mobile group 5 disappears
    // and conflict resolution falls back to its default. The desktop group is sent as 0 and stays
    // in the result as an explicit 0.
    EXPECT_EQ(takeAutoAddSettings(stored, sent).ShortDebugString(),
              "serverName: \"s\" bandwidthLimit: 1 auto_add_new_desktop_clients: 0 "
              "default_license_assignment: kAssignLicenseToDeviceIfPossible "
              "auto_conflict_resolution_type: kConflictResolutionNotSet");
}

} // namespace
