/*
 * Tests how preferences, encrypted name-value pairs, the web application's token and directory
 * servers are stored and read, also with bad values or keys. A test body does its work in a
 * process with folders of its own, because it writes and removes key files there, while the
 * database belongs to the process that started it. Secrets are encrypted with the key file in
 * place at that moment, so the order in which a test switches keys and stores rows decides what
 * can be read.
 */
#include "admindb/settings/preferences.h"

#include "admindb/directories/directory_servers.h"
#include "admindb/settings/app_token.h"
#include "admindb/settings/name_value_pair.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "runtime/host/files.h"
#include "runtime/log.h"
#include "runtime/paths.h"
#include "support/database.h"
#include "support/own_folders.h"
#include "transport/crypto/database_key.h"

#include <QDir>
#include <QFile>

#include <gtest/gtest.h>

#include <optional>

namespace {

// Each test runs in a process that has the folder with the database key to itself. The database is
// the one of the process that started it.
class Preferences : public testing::Test {
protected:
    // Runs in both processes: the starting one creates the database, and the one with its own
    // folders just needs a key to begin with.
    Preferences()
    {
        if (!hasOwnFolders())
            database.emplace();
        else
            writeKey('k');
    }

    // The letter alone tells two keys apart, so writing the same letter again restores a former
    // key.
    static void writeKey(char letter, const QString& path = symmetricKeyFilePath())
    {
        QDir().mkpath(certificatesPath());
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(QByteArray(32, letter) + "\n__sep__\n" + QByteArray(16, 'v'));
    }

    ZT::DatabaseConnectionPtr connection() { return ZT::DatabaseMgr::getConnection(); }
    void run(const QString& sql) { ZT::DatabaseQuery(connection()).execDirect(sql); }
    // Returns the value as it lies in the table, without decrypting it.
    QByteArray stored(const QString& name)
    {
        DB_NameValuePair pair;
        pair.getFromDB(connection(), name);
        return pair.value;
    }
    std::string mdmHost() { return DB_Preferences::getMdmConfiguration(connection()).host(); }
    // With a field that this version doesn't know any more.
    static QByteArray mdmConfiguration(const char* host)
    {
        gpb_server::MdmServerConfiguration mdm;
        mdm.set_host(host);
        mdm.mutable_unknown_fields()->AddVarint(2, 20443);
        return QByteArray::fromStdString(mdm.SerializeAsString());
    }
    void storeMdmHost(const char* host)
    {
        DB_Preferences::setConfiguration(connection(), "mdm_server_configuration",
                                         mdmConfiguration(host));
    }
    void storeToken(const QByteArray& token)
    {
        // Just the token of ztadmin is the right one. The others, of an earlier superuser and of
        // an ordinary user, show up as \"wrong\" if the reader picks by anything else.
        run("INSERT INTO public.ztauth_user (id, username, is_superuser) VALUES (1, 'old', true), "
            "(2, 'ztadmin', true), (3, 'somebody', false)");
        for (int user = 1; user <= 3; ++user) {
            ZT::DatabaseQuery query(connection(),
                                    "INSERT INTO public.ztauth_apptoken "
                                    "(user_id, token, is_default) VALUES (?, ?, true)");
            query.bindValues(user, encryptUsingDBEncryptionKey(user == 2 ? token : "wrong"));
            query.exec();
        }
    }

    std::optional<TestDatabase> database;
};

} // namespace

TEST_F(Preferences, PointToThisMachineBeforeTheFirstConfiguration)
{
    // False in the starting process, which has nothing more to do itself.
    if (!inOwnFolders())
        return;
    const gpb_server::Preferences preferences = DB_Preferences::getPreferences(connection(), false);
    EXPECT_EQ(preferences.inventorysettings().ShortDebugString(),
              "host: \"localhost\" server_ssl_port: 20445");
    EXPECT_TRUE(preferences.enable_ai_chatbot());
    EXPECT_EQ(preferences.booster_upgrade_deadline(), 7);
    EXPECT_FALSE(preferences.has_extract_from_ldap_auth());
}

