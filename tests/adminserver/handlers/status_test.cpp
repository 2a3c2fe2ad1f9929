// What consoles learn of clients, of the kiosk and of the logs.
#include "admindb/clients/user_names.h"
#include "adminserver/imaging_serials.h"
#include "filesets/store/fileset_paths.h"
#include "runtime/names/object_types.h"
#include "runtime/text.h"
#include "support/admin_requests.h"
#include "support/admin_server.h"
#include "support/filesets.h"
#include "support/message_text.h"
#include "support/smart_groups.h"

#include <QCryptographicHash>

#include <gmock/gmock.h>

#include "zephtor/zt_gpb/KioskProtocol.pb.h"

using namespace admin_result;
using namespace gpb_server;

namespace {

// The tests on this fixture put rows into the database and hand their requests over through
// AdminRequests, without starting an AdminServer or logging a console on. A desktop and a mobile
// client are there from the start.
class ClientStatus : public testing::Test {
protected:
    ClientStatus() { database.run(desktopClient(10000001, "desk") + mobileClient(2, 24, "phone")); }

    void report(int client, quint32 revision)
    {
        database.run(fillText("INSERT INTO admin.user_status (user_id, fileset_revision_id, "
                              "last_status) VALUES (%1, %2, 4)",
                              client, revision));
    }
    // The result is checked with EXPECT_EQ because ASSERT_EQ returns without a value and so can't
    // be used in a function that has one.
    UserStatusData statusOf(quint64 client, AdminRequestType code = ZTS_SERVER_GET_USER_STATS)
    {
        const Handled done = admin.ask(code, {client});
        EXPECT_EQ(done.result, kDone);
        return done.message<UserStatusData>();
    }

