/*
 * Follows manifests and restrictions from the database through the server's cycles to the devices
 * that ask for them, over TLS and over the bus. School sets up clients, groups and certificates; a
 * test then either publishes a real model or stores manifests that it has written itself, and
 * looks at what each certificate gets. Many tests halt or break an update on purpose, to show that
 * the old model is served whole until the new one has been taken over. Two of them work on the
 * caches in this process instead of a running server.
 */
#include "admindb/settings/name_value_pair.h"
#include "clientserver/cache/imaging.h"
#include "clientserver/cache/manifests.h"
#include "clientserver/cache/server_db_cache.h"
#include "filesets/store/fileset_paths.h"
#include "runtime/db/transaction.h"
#include "support/downloads.h"
#include "support/message_text.h"
#include "support/smart_groups.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

using gpb_client::UserManifest;

constexpr char kKiosk[] = "com.zephtor.policy.kiosk2";
constexpr char kGeofence[] = "com.zephtor.policy.geofence";

// Two clients in a room, with the certificates "a" and "b"; the smart group 7 holds the first.
struct School : DownloadServer {
    // This only fills the database and issues the certificates. Nothing is served until the test
    // calls publish() or start().
    School()
    {
        database().run(
            "INSERT INTO admin.user_clone_group (id, type, name) VALUES (50, 14, 'Room');" +
            desktopClient(1001, "Lab") + desktopClient(1002, "Office") +
            "UPDATE admin.user_clone_group SET parent_id = 50 WHERE type = 13;" +
            smartGroup(7, allOf({rule("client_name", "is", "Lab")})));
        issue("a", "m1001");
        issue("b", "m1002");
        issue("stranger", "m0");
        issue("booster", "booster", kBoosterName);
        addRow("a", 1001);
        addRow("b", 1002);
    }

    // In place of a model update: the manifests as they are given.
    void storeUnannounced(int number, const QByteArray& manifests)
    {
        // One statement writes both rows, so no cycle can read new manifests with the old number.
        // The number follows the byte 08, the protobuf tag of field 1, as a varint of a single
        // byte, so it has to stay below 128.
        database().run(fillText(
            "INSERT INTO admin.name_value_pair (name, value) VALUES ('%1', '\\x%2'), "
            "('model_info', '\\x08%3') ON CONFLICT (name) DO UPDATE SET value = EXCLUDED.value",
            userManifestResponseCacheKey(), manifests.toHex(),
            QByteArray(1, char(number)).toHex()));
    }
    // Doesn't wait for the server, so it also serves for manifests that will be refused. The
    // overload below takes protobuf's text form and returns once the model is served.
    void store(int number, const QByteArray& manifests)
    {
        storeUnannounced(number, manifests);
        bus.publish(nats_subjects::kServerUpdateModelFinished, {});
    }
    void store(int number, const QString& manifests)
    {
        store(number, bytesOf<gpb_client::UserManifestResponse>(manifests));
        EXPECT_TRUE(waitFor([&] { return servedModel() == number; }));
    }

    // In this form the message follows its own length, four bytes in big-endian order that don't
    // count themselves. If the server refuses, the result is an empty message, which callers can
    // tell by the missing user_id.
    UserManifest manifest(const QString& words, const QString& certificate)
    {
        const Download got = get(words + " form=message", certificate);
        if (!got.header)
            return {};
        EXPECT_EQ(got.header->size(), quint64(got.body.size()));
        EXPECT_EQ(qFromBigEndian<qint32>(got.body.constData()), got.body.size() - 4);
        return messageIn<UserManifest>(got.body.mid(4));
    }