TEST_F(Preferences, ComeBackAsTheyWereStored)
{
    if (!inOwnFolders())
        return;
    gpb_server::Preferences preferences;
    preferences.set_servername("not stored");
    preferences.set_bandwidthlimit(100);
    preferences.set_auto_add_new_desktop_clients(5000000000);
    preferences.set_extract_from_ldap_auth(true);
    preferences.mutable_mdm()->set_host("mdm.example");
    preferences.mutable_inventorysettings()->set_host("inventory.example");
    preferences.mutable_imagingsettings()->add_items()->set_host("imaging.example");
    preferences.set_auto_conflict_resolution_type(gpb_server::ConflictResolutionType(1));
    preferences.set_default_device_state(gpb_server::kTracked);
    preferences.set_enable_ai_chatbot(false);
    preferences.set_ignore_apn_status_notification(false);
    preferences.set_client_upgrade_batch_size(25);
    DB_Preferences::updateToDB(connection(), preferences);
    // The second time the rows exist already and have to be updated.
    DB_Preferences::updateToDB(connection(), preferences);

    // Absent fields have been stored with their defaults.
    preferences.clear_servername();
    preferences.set_ignore_fcm_status_notification(true);
    // Assigning the default to itself makes the field present, and the text form lists present
    // fields only.
    preferences.set_default_license_assignment(preferences.default_license_assignment());
    preferences.set_booster_upgrade_deadline(7);
    preferences.set_client_upgrade_error_threshold(10);
    EXPECT_EQ(DB_Preferences::getPreferences(connection(), false).ShortDebugString(),
              preferences.ShortDebugString());

    EXPECT_FALSE(stored("mdm_server_configuration").contains("mdm.example"));
    storeToken("secret");
    // With true the token is decrypted and put into the settings of both servers.
    const gpb_server::Preferences withSecret = DB_Preferences::getPreferences(connection(), true);
    EXPECT_EQ(withSecret.mdm().shared_secret(), "secret");
    EXPECT_EQ(withSecret.inventorysettings().shared_secret(), "secret");
}

TEST_F(Preferences, ReadWhatOtherVersionsWrote)
{
    if (!inOwnFolders())
        return;
    // Unusable values must not spoil the rest. The chatbot flag and the batch size fall back to
    // their defaults, true and 10, while the enum values 77 and 99, the NULL and the empty message
    // leave their fields unset. The 12 is read as usual.
    run("SELECT admin.atomic_upsert_preferences(1, 0, NULL, NULL, NULL, 0);"
        "INSERT INTO admin.name_value_pair (name, value) VALUES ('enable_ai_chatbot', 'abc'), "
        "('preferences/client_upgrade_batch_size', ''), ('default_device_state', '77'), "
        "('vppv2_notifications_status', '');"
        "INSERT INTO public.ios_preferences VALUES ('committed_auto_add_new_mobile_clients', "
        "'12'), "
        "('committed_auto_add_new_desktop_clients', NULL), ('auto_conflict_resolution_type', "
        "'99')");
    gpb_server::DjangoServerData single;
    // A single server is stored where a list is expected, and has to be read as a list of one.
    single.set_host("imaging.example");
    DB_Preferences::setConfiguration(connection(), "imaging_server_configuration", single);

    const gpb_server::Preferences preferences = DB_Preferences::getPreferences(connection(), false);
    EXPECT_TRUE(preferences.enable_ai_chatbot());
    EXPECT_EQ(preferences.client_upgrade_batch_size(), 10);
    EXPECT_FALSE(preferences.has_default_device_state());
    EXPECT_FALSE(preferences.has_vppv2_notifications_status()) << "it lacks a required field";
    EXPECT_EQ(preferences.committed_auto_add_new_mobile_clients(), 12u);
    EXPECT_FALSE(preferences.has_committed_auto_add_new_desktop_clients());
    EXPECT_FALSE(preferences.has_auto_conflict_resolution_type());
    ASSERT_EQ(preferences.imagingsettings().items_size(), 1);
    EXPECT_EQ(preferences.imagingsettings().items(0).host(), "imaging.example");
}

