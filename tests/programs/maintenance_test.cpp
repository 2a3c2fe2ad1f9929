// The one-shot commands of the real ztxserver, each on the damage that it is for.
#include "admindb/content/content_changes.h"
#include "admindb/directories/directory_servers.h"
#include "admindb/locks.h"
#include "admindb/settings/preferences.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/store_files.h"
#include "runtime/db/transaction.h"
#include "runtime/log.h"
#include "runtime/text.h"
#include "support/database_keys.h"
#include "support/filesets.h"
#include "support/message_text.h"
#include "support/smart_groups.h"
#include "support/whole_system.h"
#include "transport/crypto/database_key.h"

#include <gmock/gmock.h>

#include <future>

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// Some tests store these bytes as they are and others encrypt them first. Comparing what
// decryption gives with this constant tells whether the settings survived.
const QByteArray kProxies =
    bytesOf<gpb_server::ProxyAuthentications>("authentications { protocol: HTTPProtocol hostname: "
                                              "'proxy' port: 1 username: 'u' password: 'p' }");

// What it has printed.
std::string ztxserver(const QStringList& arguments, int exitCode = 0)
{
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(buildPath("bin/ztxserver"), arguments);
    EXPECT_TRUE(process.waitForFinished(90000));
    const std::string output = process.readAll().toStdString();
    // QProcess gives a valid exit code only after a normal exit, so this is checked before the
    // code is.
    EXPECT_EQ(process.exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(process.exitCode(), exitCode) << arguments.join(' ').toStdString() << '\n' << output;
    return output;
}

// The database member is constructed before the constructor's body runs, so it is there when the
// paths and the key are set up. Tests start with key 'k' and change it by calling useDatabaseKey
// again.
struct Installation {
    Installation()
    {
        EXPECT_TRUE(initServerPaths(defaultServerBasePath()));
        useDatabaseKey('k');
    }

    // Rows are sorted by their text, because an update may change the order in which PostgreSQL
    // returns them. Two states are equal when the proxy settings and the seven tables are. A
    // change elsewhere, such as in public.ztauth_apptoken, doesn't show here.
    QString state()
    {
        QString text = storedProxyBytes().toHex();
        for (const char* table : {"file", "folder", "fileset_revision", "user", "name_value_pair",
                                  "ldap_server", "admin_fileset_permissions"})
            text += database.read(fillText(
                "SELECT string_agg(t::text, ' ' ORDER BY t::text) FROM admin.%1 t", table));
        return text;
    }
    // Gives the output of the first run; the second one must change nothing.
    std::string runTwice(const QStringList& arguments, int exitCode = 0)
    {
        const std::string output = ztxserver(arguments, exitCode);
        const QString before = state();
        ztxserver(arguments, exitCode);
        EXPECT_EQ(state(), before);
        return output;
    }

    // One secret for each of the three places that hold them, encrypted with the key in use at the
    // time of the call. The password has a letter outside ASCII, so a wrong conversion would show
    // in secrets().
    void storeSecrets()
    {
        gpb_server::Preferences preferences;
        preferences.mutable_mdm()->set_host("mdm.example");
        DB_Preferences::updateToDB(database.connection(), preferences);
        DB_LDAPServer server;
        server.password = QString::fromUtf8("pässword");
        server.updateToDB(database.connection());
        serverSettings()->setValue("proxyConfig", encryptUsingDBEncryptionKey(kProxies));
    }
    // Old tokens are deleted first, so there is exactly one, encrypted with the key in use now.
    // Calling this again after a change of key replaces a token that the new key can't open.
    void storeToken()
    {
        database.run(fillText(
            "INSERT INTO public.ztauth_user VALUES (2, 'ztadmin', true) ON CONFLICT DO NOTHING;"
            "DELETE FROM public.ztauth_apptoken; INSERT INTO public.ztauth_apptoken "
            "(user_id, token, is_default) VALUES (2, '\\x%1', true)",
            QString(encryptUsingDBEncryptionKey("secret").toHex())));
    }
    // Reads with the key in use now and needs at least one LDAP server in the table. If all is
    // readable after storeSecrets(), this gives "mdm.example pässword proxies"; a "-" at the end
    // stands for proxy settings that aren't kProxies.
    QString secrets()
    {
        return fillText(
            "%1 %2 %3", DB_Preferences::getMdmConfiguration(database.connection()).host(),
            DB_LDAPServer::getAll(database.connection()).at(0).password,
            decryptUsingDBEncryptionKey(storedProxyBytes()) == kProxies ? "proxies" : "-");
    }

    TestDatabase database;
};

TEST(Maintenance, CorrectsTheCrcsOfWhatItCanRead)
{
    if (!inOwnFolders())
        return;
    Installation system;
    const QString data = serverPaths().dataFolder;
    // 7 is a wrong CRC for all of the contents below, so a 7 that is still there at the end marks
    // a fork that was left alone. File 2 is the only one with a resource fork and without a data
    // fork.
    system.database.run(
        "INSERT INTO admin.file (id, parent_id, name, data_fork_size, crc_data_fork, "
        "crc_resource_fork) SELECT n, 99, '', 1, 7, 7 FROM generate_series(1, 6) n;"
        "UPDATE admin.file SET data_fork_size = 0, resource_fork_size = 1 WHERE id = 2");
    writeFork(filesetRevisionZtdPath(data, 1, 'D'), "published");
    writeFork(adminWorkPath(data, 1, 'D'), "123456789");
    writeFork(filesetRevisionZtdPath(data, 2, 'D'), "has no size");
    writeFork(filesetRevisionZtdPath(data, 2, 'R'), "123456789");
    writeFork(filesetRevisionZtdPath(data, 3, 'D'), "");
    QDir().mkpath(filesetRevisionZtdPath(data, 4, 'D'));
    // This one opens and then fails to be read; the last is missing.
    QFile::link("/sys/class/net/lo/speed", filesetRevisionZtdPath(data, 5, 'D'));

    EXPECT_THAT(system.runTwice({"-F"}),
                AllOf(HasSubstr("CRC values for 6 files"), HasSubstr("ZT1D (Re-written to DB)"),
                      HasSubstr("ZT4D is a directory"),
                      HasSubstr("ADMINWORK/ZT6D because it could not be opened")));
    // 3421780262 is the CRC-32 of "123456789". File 1 has it from the work folder, whose copy goes
    // before the published one. File 2 has it for its resource fork only, as its data fork has
    // size 0. File 3 is empty, which gives 0. Files 4 to 6 can't be read and keep their 7.
    EXPECT_EQ(
        system.database.read("SELECT string_agg(crc_data_fork || '/' || crc_resource_fork, ' ' "
                             "ORDER BY id) FROM admin.file"),
        "3421780262/7 7/3421780262 0/7 7/7 7/7 7/7");
    EXPECT_THAT(ztxserver({"-F"}), Not(HasSubstr("Re-written")));
}

TEST(Maintenance, LeavesTheCrcOfWhatIsUploadedMeanwhile)
{
    if (!inOwnFolders())
        return;
    Installation system;
    TestDatabase& database = system.database;
    const quint32 app = makeFileset(database, "App"), other = makeFileset(database, "Other");
    database.run(fillText("INSERT INTO admin.file (id, parent_id, name, data_fork_size, "
                          "crc_data_fork, fileset_revision_id) VALUES (1, 99, '', 9, 7, %1), "
                          "(2, 99, '', 9, 7, %2)",
                          app, other));
    for (const quint32 id : {1, 2})
        writeFork(filesetRevisionZtdPath(serverPaths().dataFolder, id, 'D'), "123456789");
    // Takes away what making the filesets has marked as modified, so that the check at the end
    // sees only what the command marks.
    takeModified(database);

    const ZT::DatabaseConnectionPtr console = ZT::DatabaseMgr::createConnection("other", false);
    ZT::DatabaseTransaction upload("upload", console);
    lockFilesetContent(console);
    // The launch policy is needed: a deferred call would start only at output.get(), and the wait
    // below for a blocked session would fail.
    auto output = std::async(std::launch::async, [] { return ztxserver({"-F"}); });
    // One session waiting for a lock is the command, held up by the upload's transaction. Only
    // then is the row changed, so the change falls between the command's reading of the old CRC
    // and its writing of the new one.
    EXPECT_TRUE(waitFor([&] {
        return database.read("SELECT count(*) FROM pg_stat_activity WHERE datname = "
                             "current_database() AND wait_event_type = 'Lock'") == "1";
    }));
    console->execute("UPDATE admin.file SET crc_data_fork = 5 WHERE id = 1");
    upload.commit();
    EXPECT_THAT(output.get(), HasSubstr("Uploaded meanwhile"));
    // File 1 had 7 when the command read it and has 5 now, so the upload's value stays. File 2
    // still had 7 and is corrected, and only its fileset is marked as modified.
    EXPECT_EQ(database.read("SELECT string_agg(crc_data_fork::text, ' ' ORDER BY id) "
                            "FROM admin.file"),
              "5 3421780262");
    EXPECT_THAT(takeModified(database), ElementsAre(other)) << "or no device would hear of it";
}

TEST(Maintenance, GivesEachOfManyFilesItsOwnCrc)
{
    if (!inOwnFolders())
        return;
    Installation system;
    constexpr int kFiles = 150;
    system.database.run(fillText("INSERT INTO admin.file (id, parent_id, name, data_fork_size) "
                                 "SELECT n, 99, '', 1 FROM generate_series(1, %1) n",
                                 kFiles));
    QStringList crcs;
    for (int id = 1; id <= kFiles; ++id) {
        const QString path = filesetRevisionZtdPath(serverPaths().dataFolder, id, 'D');
        // No two files have the same length. Files 1, 17, 33 and so on have over a million bytes
        // and the ones between them at most 150, so small files can be done before a big one that
        // comes earlier. A CRC given to the wrong row would show.
        writeFork(path, QByteArray(id % 16 == 1 ? 1000000 + id : id, 'x'));
        crcs += QString::number(crc32OfFile(path));
    }
    ztxserver({"-F"});
    EXPECT_EQ(system.database.read(
                  "SELECT string_agg(crc_data_fork::text, ' ' ORDER BY id) FROM admin.file"),
              crcs.join(' '));
}

TEST(Maintenance, RepairsFoldersPermissionsAndPlainSecrets)
{
    if (!inOwnFolders())
        return;
    Installation system;
    TestDatabase& database = system.database;
    const quint32 app = makeFileset(database, "App"), other = makeFileset(database, "Other");
    // Three folders are called A. 250 has the lowest number and stays, 300 and 400 go into it. The
    // bin folders 301 and 302 go into 251, while lib has no counterpart in 250 and moves there as
    // 401. The two called Fixed stay two, and the lower-case a is another name.
    database.run(fillText(
        "INSERT INTO admin.folder (id, parent_id, name) VALUES (300, 99, 'A'), (250, 99, 'A'), "
        "(400, 99, 'A'), (301, 300, 'bin'), (302, 300, 'bin'), (251, 250, 'bin'), (401, 400, "
        "'lib'), "
        "(110, 99, 'Fixed'), (120, 99, 'Fixed'), (500, 99, 'a');"
        "INSERT INTO admin.file (parent_id, name, fileset_revision_id) VALUES (301, 'one', %1), "
        "(302, 'two', %1), (401, 'three', %1), (500, 'four', %2);"
        "INSERT INTO admin.admin_fileset_permissions VALUES (77, %1, 2);"
        "INSERT INTO admin.name_value_pair (name, value) VALUES ('mdm_server_configuration', "
        "'\\x%3')",
        app, other, QString(bytesOf<gpb_server::MdmServerConfiguration>("host: 'plain'").toHex())));
    takeModified(database);
    serverSettings()->setValue("proxyConfig", kProxies);

    // The last merge fails, and takes the others back.
    database.run("CREATE TABLE holder (id bigint REFERENCES admin.folder); "
                 "INSERT INTO holder VALUES (300)");
    const QString damaged = system.state();
    // Folder 300 has to be deleted after its merge, and the foreign key of holder forbids it. The
    // state includes the secrets, so these too must be as plain as before.
    ztxserver({"-m"}, 255);
    EXPECT_EQ(system.state(), damaged);
    database.run("DROP TABLE holder");
    {
        const ZT::DatabaseConnectionPtr connection = database.connection();
        ZT::DatabaseTransaction update("model update", connection);
        ASSERT_TRUE(connection->advisoryTransactionLock(kModelLock));
        // The command doesn't wait for the lock but ends with 1, and the three folders called A
        // are all still there.
        EXPECT_THAT(ztxserver({"-m"}, 1), HasSubstr("while the model is being updated"));
        EXPECT_EQ(database.read("SELECT count(*) FROM admin.folder WHERE name = 'A'"), "3");
    }

    EXPECT_THAT(system.runTwice({"-m"}),
                HasSubstr("in parent [99] merging: A : 300 to :   A : 250"));
    EXPECT_EQ(database.read("SELECT array_agg(id ORDER BY id) FROM admin.folder"),
              "{99,110,120,141,250,251,401,500}");
    EXPECT_THAT(filesOf(database, app), ElementsAre("A/bin/one", "A/bin/two", "A/lib/three"));
    // Only the files of App have moved. The file of Other lies in folder a, which wasn't merged,
    // so its devices have nothing new to fetch.
    EXPECT_THAT(takeModified(database), ElementsAre(app));
    EXPECT_EQ(database.read("SELECT count(*) FROM admin.admin_fileset_permissions"), "0");
    EXPECT_EQ(DB_Preferences::getMdmConfiguration(database.connection()).host(), "plain");
    EXPECT_EQ(decryptUsingDBEncryptionKey(storedProxyBytes()), kProxies);

    useDatabaseKey('x');
    const QString repaired = system.state();
    // The proxy settings are encrypted with 'k' by now and 'x' doesn't open them. The command says
    // so and still ends with 0, and it must leave the stored bytes alone, as the right key may
    // come back.
    EXPECT_THAT(ztxserver({"-M"}), HasSubstr("Failed to decrypt proxy settings"));
    EXPECT_EQ(system.state(), repaired);
}

TEST(Maintenance, RenewsTheDatabaseKey)
{
    if (!inOwnFolders())
        return;
    Installation system;
    // Each call puts another key in use and gives the path of its file. The order matters: 'k'
    // comes last, so the secrets below are encrypted with it and 'f' opens none of them.
    const QString foreignKey = useDatabaseKey('f'), oldKey = useDatabaseKey('k');
    system.storeSecrets();
    system.storeToken();
    const QString secrets = system.secrets();
    ASSERT_EQ(secrets, QString::fromUtf8("mdm.example pässword proxies"));

    useDatabaseKey('n');
    const QString before = system.state();
    // A key that doesn't fit, a file that isn't there and an option without its value each end
    // with 1. None of them may touch a secret, or the right key would come too late.
    ztxserver({"-renewdbkey", "-oldkey", foreignKey}, 1);
    ztxserver({"-renewdbkey", "-oldkey", "/no/such/file"}, 1);
    ztxserver({"-renewdbkey", "-oldkey"}, 1);
    EXPECT_EQ(system.state(), before);

    const auto tokenIsLeft = HasSubstr("doesn't open the web application's token");
    // The second run finds secrets that the new key already opens, though it is given the old one
    // again, and must leave them as they are. The token isn't renewed by the command, which only
    // reports it.
    EXPECT_THAT(system.runTwice({"-oldkey", oldKey, "-renewdbkey"}), tokenIsLeft);
    EXPECT_EQ(system.secrets(), secrets);
    system.storeToken(); // as the web application does
    EXPECT_THAT(ztxserver({"-renewdbkey"}), Not(tokenIsLeft));
    EXPECT_EQ(system.secrets(), secrets);

    useDatabaseKey('z'); // and the one before is lost
    system.runTwice({"-renewdbkey"});
    // Without the old key the secrets can't be recovered and are cleared. The two spaces enclose
    // an empty password. It counts as readable again, so a new one can be told from a lost one.
    EXPECT_EQ(system.secrets(), "localhost  -");
    EXPECT_FALSE(DB_LDAPServer::getAll(system.database.connection()).at(0).isPasswordUnreadable);
    EXPECT_EQ(storedProxyBytes(), "");
}

TEST(Maintenance, TakesNoPasswordFromAKeyThatOnlySeemsToFit)
{
    if (!inOwnFolders())
        return;
    Installation system;
    const QString rightKey = useDatabaseKey('k');
    const QString wrongKey = useDatabaseKey('w');
    QByteArray stored;
    // A wrong key mostly makes decryption throw, but now and then it gives some bytes without an
    // error. The loop encrypts 0, 1, 2 and so on with the right key until it has found such a
    // case.
    for (int n = 0; stored.isEmpty(); ++n) {
        const QByteArray candidate =
            encryptUsingDBEncryptionKeyFile(rightKey, QByteArray::number(n));
        try {
            decryptUsingDBEncryptionKeyFile(wrongKey, candidate);
            stored = candidate;
        } catch (const std::runtime_error&) {
        }
    }
    system.database.run(fillText("INSERT INTO admin.ldap_server (password) VALUES ('\\x%1')",
                                 QString(stored.toHex())));
    // The key in use is 'w', which seems to open the password. The command must prefer what the
    // old key gives: a number, as the loop encrypted nothing else.
    ztxserver({"-renewdbkey", "-oldkey", rightKey});
    EXPECT_THAT(DB_LDAPServer::getAll(system.database.connection()).at(0).password.toStdString(),
                testing::MatchesRegex("[0-9]+"));
}

TEST(Maintenance, LooksAtFiltersClientsAndApps)
{
    if (!inOwnFolders())
        return;
    qputenv("MAX_LOG_FILE_SIZE", "1"); // of the servers' own logs
    Installation system;
    const quint32 app = makeFileset(system.database, "Maps", 99, 25);
    makeFileset(system.database, "Desktop");
    const QString longText(70'000, 'x'); // a server's log would cut it
    // Filter 12 gets the group number 112, so that the two numbers differ and a mix-up shows.
    // kPublishFilters runs before filter 13 is added, which leaves only 12 for -sf. Clients 1 and
    // 2 share a machine id, client 3 has its own.
    system.database.run(
        smartGroup(12, allOf({rule("client_name", "is", longText),
                              rule("client_name", "begins", "LAB")})) +
        kPublishFilters + smartGroup(13, "{damaged") + desktopClient(1, "twin") +
        desktopClient(2, "other twin") + desktopClient(3, "sound") +
        fillText(
            "UPDATE admin.user SET unique_machine_id = 'same' WHERE ucg_id < 3;"
            "UPDATE admin.user_clone_group SET id = 112 WHERE id = 12;"
            "UPDATE admin.smart_filter SET ucg_id = 112 WHERE id = 12;"
            "UPDATE admin.fileset_revision SET properties_xml = '%1'",
            QString(variantToPlistXml({{{"description", longText}, {"iosApplicationId", 5}}}))));

    const auto lab =
        AllOf(HasSubstr("Filter ID: 12, description: Logical"), HasSubstr("value=LAB"));
    const auto second = HasSubstr("Filter ID: 13");
    EXPECT_THAT(system.runTwice({"-af"}), AllOf(lab, second));
    // An argument that is no filter number, such as a word or -1, gives the whole list, as no
    // argument does.
    EXPECT_THAT(ztxserver({"-af", "word"}), AllOf(lab, second));
    EXPECT_THAT(ztxserver({"-af", "-1"}), AllOf(lab, second));
    EXPECT_THAT(ztxserver({"-af", "12"}), AllOf(lab, Not(second)));
    EXPECT_THAT(system.runTwice({"-sf"}), AllOf(lab, Not(second)));
    EXPECT_THAT(system.runTwice({"-clientIdentifiers"}),
                AllOf(HasSubstr("other twin"), Not(HasSubstr("sound"))));
    // Both filesets have the same properties with an iosApplicationId, so it is the 25 given to
    // Maps alone that decides what is listed.
    EXPECT_THAT(system.runTwice({"-iosProperties"}),
                AllOf(HasSubstr(fillText("Fileset ID: %1, name: Maps", app).toStdString()),
                      HasSubstr("comment: \n\tProperties: '<?xml"),
                      HasSubstr("<key>iosApplicationId</key>"), Not(HasSubstr("Desktop"))));
    EXPECT_THAT(system.runTwice({"-resetInventory"}), HasSubstr("Inventory flag reset"));
    EXPECT_EQ(system.database.read("SELECT sum(needs_inventory_client) FROM admin.user"), "3");
    // The one-shot commands may run beside the servers. They must neither leave a pid file nor
    // rotate the servers' log, which the size limit of 1 set above would soon bring about.
    EXPECT_FALSE(QFile::exists(serverPaths().adminPidFile));
    EXPECT_FALSE(QFile::exists(rotatedLogFileName(serverPaths().otherLog, 1)));

    // Without this function the database can't be opened. Each command has to say so and end with
    // 1 instead of going on.
    system.database.run("DROP FUNCTION admin.reset_ldap_extract_tmp_number_fountain");
    for (const char* command : {"-F", "-m", "-af 1", "-sf 1", "-restore 1", "-resetInventory",
                                "-clientIdentifiers", "-iosProperties", "-renewdbkey"})
        EXPECT_THAT(ztxserver(QString(command).split(' '), 1), HasSubstr("database open failure"));
}

TEST(Maintenance, HasTheWebApplicationRestoreAModel)
{
    if (!inOwnFolders(Network::Own))
        return;
    WholeSystem system;
    system.database.run(fillText(
        "INSERT INTO public.ztauth_user (id, username, is_superuser) VALUES (2, 'ztadmin', true);"
        "INSERT INTO public.ztauth_apptoken (user_id, token, is_default) VALUES (2, '\\x%1', true)",
        QString(encryptUsingDBEncryptionKey("secret").toHex())));
    // Without a model number nothing is sent, which is why only two requests are counted below.
    ztxserver({"-restore"}, 1);
    EXPECT_THAT(ztxserver({"-restore", "5"}), HasSubstr("Successfully restored committed model 5"));
    system.companion->change("GET schema/*", {{"status", 409}});
    EXPECT_THAT(ztxserver({"-force", "-restore", "5"}, 1),
                HasSubstr("Error while restore model number 5"));

    const QList<QJsonObject> requests = system.companion->requests();
    ASSERT_EQ(requests.size(), 2);
    EXPECT_EQ(requests[0]["path"], "/schema/api/v1/revert_schema?model=5&force=0");
    // The token is stored encrypted and has to arrive in plain text, so the command has opened it
    // with the database key.
    EXPECT_EQ(requests[0]["headers"]["Authorization"], "Bearer secret");
    EXPECT_EQ(requests[1]["path"], "/schema/api/v1/revert_schema?model=5&force=1");
}

} // namespace