    // A connection that stays open, as boosters have them, and a request on it.
    std::unique_ptr<QSslSocket> openSession(const QString& certificate)
    {
        auto socket = connect(certificate);
        EXPECT_TRUE(isAnswered(*socket, "ZBSI"));
        return socket;
    }
    // The session stays open, so the end of an answer can't be told by a disconnection: exactly as
    // much is read as the header announces. The exception is gFIN, whose header gives the size of
    // something that isn't sent. Waiting for a body there would take until the timeout, and bytes
    // left behind would spoil the next answer.
    static Download askInSession(QSslSocket& session, const QString& words)
    {
        session.write(requestOf(words).bytes());
        BoosterReply header(requestOf(words).header);
        if (readBoosterReply(session, header) != header.wireSize())
            return {};
        const qint64 size = words.startsWith("gFIN") ? 0 : qint64(header.size());
        EXPECT_TRUE(waitForAvailable(session, size, 25'000));
        return {header, session.read(size)};
    }

    // What the web application has been told of the phones' groups, each text once.
    QStringList toldOfPhones(const char* request)
    {
        QStringList told;
        for (const QJsonObject& one : system.companion->requests(request))
            told << one["path"].toString().section('/', -1) + ' ' + one["body"].toString();
        // The server may tell the same thing several times, for instance after a restart. The
        // tests care only about which texts there were.
        told.removeDuplicates();
        return told;
    }

    // "bundle fileset note" for each payload; "-" when there is no answer.
    static QString restrictionsIn(const QByteArray& answer)
    {
        if (answer.isEmpty())
            return "-";
        const auto response = messageIn<gpb_client::RestrictionsResponse>(answer.mid(4));
        QStringList lines;
        for (const QVariant& element :
             parsePlist(response.contents().c_str()).values["payloads"].toList()) {
            const QVariantMap payload = element.toMap();
            lines << fillText("%1 %2 %3", payload["bundle_id"].toString().section('.', -1),
                              payload["fsId"].toString(), payload["note"].toString());
        }
        lines.sort();
        return lines.join(", ");
    }
    QString restrictions(int client, const QString& certificate)
    {
        return restrictionsIn(restOf(*send(fillText("ZTgr user_id=%1", client), certificate)));
    }
};

TEST(Manifests, ComeInBothFormsOnEveryRoad)
{
    if (!inOwnFolders(Network::Own))
        return;
    School school;
    TestDatabase& database = school.database();
    const quint32 app = makeFileset(database, "App");
    const quint32 file = uploadFile(database, app, "one");
    database.run("INSERT INTO admin.association_timeslot VALUES (3, 'at night')");
    associate(database, 50, app, "allowed_timeslot_id = 3");
    school.publish();

    const UserManifest duplicate = school.manifest("dlFI:M id=1002", "b");
    ASSERT_EQ(duplicate.filesets_size(), 1);
    EXPECT_EQ(fillText("%1 %2 %3: %4/%5 %6 %7", duplicate.user_id(), duplicate.client_name(),
                       duplicate.model_number(), duplicate.filesets(0).fileset_name(),
                       duplicate.filesets(0).fileset_revision_name(),
                       duplicate.filesets(0).version(), duplicate.filesets(0).allowed_timeslot()),
              "1002 Office 1: App/first 1 at night");
    EXPECT_EQ(school.manifest("dlFi:M id=1001", "a").client_name(), "Lab");

    // The compact form is built here from the message form, with the names of the fileset and its
    // revision put in. So the comparison below covers both the content and the layout.
    const QByteArray compact =
        buildUserManifest(duplicate, {{app, "App"}}, {{app, "first"}}, false);
    for (const char* words : {"dlFI:M id=1002", "dlFi:M id=1002", "dlFI:S id=1002 param3=2"}) {
        const Download got = school.get(words, "b");
        EXPECT_EQ(got.body, compact) << words;
        EXPECT_EQ(got.header.value().size(), quint64(compact.size()));
    }
    // Compared with the header, as raw bytes: the bus has to give the very same answer as a
    // connection.
    for (const char* words : {"dlFI:M id=1002", "dlFI:M id=1002 form=message", "dlFI:I"})
        EXPECT_EQ(school.askOverBus(words, "b"), School::restOf(*school.send(words, "b"))) << words;

    // A new model has to reach the manifest and the file it leads to, not just one of them.
    uploadFork(database, file, "two");
    school.publish();
    EXPECT_EQ(school.manifest("dlFI:M id=1002", "b").filesets(0).version(), 2u);
    EXPECT_EQ(school.get(fillText("dlFI:D id=%1", file)).body, "two");
}

TEST(Manifests, GoToThoseWhoMayHaveThem)
{
    if (!inOwnFolders(Network::Own))
        return;
    School school;
    TestDatabase& database = school.database();
    // Client 1003 is known but has no certificate here. The preference gives devices that aren't
    // known the filesets of the room, hence one fileset for them below.
    database.run("INSERT INTO admin.user_clone_group (id, type, name) VALUES (1003, 13, 'Awaited');"
                 "INSERT INTO admin.preferences (id, auto_add_new_clients) VALUES (1, 50)");
    associate(database, 50, makeFileset(database, "App"));
    school.publish();

    // A client gets its own manifest and, with S, that of a smart group which holds it; a booster
    // gets that of another client. A device without a client of its own is served under an id that
    // nobody has, but not under 1001 or 1003. The id 4294968297 is 2^32 + 1001: cut to 32 bits it
    // would be that of client 1001.
    const struct {
        const char* certificate;
        const char* request;
        const char* answer; // id and number of filesets
    } cases[] = {
        {"a", "dlFI:M id=1001", "1001: 1"},
        {"a", "dlFI:M id=1002", "-"},
        {"a", "dlFI:S id=1002", "-"},
        {"a", "dlFI:S id=1003", "-"},
        {"a", "dlFI:S id=7", "7: 0"},
        {"a", "dlFI:M id=7", "-"},
        {"a", "dlFI:M id=9999", "-"},
        {"booster", "dlFI:M id=1002", "1002: 1"},
        {"stranger", "dlFI:M id=1001", "-"},
        {"stranger", "dlFI:M id=1003", "-"},
        {"stranger", "dlFI:M id=101", "101: 1"},
        {"stranger", "dlFI:M id=4294968297", "4294968297: 1"},
        {"stranger", "dlFI:M id=9999 platform=?", "9999: 0"},
        {"stranger", "dlFI:S id=9999", "-"},
    };
    for (const auto& c : cases) {
        const UserManifest got = school.manifest(c.request, c.certificate);
        // A refusal comes back as an empty message, which is told from a manifest without filesets
        // by whether it has an id.
        EXPECT_EQ(got.has_user_id() ? fillText("%1: %2", got.user_id(), got.filesets_size()) : "-",
                  c.answer)
            << c.certificate << " " << c.request;
        const Download compact = school.get(c.request, c.certificate);
        EXPECT_EQ(compact.header.has_value(), got.has_user_id());
        // The maps of names are left empty here, and only the first 56 bytes are compared.
        EXPECT_EQ(compact.body.left(56),
                  compact.header ? buildUserManifest(got, {}, {}, false).left(56) : QByteArray());
    }
}

TEST(Manifests, StayWhenTheNewOnesCannotBeRead)
{
    if (!inOwnFolders(Network::Own))
        return;
    School school;
    school.start();
    // Before there is any model the answer is just its number, 0, with no machine after it.
    EXPECT_EQ(school.get("dlFI:I").body, QByteArray(4, 0));
    EXPECT_FALSE(school.get("dlFI:M id=1001", "a").header);

    // The duplicates form a chain and aren't listed in its order: 1001 leads to 2 and that to the
    // original 1. Client 1002 refers to 9, which doesn't exist, and is skipped without harm to the
    // others.
    school.store(1, QString(R"(manifests { model_number: 1 user_id: 1 }
        duplicateManifests { user_id: 2 client_name: "" duplicated_user_id: 1 }
        duplicateManifests { user_id: 1002 client_name: "" duplicated_user_id: 9 }
        duplicateManifests { user_id: 1001 client_name: "Lab" duplicated_user_id: 2 })"));
    EXPECT_TRUE(school.process->waitForLog("original manifest 9 for user id 1002. Skipping."));
    EXPECT_EQ(school.manifest("dlFI:M id=1001", "a").client_name(), "Lab");

    const auto cycles = [&] { return school.process->log().count("syncData() finished"); };
    const auto before = cycles();
    // Two bytes that each announce another one after them: no protobuf message can end like that.
    school.store(2, QByteArray("\xff\xff"));
    EXPECT_TRUE(school.process->waitForLog("The stored manifests can't be read"));
    // The message in the log comes in the middle of a cycle. Only after its end is it certain that
    // the old model has stayed.
    EXPECT_TRUE(waitFor([&] { return cycles() > before; }));
    EXPECT_EQ(school.servedModel(), 1);
    EXPECT_EQ(school.manifest("dlFI:M id=1001", "a").model_number(), 1);

    school.store(3, QString("manifests { model_number: 3 user_id: 1001 }"));
    EXPECT_EQ(school.manifest("dlFI:M id=1001", "a").model_number(), 3);
}

TEST(Manifests, OneThatLacksAFieldIsMissedByItsClientAlone)
{
    if (!inOwnFolders(Network::Own))
        return;
    School school;
    school.start();
    // The byte 0A is the tag of the first field with a length, here the repeated manifests. As
    // protobuf allows messages to be joined, this can simply be appended to sound ones. The length
    // is a single byte, so the field has to be shorter than 128.
    const auto without = [](const QByteArray& field) { // any other
        return "\x0a" + QByteArray(1, char(field.size())) + field;
    };
    const auto store = [&](int number, const QByteArray& broken) {
        school.store(number, bytesOf<gpb_client::UserManifestResponse>(
                                 fillText("manifests { model_number: %1 user_id: 1001 }"
                                          "manifests { model_number: %1 user_id: 0 }",
                                          number)) +
                                 broken);
        EXPECT_TRUE(waitFor([&] { return school.servedModel() == number; }));
        EXPECT_EQ(school.manifest("dlFI:M id=1001", "a").model_number(), number);
        // A device that isn't known gets the manifest with user_id 0, so this shows that the one
        // for newcomers has survived too.
        EXPECT_EQ(school.manifest("dlFI:M id=9999", "stranger").model_number(), number);
    };
    // Tag 10 is the field user_id, and EA 07 is 0x6A + 7 * 128 = 1002.
    store(1, without("\x10\xea\x07")); // of client 1002
    EXPECT_FALSE(school.get("dlFI:M id=1002", "b").header);
    EXPECT_TRUE(school.process->log().contains("that of 1002, lacks model_number"));
    EXPECT_EQ(school.restrictions(1002, "b"), "-");
    // This has only a model number. As it can't be told whose manifest is broken, client 1002,
    // which has none, is refused rather than given the one for newcomers.
    store(2, without("\x08\x02")); // of whom?
    EXPECT_FALSE(school.get("dlFI:M id=1002", "b").header);
    // Now nothing is broken, and 1002 is simply absent. It gets a manifest all the same.
    store(3, {});
    EXPECT_EQ(school.manifest("dlFI:M id=1002", "b").model_number(), 3);
}

// A cycle of the server may wait beside an update.
bool isTableWaitedFor(TestDatabase& database)
{
    // PostgreSQL reports a wait for the lock on a table as the event 'relation'. The view covers
    // all databases of the server, so it is narrowed to this one.
    return database
               .read("SELECT count(*) FROM pg_stat_activity WHERE wait_event = 'relation' "
                     "AND datname = current_database()")
               .toInt() > 0;
}

TEST(Manifests, OfNewcomersAreThoseOfOneModel)
{
    if (!inOwnFolders(Network::Own))
        return;
    School school;
    TestDatabase& database = school.database();
    database.run("INSERT INTO admin.preferences (id, auto_add_new_clients) VALUES (1, 50)");
    associate(database, 50, makeFileset(database, "App"));
    school.publish();
    const auto newcomer = [&] {
        const UserManifest got = school.manifest("dlFI:M id=9999", "stranger");
        return fillText("model %1: %2 filesets", got.model_number(), got.filesets_size());
    };
    EXPECT_EQ(newcomer(), "model 1: 1 filesets");

    // The cycle that takes over the new model has read its manifests and settings, and can't go on.
    // No other one needs this table: it would keep the update waiting, and that the test.
    const auto other = ZT::DatabaseMgr::createConnection("other", false);
    {
        const ZT::DatabaseTransaction stuck("stuck", other);
        other->execute("LOCK TABLE admin.smart_group_membership");
        // With this, newcomers get no filesets in model 2. A mixture of the two models would show
        // as "model 1: 0 filesets" or "model 2: 1 filesets".
        database.run("UPDATE admin.preferences SET auto_add_new_clients = NULL");
        EXPECT_EQ(updateModel(), 2);
        // Without this wait the check after it could pass merely because the cycle had not begun.
        ASSERT_TRUE(waitFor([&] { return isTableWaitedFor(database); }));
        EXPECT_EQ(newcomer(), "model 1: 1 filesets");
    }
    EXPECT_TRUE(waitFor([&] { return newcomer() == "model 2: 0 filesets"; }));
}

// Stops an update at three tables by a lock and a kill, and once more at its commit. After each
// stop devices, a booster and the phones' groups must still be at model 1; then a proper update
// has to bring all the changes at once.
TEST(Manifests, StayWholeWhereverAnUpdateStops)
{
    if (!inOwnFolders(Network::Own))
        return;
    School school;
    TestDatabase& database = school.database();
    const quint32 app = makeFileset(database, "App"), policy = makeFileset(database, "Policy");
    const quint32 file = uploadFile(database, app, "one");
    const quint32 rules = uploadFile(database, policy, policyFile({kKiosk}, "1"));
    associate(database, 50, app);
    associate(database, 50, policy);
    // Both phones bear the name that the rule of smart group 7 looks for, so they are in it until
    // change() alters the rule.
    database.run(mobileClient(1003, ItemType::IosClient, "Lab") +
                 mobileClient(1004, ItemType::EmmClient, "Lab"));
    school.publish();
    // An update keeps devices from connecting, but not from asking over the bus, nor a booster from
    // going on with its session.
    auto booster = school.openSession("booster");
    // Expects model 1 with one fileset at version 1. The policy isn't among the filesets; it comes
    // with the restrictions. The containers on disk may already be newer, but the request for
    // version 1 has to succeed.
    const auto getsTheOldModel = [&] {
        const QString words = "dlFI:M id=1001 form=message";
        for (const Download& got : {School::split(words, school.askOverBus(words, "a")),
                                    School::askInSession(*booster, words)}) {
            const auto manifest = messageIn<UserManifest>(got.body.mid(4));
            EXPECT_EQ(fillText("%1 %2 %3", manifest.model_number(), manifest.filesets_size(),
                               manifest.filesets(0).version()),
                      "1 1 1");
        }
        const QString container = fillText("gFIN:F id=%1 version=1", app);
        EXPECT_EQ(School::askInSession(*booster, container).header->status, 0);
        // Policies may be the new ones already.
        EXPECT_TRUE(School::restrictionsIn(school.askOverBus("ZTgr user_id=1001", "a"))
                        .startsWith(fillText("kiosk2 %1 ", policy)));
    };
    // Phones get theirs from the web application, which is told what groups they are in.
    const struct {
        const char* request;
        // The second pair is in protobuf's binary form. Its length is 9 with the name (2 + 5
        // bytes) and the group (2 bytes), and 7 once the group is gone.
        QString before, after;
    } phones[] = {{"POST android/emm/update_smart_groups/*", "1 {\"1004\":[7]}", "2 {\"1004\":[]}"},
                  {"POST api/mdm_command/smart_groups", "smart_groups \n\x09\n\x05m1003\x10\x07",
                   "smart_groups \n\x07\n\x05m1003"}};
    // Touches everything that a model is made of: a file, a policy, a client's associations and
    // the members of a smart group. If any of it got out early, one of the checks would see it.
    const auto change = [&](const QString& note) {
        uploadFork(database, file, "content " + note.toUtf8());
        uploadFork(database, rules, policyFile({kKiosk}, note)); // of the same size
        associate(database, 1001, makeFileset(database, "More " + note));
        database.run(smartGroup(7, allOf({rule("client_name", "is", "None " + note)})));
    };

    const auto other = ZT::DatabaseMgr::createConnection("other", false);
    int changes = 1;
    for (const char* table :
         {"admin.fileset_revision", "admin.smart_filter_copy", "admin.name_value_pair"}) {
        SCOPED_TRACE(table);
        change(toText(++changes));
        QProcess update;
        {
            const ZT::DatabaseTransaction stuck("stuck", other);
            other->execute(fillText("LOCK TABLE %1", table));
            // The update runs as a process of its own, so that it can be killed while it waits for
            // the lock. The kill comes before the lock is released, as otherwise it might still
            // finish.
            update.start(buildPath("bin/ztmodel"), {"update"});
            ASSERT_TRUE(waitFor([&] { return isTableWaitedFor(database); }));
            getsTheOldModel();
            update.kill();
            EXPECT_TRUE(update.waitForFinished());
        }
        getsTheOldModel();
        // So far the server may have answered from its memory. A new process knows only what is
        // stored, so this shows that the old model is whole there too. The booster's session ended
        // with the old process and is opened again.
        school.process.reset();
        school.start();
        booster = school.openSession("booster");
        getsTheOldModel();
    }
    change(toText(++changes));
    // A deferred constraint trigger fires at the commit. So this update does all its work and
    // fails at the last moment, when the manifests are already written.
    database.run("CREATE FUNCTION admin.refuse() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN "
                 "RAISE EXCEPTION 'no space left'; END $$;"
                 "CREATE CONSTRAINT TRIGGER late AFTER UPDATE ON admin.name_value_pair "
                 "DEFERRABLE INITIALLY DEFERRED FOR EACH ROW EXECUTE FUNCTION admin.refuse()");
    EXPECT_THROW(updateModel(), std::runtime_error);
    getsTheOldModel();
    // CASCADE removes the trigger along with its function; otherwise the next update would fail as
    // well.
    database.run("DROP FUNCTION admin.refuse CASCADE");

    for (const auto& [request, before, after] : phones) {
        EXPECT_TRUE(waitFor([&] { return !school.toldOfPhones(request).isEmpty(); }));
        // Exactly one text: neither the halted updates nor the restarts have told the web
        // application of other groups.
        EXPECT_EQ(school.toldOfPhones(request), QStringList{before});
    }

    // The failed updates have used up no number.
    EXPECT_EQ(school.publish(), 2);
    for (const auto& [request, before, after] : phones)
        EXPECT_TRUE(waitFor([&] { return school.toldOfPhones(request).contains(after); }, 60'000));
    // It began with one fileset and gets another from each change. The three in the loop and the
    // one after it take the counter from 1 to 5, so five filesets are expected. The policy must be
    // the last one uploaded.
    EXPECT_EQ(school.manifest("dlFI:M id=1001", "a").filesets_size(), changes);
    EXPECT_EQ(school.restrictions(1001, "a"), fillText("kiosk2 %1 %2", policy, changes));
}

// Drives a cycle step by step in this process. Neither the number nor the manifests may change
// before the cycle is told of the commit, and then both have to change together; that is why they
// are compared as a pair.
TEST(Manifests, ComeWithTheirNumberAlsoWithoutANotice)
{
    if (!inOwnFolders(Network::Own))
        return;
    TestDatabase database;
    ServerDBCache& cache = ServerDBCache::instance();
    cache.addStep(ManifestCache::instance());
    const auto served = [&] {
        return std::pair(cache.getModelNumber(),
                         ManifestCache::instance().manifests()->getUserManifest({}).model_number());
    };
    // In the first round there is nothing yet, and both are 0.
    for (const int number : {1, 2}) {
        updateModel();
        ZT::DatabaseTransaction transaction("cycle", database.connection());
        Cycle cycle = cache.syncData();
        EXPECT_EQ(served(), std::pair(number - 1, number - 1));
        transaction.commit();
        cycle.committed();
        EXPECT_EQ(served(), std::pair(number, number));
    }
}

TEST(Manifests, AreNotKeptBehindAPauseWhoseEndGotLost)
{
    if (!inOwnFolders(Network::Own))
        return;
    School school;
    school.start();
    const auto cycles = [&] { return school.process->log().count("syncData() finished"); };
    ASSERT_TRUE(waitFor([&] { return cycles() >= 2; })); // the next is a whole period away
    const auto before = cycles();
    // The notice of the start holds the server back, and no notice of the end follows. The
    // manifests are therefore stored without one, and the server has to come back to them by
    // itself.
    school.bus.publish(nats_subjects::kServerUpdateModelStarted, {});
    school.storeUnannounced(1, bytesOf<gpb_client::UserManifestResponse>(
                                   "manifests { model_number: 1 user_id: 1001 }"));

    ASSERT_TRUE(waitFor([&] { return cycles() > before; }, 90'000));
    EXPECT_EQ(school.manifest("dlFI:M id=1001", "a").model_number(), 1); // on a new connection
}

TEST(Manifests, ForImagingCarryWhatTheMachineIsKnownBy)
{
    if (!inOwnFolders(Network::Own))
        return;
    School school;
    TestDatabase& database = school.database();
    const quint32 image = makeFileset(database, "Image");
    associate(database, 50, image, "is_imaging = 1");
    database.run(R"(
        UPDATE admin.user SET platform = 'x', serial_or_mac = 'OLD' WHERE ucg_id = 1001;
        UPDATE admin.user SET platform = 'W', serial_or_mac = 'cc', status = 1 WHERE ucg_id = 1002;
        INSERT INTO generic_operatingsystem VALUES (1, 'OSX'), (2, 'WIN');
        UPDATE generic_genericclient SET operating_system_id = id - 1000, serial_number = 'NEW';
        INSERT INTO generic_networkinterface (client_id, mac_address)
            VALUES (1001, 'dd'), (1002, 'bb'), (1002, 'bb'), (1002, 'cc'))");
    // After the four bytes of the model number, the machines follow one another up to the end of
    // the data, without a count.
    const auto imaging = [&] {
        QDataStream stream(school.get("dlFI:I", "stranger").body.mid(4));
        QStringList lines;
        while (!stream.atEnd()) {
            QByteArray manifest;
            QString name, serial;
            QStringList addresses;
            qint8 isLocked = -1;
            stream >> manifest >> name >> serial >> addresses >> isLocked;
            EXPECT_TRUE(manifest.startsWith("ZTIm") && manifest.count("ZIsf") == 2);
            lines << fillText("%1/%2/%3/%4", name, serial, addresses.join(' '), int(isLocked));
        }
        return lines.join(", ");
    };
    school.publish();
    // The inventory already has serial numbers and adapters, but they don't count before the
    // client has its row as a desktop client. So far only the client's own report is used: a
    // serial for the first, an address for the second.
    EXPECT_EQ(imaging(), "Lab/OLD//0, Office//cc/1");
    database.run("INSERT INTO generic_genericdesktopclient (genericclient_ptr_id, "
                 "imaging_mac_address) VALUES (1001, 'ee'), (1002, 'aa')");
    school.publish();
    // NEW from the inventory replaces OLD. The second machine keeps the address it reported, cc,
    // followed by its imaging address aa and the adapter bb; those that occur twice are listed
    // once.
    EXPECT_EQ(imaging(), "Lab/NEW//0, Office//cc aa bb/1");
    // What many machines report would have another one imaged in place of this.
    database.run("UPDATE admin.user SET serial_or_mac = 'Default string';"
                 "UPDATE generic_genericclient SET serial_number = 'Not Available'");
    school.publish();
    // Without a usable serial, the first machine is known by its imaging address. The second has
    // lost the address it reported, but finds cc again among its adapters.
    EXPECT_EQ(imaging(), "Lab//ee/0, Office//aa bb cc/1");
}

TEST(Manifests, ForImagingForgetAnAdapterThatHasMovedOn)
{
    TestDatabase database;
    database.run(R"(
        INSERT INTO generic_operatingsystem VALUES (2, 'WIN');
        INSERT INTO generic_genericclient (id, zephtor_id, operating_system_id) VALUES (1, 1001, 2);
        INSERT INTO generic_genericdesktopclient (genericclient_ptr_id) VALUES (1))");
    ImagingManifests manifests;
    manifests.add(messageIn<UserManifest>(
                      bytesOf<UserManifest>("model_number: 1 user_id: 1001 macAddresses: 'own' "
                                            "serialNumber: 'Default string' "
                                            "imagingFilesets { revision_id: 7 }")),
                  {}, {});
    // Puts one adapter in place of the former one and reads the inventory again into the same
    // object. The second call shows that the addresses from the inventory are replaced and not
    // gathered, while the one from the manifest stays.
    const auto addressesWith = [&](const char* adapter) {
        database.run(fillText("DELETE FROM generic_networkinterface; INSERT INTO "
                              "generic_networkinterface (client_id, mac_address) VALUES (1, '%1')",
                              adapter));
        manifests.getImagingInformationFromInventory(database.connection());
        QDataStream stream(manifests.toBytes(1));
        qint32 modelNumber = 0;
        QByteArray manifest;
        QString name, serial;
        QStringList addresses;
        stream >> modelNumber >> manifest >> name >> serial >> addresses;
        EXPECT_EQ(serial, "") << "thousands have the manifest's";
        return addresses.join(' ');
    };
    EXPECT_EQ(addressesWith("dock-1"), "own dock-1");
    EXPECT_EQ(addressesWith("dock-2"), "own dock-2");
}

// The first half lets a real update choose between policies by how near their group is. The second
// stores a model by hand, with choices that are hard to bring about otherwise.
TEST(Restrictions, TheNearestPolicyOfEachBundleCounts)
{
    if (!inOwnFolders(Network::Own))
        return;
    School school;
    TestDatabase& database = school.database();
    const quint32 far = makeFileset(database, "Far");
    const quint32 near = makeFileset(database, "Near");
    const quint32 pinned = makeRevision(database, near);
    uploadFile(database, far, policyFile({kKiosk, kGeofence, "unknown"}, "far"));
    uploadFile(database, pinned, policyFile({kKiosk}, "near"));
    // The house holds the room, and the room both clients, so Far reaches both of them. Near comes
    // through smart group 7 to the first client only, fixed to its second revision, the one with
    // the policy. It replaces Far for the one bundle it names; the other still comes from Far.
    database.run(fillText("INSERT INTO admin.association_fileset_revision VALUES (%1, %2);"
                          "INSERT INTO admin.user_clone_group (id, type, name) "
                          "VALUES (40, 14, 'House');"
                          "UPDATE admin.user_clone_group SET parent_id = 40 WHERE id = 50",
                          associate(database, 7, near), pinned));
    associate(database, 40, far);
    school.publish();

    const QString ofLab = fillText("geofence %1 far, kiosk2 %2 near", far, near);
    EXPECT_EQ(school.restrictions(1001, "a"), ofLab);
    EXPECT_EQ(School::restrictionsIn(school.askOverBus("ZTgr user_id=1001", "a")), ofLab);
    EXPECT_EQ(school.restrictions(1002, "b"), fillText("geofence %1 far, kiosk2 %1 far", far));
    // Another client's restrictions get no answer, whereas a client that isn't known gets an
    // answer without payloads.
    EXPECT_EQ(school.restrictions(1001, "b"), "-");
    EXPECT_EQ(school.restrictions(9999, "stranger"), "");

    const auto entry = [](const QString& ids, const char* more) {
        return fillText("restrictions { bundle_id: '%1' fileset_version: 1 %2 %3 }", kKiosk, ids,
                        more);
    };
    const QString farIds = fillText("fileset_id: %1", far);
    const QString nearIds = fillText("fileset_id: %1 fileset_revision_id: %2", near, pinned);
    // For a bundle the highest association_id counts, and the first entry among equals: of 5, 6
    // and 6 for client 1, that is Near. Entries with is_unique: false stay out of this and are
    // added. So client 3 gets Far, whose 6 beats the 4, and besides it Near with its 5.
    school.store(
        2, "manifests { model_number: 2 user_id: 1001 }" // its smart group has none
           "manifests { model_number: 2 user_id: 1 " +
               entry(farIds, "association_id: 5") + entry(nearIds, "association_id: 6") +
               entry(farIds, "association_id: 6") + "} manifests { model_number: 2 user_id: 2 " +
               entry(farIds, "") + entry(nearIds, "is_unique: false") +
               "} manifests { model_number: 2 user_id: 3 " +
               entry(nearIds, "association_id: 5 is_unique: false") +
               entry(nearIds, "association_id: 4") + entry(farIds, "association_id: 6") + "}");
    // The client has a manifest of its own, yet the request fails as a whole; an answer that lacks
    // the group's policies would look complete.
    EXPECT_EQ(school.restrictions(1001, "a"), "-");
    EXPECT_EQ(school.restrictions(1, "booster"), fillText("kiosk2 %1 near", near));
    for (const int client : {2, 3})
        EXPECT_EQ(school.restrictions(client, "booster"),
                  fillText("kiosk2 %1 far, kiosk2 %2 near", far, near));
}

TEST(Restrictions, KeepNobodyElseWaiting)
{
    if (!inOwnFolders(Network::Own))
        return;
    School school;
    const quint32 policy = makeFileset(school.database(), "Policy");
    uploadFile(school.database(), policy, policyFile({kKiosk}));
    associate(school.database(), 1001, policy);
    school.publish();

    // Whoever reads this waits until somebody writes to it.
    const QString container = filesetsZtFolderPath(serverPaths().dataFolder, policy);
    ASSERT_TRUE(QFile::remove(container));
    // Opening a named pipe for reading blocks until somebody opens it for writing, so the request
    // hangs in the middle of reading the container.
    ASSERT_EQ(mkfifo(qPrintable(container), 0600), 0);
    const auto slow = school.send("ZTgr user_id=1001", "a");
    int pipe = -1;
    ASSERT_TRUE(waitFor([&] {
        // With O_NONBLOCK this fails as long as nobody has the pipe open for reading. Once it
        // succeeds, the server is known to be reading, and it goes on waiting because nothing is
        // written.
        pipe = open(qPrintable(container), O_WRONLY | O_NONBLOCK);
        return pipe >= 0;
    }));
    // Another client has to be able to connect and get an answer while that request is stuck.
    EXPECT_TRUE(ClientServer::isAnswered(*school.connect("b"), "ZBHB"));
    // The reader now meets the end of the data. An empty container is an error, so the request
    // ends without an answer.
    close(pipe);
    EXPECT_EQ(School::restOf(*slow), QByteArray());
}

TEST(Restrictions, APolicyThatCannotBeReadFailsTheRequestAndIsLeftAlone)
{
    if (!inOwnFolders(Network::Own))
        return;
    School school;
    const quint32 policy = makeFileset(school.database(), "Policy");
    const QByteArray content = policyFile({kKiosk}, "sound");
    const QString file = filesetRevisionZtdPath(
        serverPaths().dataFolder, uploadFile(school.database(), policy, content), 'D');
    const QString container = filesetsZtFolderPath(serverPaths().dataFolder, policy);
    associate(school.database(), 1002, policy);
    school.publish();

    const QByteArray records = readFileContents(container);
    // "wrong" is as long as "sound", so only the crc can tell them apart. The container is cut
    // within its header and within its records; then single bytes are set to zero, one in the
    // version and one in the number of files.
    const struct {
        QString path;
        QByteArray damaged;
        const char* log;
    } cases[] = {
        {file, policyFile({kKiosk}, "wrong"), "has an invalid crc"},
        {file, "no list", "Error parsing policy fileset"},
        {file, "", "Error parsing policy fileset"},
        {file, content + QByteArray(16 << 20, ' '), "Error parsing policy fileset"},
        {container, records.left(59), "has damaged header"},
        {container, records.chopped(100), "error reading from local Fileset Container"},
        {container, QByteArray(records).replace(19, 1, QByteArray(1, 0)), "has wrong version"},
        {container, QByteArray(records).replace(27, 1, QByteArray(1, 0)), "Wrong number of files"},
    };
    for (const auto& c : cases) {
        // Several cases expect the same message, so only one that comes after this point proves
        // anything.
        const auto before = school.process->log().count(c.log);
        writeFork(c.path, c.damaged);
        EXPECT_EQ(school.restrictions(1002, "b"), "-") << c.log;
        EXPECT_GT(school.process->log().count(c.log), before) << c.log;
        // The server must neither delete nor repair what it can't read.
        EXPECT_EQ(readFileContents(c.path), c.damaged);
        writeFork(c.path, c.path == file ? content : records);
        // No update or restart comes between, so a failure must not be remembered once the content
        // is right again.
        EXPECT_EQ(school.restrictions(1002, "b"), fillText("kiosk2 %1 sound", policy));
    }
}

} // namespace
