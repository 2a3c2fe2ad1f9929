/*
 * Fills the answers about the server's status and preferences from a database, files and settings,
 * and checks what they hold. The fixture puts the files in place, storeSecrets stores passwords,
 * and the tests call fillServerStatus, fillPreferencesAnswer or the handler getPreferences
 * directly, without a running server. All the passwords contain the word secret, so that one
 * search through an answer finds those left in it.
 */
#include "adminserver/answer_blocks.h"

#include "admindb/settings/name_value_pair.h"
#include "admindb/settings/preferences.h"
#include "adminserver/handlers/preferences.h"
#include "runtime/db/query.h"
#include "runtime/paths.h"
#include "runtime/settings.h"
#include "runtime/version.h"
#include "support/database.h"
#include "support/own_folders.h"
#include "transport/crypto/database_key.h"
#include "transport/proxy_settings.h"

#include <QDir>

#include <gtest/gtest.h>

#include <optional>

namespace {

// Each test has the folder with the key and the settings to itself; see own_folders.h.
class AnswerBlocks : public testing::Test {
protected:
    // Runs before the test body can call inOwnFolders, so it meets both cases. A database is
    // created only without own folders; with them the connection comes from DatabaseMgr alone and
    // database stays empty. The files are written only into own folders.
    AnswerBlocks()
    {
        if (!hasOwnFolders())
            database.emplace();
        connection = ZT::DatabaseMgr::getConnection();
        if (!hasOwnFolders())
            return;
        QCoreApplication::setApplicationName("ztxserver"); // whose settings are the system's
        write(symmetricKeyFilePath(), QByteArray(32, 'k') + "\n__sep__\n" + QByteArray(16, 'v'));
        write(caForClientsCertificatePath(), "the CA");
    }

    // The folder is made first because opening a file doesn't create it. The content is flushed
    // when file goes out of scope.
    static void write(const QString& path, const QByteArray& content)
    {
        QDir().mkpath(QFileInfo(path).path());
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }

    // Needs the key file from the constructor for the encryption. A failing ASSERT in here ends
    // this helper but not the test that called it.
    void storeSecrets()
    {
        ZT::DatabaseQuery server(connection, "INSERT INTO admin.ldap_server (host, username, "
                                             "password, server_type, keep_removed) "
                                             "VALUES ('directory', 'cn=reader', ?, 99, 3)");
        server.addBindValue(encryptUsingDBEncryptionKey("secret-bind"));
        server.exec();

        gpb_server::ProxyAuthentications proxies;
        gpb_server::ProxyAuthentication& proxy = *proxies.add_authentications();
        proxy.set_protocol(gpb_server::ProxyAuthentication::HTTPProtocol);
        proxy.set_hostname("proxy");
        proxy.set_port(8080);
        proxy.set_username("surfer");
        proxy.set_password("secret-proxy");
        ASSERT_TRUE(storeProxyConfig(proxies));

        gpb_server::Preferences preferences;
        // One value has a name before the colon and the other no colon at all, so hiding has to
        // cope with both.
        for (const char* administrator : {"anna:secret-anna", "secret-without-name"}) {
            gpb_server::DjangoServerData& imaging =
                *preferences.mutable_imagingsettings()->add_items();
            imaging.set_host("imaging");
            imaging.set_shared_secret("secret-imaging");
            imaging.set_user_data(administrator);
        }
        DB_Preferences::updateToDB(connection, preferences);
    }