    static constexpr int kDesk = 10000001;
    TestDatabase database;
    AdminRequests admin;
};

TEST_F(ClientStatus, OfAllHasTheirUsersAndSerials)
{
    // The Windows client is listed by its network addresses and the Mac by its serial number. 'aa'
    // is stored twice for the first, once with the client and once as an interface, but appears
    // once: 'aa - bb'.
    database.run(
        desktopClient(10000002, "mac") +
        "INSERT INTO public.generic_operatingsystem VALUES (1, 'WIN'), (2, 'OSX');"
        "INSERT INTO public.generic_genericclient (id, zephtor_id, serial_number, "
        "operating_system_id) VALUES (1, 10000001, 'S1', 1), (2, 10000002, 'S2', 2);"
        "INSERT INTO public.generic_genericdesktopclient VALUES (1, '', 'aa'), (2, '', 'cc');"
        "INSERT INTO public.generic_networkinterface VALUES (1, 1, 'bb'), (2, 1, 'aa')");
    // The serials are fetched after the rows are in, since the cache would otherwise not know
    // them. The caches are shared by the whole process, and the names are filed under 'm' and the
    // client's id.
    ImagingSerialsCache::instance().fetchImagingSerials();
    AuthUsernamesCache::instance().setNames({{"m2", "ann"}});
    LDAPUsersCache::instance().setNames({{"m10000001", "bob"}});
    const auto all = admin.ask(ZTS_SERVER_GET_ALL_CLIENT_STATS).message<UserStatusDataResponse>();
    QStringList lines;
    for (const UserStatusData& status : all.userstatus())
        lines += fillText("%1 '%2' '%3' '%4'", status.ucgid(), status.authusername(),
                          status.ldapuser(), status.serialormac());
    EXPECT_THAT(lines, testing::UnorderedElementsAre("10000001 '' 'bob' 'aa - bb'",
                                                     "10000002 '' '' 'S2'", "2 'ann' '' ''"));
}

TEST_F(ClientStatus, OfADesktopHasItsFilesetsAndMasterImages)
{
    const quint32 fileset = makeFileset(database, "App", 99, ItemType::PlayStoreFileset);
    report(kDesk, fileset);
    // The second row belongs to the phone and must not turn up for the desktop. That leaves two
    // entries: the master image 199 from the first row and the fileset that was reported.
    database.run("INSERT INTO admin.association (user_group_id, fileset_or_group_id, is_imaging) "
                 "VALUES (10000001, 199, 1), (2, 198, 1)");
    EXPECT_EQ(statusOf(kDesk, ZTS_SERVER_GET_SHORT_USER_STATS).filesetdata_size(), 0);
    const UserStatusData status = statusOf(kDesk);
    EXPECT_EQ(status.uniquemachineid(), "m10000001");
    ASSERT_EQ(status.filesetdata_size(), 2);
    EXPECT_EQ(status.filesetdata(0).ShortDebugString(),
              "fs_revision_id: 199 user_id: 10000001 status: 14 version: 1 name: \"Master image\" "
              "is_selected_by_default: true");
    EXPECT_EQ(status.filesetdata(1).fs_revision_id(), fileset);
    // Details of a fileset are given for mobile devices; a desktop gets its entry without them.
    EXPECT_FALSE(status.filesetdata(1).has_fileset_info());

    // There is no client 3. The refusal comes with empty data, not with an empty status.
    const Handled unknown = admin.ask(ZTS_SERVER_GET_USER_STATS, {3});
    EXPECT_EQ(unknown.result, kIllegalRequest);
    EXPECT_EQ(unknown.data, "");
}

TEST_F(ClientStatus, OfAMobileDeviceTellsWhatEachRevisionDelivers)
{
    if (!inOwnFolders())
        return;
    ASSERT_TRUE(initServerPaths(defaultServerBasePath()));
    // The info is what follows the fileset's id in the expected text, hence the space at its
    // start; an empty one means that nothing but the id is told. Subtype 22 appears twice because
    // it counts as a profile only if an identifier is found.
    const struct {
        int subType;
        QString profile;
        const char* info;
    } cases[] = {
        {22, "org.example.wifi", " fs_type: PROFILE profile_id: \"org.example.wifi\""},
        {22, "", ""},
        {25, "", " fs_type: ITUNES_APP app_pk: 5"},
        {26, "", " fs_type: ENTERPRISE_APP app_pk: 6"},
        {29, "", " fs_type: HOSTED_MEDIA app_pk: 7"},
        {40, "", " fs_type: OS_UPDATE"},
        {47, "", " fs_type: DDM_ASSET"},
        {17, "", ""},
    };
    QStringList expected{"fileset_id: 900"}; // which is gone
    // A revision that no longer exists keeps its place in the answer, with its id and nothing
    // else.
    report(2, 900);
    for (const auto& [subType, profile, info] : cases) {
        const quint32 revision = makeRevision(database, makeFileset(database, "F", 99, subType));
        // The revisions all get the same three numbers, 5, 6 and 7, so it is the subtype alone
        // that decides which of them is reported: 25 gives 5, 26 gives 6 and 29 gives 7.
        database.run(fillText("UPDATE admin.fileset_revision SET properties_xml = '%1', "
                              "ios_enterprise_app_id = 6, ios_hosted_media_id = 7 WHERE id = %2",
                              QString(variantToPlistXml({{{"iosApplicationId", 5}}})), revision));
        // The file's id is fixed at 500, which works as long as a single case has a profile.
        // Another one would need an id of its own, for the row as well as for the path.
        if (!profile.isEmpty()) {
            database.run(
                fillText("INSERT INTO admin.file (id, parent_id, name, fileset_revision_id) "
                         "VALUES (500, 99, 'a.mobileconfig', %1)",
                         revision));
            // The identifier is in the file's content and not in the database, so the file has to
            // be written before the status is asked for.
            writeFork(filesetRevisionZtdPath(serverPaths().dataFolder, 500, 'D'),
                      variantToPlistXml({{{"PayloadIdentifier", profile}}}));
        }
        report(2, revision);
        expected += fillText("fileset_id: %1%2", revision, info);
    }
    QStringList infos;
    const UserStatusData status = statusOf(2);
    for (const FilesetStatusData& fileset : status.filesetdata())
        infos += QString::fromStdString(fileset.fileset_info().ShortDebugString());
    EXPECT_EQ(infos.join('\n').toStdString(), expected.join('\n').toStdString());
}

TEST(KioskCategories, AreStoredOnlyAsATree)
{
    using List = gpb_kiosk::KioskCategoryResponse;
    TestDatabase database;
    AdminRequests admin;
    const auto store = [&](const QByteArray& list) {
        return admin.ask(ZTS_SET_KIOSK_CATEGORIES, {}, list).result;
    };
    EXPECT_EQ(store("\xff"), kIllegalRequest);
    EXPECT_EQ(store(bytesOf<List>("categories { id: 1 parent_id: 1 name: 'Loop' }")),
              kIllegalRequest);
    // Both refused lists have left the categories that were there before, all 8 of them.
    EXPECT_EQ(admin.ask(ZTS_LIST_ALL_KIOSK_CATEGORIES).message<List>().categories_size(), 8);

    // The child comes before its parent, so a list can't be judged entry by entry as it is read.
    // It also has to come back byte for byte, in the same order.
    const QByteArray list = bytesOf<List>("categories { id: 2 parent_id: 1 name: 'Maths' } "
                                          "categories { id: 1 parent_id: 0 name: 'School' }");
    EXPECT_EQ(store(list), kDone);
    const Handled listed = admin.ask(ZTS_LIST_ALL_KIOSK_CATEGORIES);
    EXPECT_EQ(listed.result, kDone);
    EXPECT_EQ(listed.data, list);

    // Empty bytes are a valid message without categories, so this is accepted and replaces the
    // list. Asking for the categories is then refused, not answered with an empty list.
    EXPECT_EQ(store(""), kDone);
    EXPECT_EQ(admin.ask(ZTS_LIST_ALL_KIOSK_CATEGORIES).result, kIllegalRequest);
}

// Sends the same kinds of requests through a running server, where the keys of a session count as
// well.
TEST(StatusesAndKioskCategories, ReachConsoles)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    TestDatabase& database = server.system.database;
    const quint32 app = makeFileset(database, "App", 99, ItemType::PlayStoreFileset);
    database.run(desktopClient(1, "desk") + mobileClient(2, 24, "phone") +
                 fillText("INSERT INTO admin.user_status (user_id, fileset_revision_id, "
                          "last_status) VALUES (1, %1, 4), (2, %1, 4)",
                          app));
    const auto console = server.logOn(server.openSessionWithAllKeys("anna"));
    const auto ask = [&](AdminRequestType code, const QList<quint64>& fields = {}) {
        const ConsoleAnswer answer = console->ask(code, fields).value();
        EXPECT_EQ(answer.result(), kDone) << AdminRequestType_Name(code);
        return answer.data;
    };
    EXPECT_EQ(
        messageIn<UserStatusDataResponse>(ask(ZTS_SERVER_GET_ALL_CLIENT_STATS)).userstatus_size(),
        2);
    for (const quint64 client : {1, 2}) {
        const auto brief =
            messageIn<UserStatusData>(ask(ZTS_SERVER_GET_SHORT_USER_STATS, {client}));
        EXPECT_EQ(brief.ucgid(), client);
        EXPECT_EQ(brief.filesetdata_size(), 0);
        const auto full = messageIn<UserStatusData>(ask(ZTS_SERVER_GET_USER_STATS, {client}));
        ASSERT_EQ(full.filesetdata_size(), 1);
        EXPECT_EQ(full.filesetdata(0).fs_revision_id(), app);
        // The same fileset is reported for both clients, so the difference lies in the client: the
        // phone, 2, gets the details and the desktop, 1, does not.
        EXPECT_EQ(full.filesetdata(0).has_fileset_info(), client == 2);
    }
    EXPECT_EQ(resultOf(console->ask(ZTS_SERVER_GET_USER_STATS, {3})), kIllegalRequest);