TEST_F(Preferences, SaveADirectoryServerWhateverOthersHaveDoneMeanwhile)
{
    if (!inOwnFolders())
        return;
    DB_LDAPServer server;
    server.host = "dc1";
    server.updateToDB(connection());
    // Sets manual_sync in the row while the object still holds the old value. Saving the object
    // must not take the request back.
    dbLdapServersRequestExtraction(connection(), server.id);
    server.updateToDB(connection());
    EXPECT_TRUE(DB_LDAPServer::getOne(connection(), server.id).manual_sync);

    const qint64 formerId = server.id;
    // An empty list of servers to keep deletes them all. The next save therefore has to insert a
    // new row, and the date just set is not taken over, so that the new row gets extracted.
    dbLdapServersDeleteOthers(connection(), {});
    server.last_extract_date = QDateTime::currentDateTimeUtc();
    server.updateToDB(connection());
    EXPECT_NE(server.id, formerId);
    const DB_LDAPServer stored = DB_LDAPServer::getOne(connection(), server.id);
    EXPECT_EQ(stored.host, "dc1");
    EXPECT_EQ(stored.last_extract_date.toSecsSinceEpoch(), 0) << "it is due at once";
}

TEST_F(Preferences, AreStoredAlsoWhenTheWebApplicationsTableIsMissing)
{
    if (!inOwnFolders())
        return;
    run("DROP TABLE public.ios_preferences");
    // Inside a transaction a failed statement on the missing table would take the other
    // preferences down with it, so the commit shows that the failure was avoided or contained.
    ZT::DatabaseTransaction request("save preferences", connection());
    gpb_server::Preferences preferences;
    preferences.mutable_mdm()->set_host("mdm.example");
    DB_Preferences::updateToDB(connection(), preferences);
    EXPECT_EQ(DB_Preferences::getPreferences(connection(), true).mdm().host(), "mdm.example");
    request.commit();
    EXPECT_EQ(mdmHost(), "mdm.example");
}

TEST_F(Preferences, OutliveAKeyThatIsMissingForAWhile)
{
    if (!inOwnFolders())
        return;
    storeMdmHost("mdm.example");
    storeToken("secret");
    QString token = "working";
    const QString log = certificatesPath() + "/log";
    setupLogging(log, kLogInfo, false, "test");
    // First the key is a wrong one, then the file is gone. Both times the reader falls back to
    // localhost.
    for (const bool wrongKey : {true, false}) {
        if (wrongKey)
            writeKey('x');
        else
            QFile::remove(symmetricKeyFilePath());
        gpb_server::Preferences preferences = DB_Preferences::getPreferences(connection(), false);
        EXPECT_EQ(preferences.mdm().host(), "localhost");
        // What is saved here is the fallback, not the user's setting. It must not replace the row
        // that can't be decrypted at the moment, as the check with the old key shows below.
        if (wrongKey)
            DB_Preferences::updateToDB(connection(), preferences);
        // The token is passed by reference and has to keep its former value on failure.
        EXPECT_FALSE(getInvSharedSecret(connection(), token));
        EXPECT_EQ(token, "working");
    }
    // Two failed attempts in a row, but one message.
    EXPECT_EQ(readFileContents(log).count("Cannot decrypt the web application's token"), 1);
    writeKey('k');
    EXPECT_EQ(mdmHost(), "mdm.example");
    EXPECT_TRUE(getInvSharedSecret(connection(), token));
    EXPECT_EQ(token, "secret");
}

TEST_F(Preferences, AreEncryptedAnewWithANewKey)
{
    if (!inOwnFolders())
        return;
    storeMdmHost("mdm.example");
    const QString oldKey = certificatesPath() + "/old.aes";
    writeKey('k', oldKey);
    writeKey('n');
    // Once with a key file that never fitted, and twice with the right one.
    const QString foreignKey = certificatesPath() + "/foreign.aes";
    // Decryption with a wrong key can seem to succeed by chance, so one try would prove little.
    // None of the ten keys may be accepted or harm the rows.
    for (char letter = 'a'; letter < 'k'; ++letter) {
        writeKey(letter, foreignKey);
        EXPECT_FALSE(DB_NameValuePair::upgradeEncryptedRows(connection(), foreignKey));
    }
    EXPECT_TRUE(DB_NameValuePair::upgradeEncryptedRows(connection(), oldKey));
    EXPECT_EQ(mdmHost(), "mdm.example");
    // The rows already have the new key by now, which counts as success and must not change them.
    EXPECT_TRUE(DB_NameValuePair::upgradeEncryptedRows(connection(), oldKey));
    EXPECT_EQ(mdmHost(), "mdm.example");

    // An old key file that can't be read is an error, unlike an empty path, which means that there
    // is no old key and allows rows to be deleted.
    EXPECT_THROW((void)DB_NameValuePair::upgradeEncryptedRows(connection(), "/no/such/file"),
                 std::runtime_error);
    writeKey('z');
    EXPECT_TRUE(DB_NameValuePair::upgradeEncryptedRows(connection(), {}));
    EXPECT_EQ(DB_NameValuePair::rowCount(connection()), 0u) << "given up without the old key";
}