    std::optional<TestDatabase> database;
    ZT::DatabaseConnectionPtr connection;
};

TEST_F(AnswerBlocks, TellWhichServerThisIs)
{
    if (!inOwnFolders())
        return;
    gpb_server::ServerStatus status;
    fillServerStatus(status);
    // These values hold while no model is stored and RUNTIME_ENVIRONMENT isn't set, so they are
    // checked before the changes below.
    EXPECT_EQ(status.model_number(), 0);
    EXPECT_EQ(status.runtime_environment(), "production");
    const VersionInfo& version = currentVersionInfo();
    // One byte each for major, minor and patch, with the lowest left at 0: 2.5.7 gives 0x02050700.
    // The protocol version leaves out the patch and ends in 3, here 0x02050003.
    EXPECT_EQ(status.server_version_bcd(),
              quint32(version.major << 24 | version.minor << 16 | version.patch << 8));
    EXPECT_EQ(status.admin_server_protocol_version(),
              quint32(version.major << 24 | version.minor << 16 | 3));

    gpb_server::ModelInfo model;
    model.set_model_number(42);
    DB_Preferences::setConfiguration(connection, "model_info", model);
    qputenv("RUNTIME_ENVIRONMENT", "staging");
    fillServerStatus(status);
    EXPECT_EQ(status.model_number(), 42);
    EXPECT_EQ(status.runtime_environment(), "staging");
}

TEST_F(AnswerBlocks, HoldAllPreferences)
{
    if (!inOwnFolders())
        return;
    storeSecrets();
    const auto settings = createSettings(QSettings::SystemScope, "zephtor", "ztxserver");
    settings->setValue("NATS/servers", QStringList{"tls://a:1", "tls://b:2"});
    settings->setValue("NATS/tls_hostname", "bus.example");
    // Writes the values out, for settings objects opened elsewhere to find.
    settings->sync();

    gpb_server::Preferences preferences;
    fillPreferencesAnswer(connection, preferences);
    EXPECT_TRUE(preferences.IsInitialized());
    EXPECT_EQ(preferences.servername(), "Zephtor Linux Server");
    EXPECT_EQ(preferences.serverport(), 20016u);
    ASSERT_EQ(preferences.ldapserver_size(), 1);
    const gpb_server::LDAPServer& directory = preferences.ldapserver(0);
    EXPECT_GT(directory.id(), 0);
    EXPECT_EQ(directory.password(), "secret-bind");
    EXPECT_EQ(directory.keepremoved(), 3);
    EXPECT_FALSE(directory.has_servertype()); // one that isn't known
    EXPECT_EQ(preferences.proxy_server_credentials().authentications(0).password(), "secret-proxy");
    // ca is the content of the file from the constructor, not its path.
    EXPECT_EQ(preferences.nats_configuration().ShortDebugString(),
              "servers: \"tls://a:1\" servers: \"tls://b:2\" ca: \"the CA\" "
              "expected_hostname: \"bus.example\"");
}

TEST_F(AnswerBlocks, HidePasswordsFromThoseWhoCannotChangeThem)
{
    if (!inOwnFolders())
        return;
    storeSecrets();
    const auto preferencesFor = [this](const QSet<QString>& permissions) {
        ZT::AdminRequestData request;
        request.session.permissions = permissions;
        getPreferences(request, connection);
        return request.replyData();
    };
    // With the right to change preferences the passwords are there, which gives the search below
    // its meaning. Protobuf keeps strings as plain bytes, so contains finds them in the serialised
    // answer.
    for (const char* secret : {"secret-bind", "secret-proxy", "secret-anna", "secret-imaging"})
        EXPECT_TRUE(preferencesFor({"ztauth.general.change_preferences"}).contains(secret))
            << secret;

    const QByteArray answer = preferencesFor({"ztauth.clients.manage_automatic_enrollment"});
    EXPECT_FALSE(answer.contains("secret"));
    gpb_server::Preferences preferences;
    ASSERT_TRUE(preferences.ParseFromString(answer.toStdString()));
    EXPECT_EQ(preferences.ldapserver(0).username(), "cn=reader");
    EXPECT_EQ(preferences.proxy_server_credentials().authentications(0).username(), "surfer");
    // Just the part after the colon is taken away.
    EXPECT_EQ(preferences.imagingsettings().items(0).user_data(), "anna:");
}

} // namespace