    const QByteArray list = bytesOf<gpb_kiosk::KioskCategoryResponse>(
        "categories { id: 1 parent_id: 0 name: 'School' }");
    EXPECT_EQ(resultOf(console->ask(ZTS_SET_KIOSK_CATEGORIES, {}, list)), kDone);
    // bert has no keys. His empty list would have removed the categories, so finding anna's list
    // afterwards shows that nothing was stored.
    EXPECT_EQ(resultOf(server.logOn(server.openSession("bert"))
                           ->ask(ZTS_SET_KIOSK_CATEGORIES, {}, QByteArray())),
              kPermissionDenied);
    EXPECT_EQ(ask(ZTS_LIST_ALL_KIOSK_CATEGORIES), list);
}

TEST(Logs, AreShownToConsoles)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const auto console = server.logOn(server.openSessionWithAllKeys("anna"));
    // Asks for the last `size` bytes of a log, where 0 means all of it. A refusal is returned as
    // its number in text, before the hash is looked at. The hash is that of the part sent, not of
    // the whole file.
    const auto tail = [&](quint64 size, quint64 which = 0) {
        const ConsoleAnswer answer = console->ask(ZTS_ADMIN_GET_LOGFILE, {size, which}).value();
        const auto part = messageIn<PartialFileData>(answer.data);
        const QByteArray data = QByteArray::fromStdString(part.data());
        if (answer.result() != kDone)
            return QByteArray::number(answer.result());
        EXPECT_EQ(part.hash(),
                  QCryptographicHash::hash(data, QCryptographicHash::Md5).toStdString());
        return data;
    };
    EXPECT_TRUE(tail(0, 1).contains("running ADMIN ONLY"));
    // The file is not there yet. An empty one gets the same answer.
    EXPECT_EQ(tail(0), "-1");
    writeFork(logFolderPath() + "/ztxserver.log", "");
    EXPECT_EQ(tail(0), "-1");
    writeFork(logFolderPath() + "/ztxserver.log", "first, last");
    EXPECT_EQ(tail(4), "last");
    EXPECT_EQ(tail(0), "first, last");
    // The largest 64-bit number is far beyond the 11 bytes in the file: a size that is too large
    // gives the whole file.
    EXPECT_EQ(tail(~0ull), "first, last");

    const ConsoleAnswer dates = console->ask(ZTS_ADMIN_GET_AUDIT_LOGFILE_DATES).value();
    const auto files = messageIn<AuditFiles>(dates.data);
    ASSERT_GE(files.audit_files_size(), 1);
    EXPECT_EQ(dates.frame.datafield1(), quint64(files.audit_files_size()));
    std::string trail;
    // The trail is kept by day, so a test that runs past midnight may find two files. Joined in
    // the order listed they have to give the whole trail.
    for (const AuditFileData& day : files.audit_files()) {
        const ConsoleAnswer answer =
            console
                ->ask(ZTS_ADMIN_GET_AUDIT_LOGFILE,
                      {quint64(day.year()), quint64(day.month()), quint64(day.day())})
                .value();
        const auto file = messageIn<AuditFileData>(answer.data);
        EXPECT_EQ(answer.result(), kDone);
        EXPECT_EQ(file.byte_size(), file.log_data().size());
        trail += file.log_data();
    }
    EXPECT_EQ(trail, server.auditTrail().toStdString());
    // February has no 31st. The answer is a refusal, yet it repeats the date that was asked for,
    // with a size of 0.
    const ConsoleAnswer missing = console->ask(ZTS_ADMIN_GET_AUDIT_LOGFILE, {1999, 2, 31}).value();
    EXPECT_EQ(missing.result(), kIllegalRequest);
    EXPECT_EQ(messageIn<AuditFileData>(missing.data).ShortDebugString(),
              "day: 31 month: 2 year: 1999 byte_size: 0 log_data: \"\"");
}

} // namespace