TEST_F(Preferences, AreGivenUpWithoutTheOldKeyOnlyWhereTheNewOneFailsToOpenThem)
{
    if (!inOwnFolders())
        return;
    gpb_server::MdmServerConfiguration ofAnotherVersion;
    // The unknown field is far larger than the known one. That alone must not make the decrypted
    // value look like garbage.
    ofAnotherVersion.set_host("mdm.example");
    *ofAnotherVersion.mutable_unknown_fields()->AddLengthDelimited(77) = std::string(100, 'x');
    DB_Preferences::setConfiguration(connection(), "mdm_server_configuration", ofAnotherVersion);
    EXPECT_TRUE(DB_NameValuePair::upgradeEncryptedRows(connection(), {}));
    EXPECT_EQ(mdmHost(), "mdm.example");

    // Of another key, and seems to be opened by this one.
    const QString lostKey = certificatesPath() + "/lost.aes";
    writeKey('l', lostKey);
    DB_NameValuePair pair("mdm_server_configuration");
    // Encrypts ever different hosts with the lost key until the current key decrypts one to
    // something that isn't empty. Such a value passes the decryption, so its content has to show
    // that the key is wrong.
    for (int n = 0; pair.value.isEmpty(); ++n) {
        const QByteArray candidate = encryptUsingDBEncryptionKeyFile(
            lostKey, mdmConfiguration(QByteArray::number(n).constData()));
        if (!decryptUsingDBEncryptionKey(candidate).isEmpty())
            pair.value = candidate;
    }
    pair.upsert(connection());
    EXPECT_TRUE(DB_NameValuePair::upgradeEncryptedRows(connection(), {}));
    EXPECT_EQ(DB_NameValuePair::rowCount(connection()), 0u);
}

TEST_F(Preferences, AreEncryptedWhereTheyStillLieReadable)
{
    if (!inOwnFolders())
        return;
    run("CREATE SCHEMA committed_7; CREATE SCHEMA committed_8;"
        "CREATE TABLE committed_7.name_value_pair (LIKE admin.name_value_pair);"
        "CREATE TABLE committed_8.name_value_pair (LIKE admin.name_value_pair);");
    const QByteArray mdm = mdmConfiguration("mdm.example");
    // Each schema gets one readable value and one of 16 bytes that is neither readable nor
    // encrypted with a key used here.
    for (const char* schema : {"admin", "committed_7", "committed_8"}) {
        ZT::DatabaseQuery query(connection(),
                                QString("INSERT INTO %1.name_value_pair (id, name, value) "
                                        "VALUES (1, ?, ?), (2, ?, ?)")
                                    .arg(schema));
        query.bindValues(QString("mdm_server_configuration"), mdm,
                         QString("inventory_server_configuration"), QByteArray(16, '\xee'));
        query.exec();
    }
    // The copy in committed_7 has a key file of its own and committed_8 has none, so the same
    // value ends up under one key, under another, and unchanged.
    writeKey('7', symmetricKeyFilePath("_7"));
    DB_NameValuePair::encryptUnencryptedRows(connection());
    // A second run must recognise what is encrypted already and not encrypt it twice.
    DB_NameValuePair::encryptUnencryptedRows(connection());

    EXPECT_EQ(mdmHost(), "mdm.example");
    EXPECT_FALSE(stored("mdm_server_configuration").contains("mdm.example"));
    EXPECT_EQ(stored("inventory_server_configuration"), QByteArray(16, '\xee'))
        << "what is neither readable nor decrypts stays for the key that it belongs to";
    DB_NameValuePair copy;
    copy.getFromDB(connection(), "mdm_server_configuration", "committed_7");
    EXPECT_EQ(decryptUsingDBEncryptionKeyFile(symmetricKeyFilePath("_7"), copy.value), mdm);
    copy.getFromDB(connection(), "mdm_server_configuration", "committed_8");
    EXPECT_TRUE(copy.value.contains("mdm.example")) << "this copy has no key";
}
