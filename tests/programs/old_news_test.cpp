// The client server doesn't go on believing what it was told last, when the next notice gets lost
// or whoever would send it has died.
#include "support/client_server.h"
#include "transport/crypto/database_key.h"

#include <QJsonArray>

namespace {

constexpr char kLocks[] = "GET restrictions/operations/user_operations/";

// Nobody is told of it.
void setOwnToken(ClientServer& server, const char* token)
{
    server.database().run(
        fillText("DELETE FROM public.ztauth_apptoken; INSERT INTO public.ztauth_apptoken "
                 "(user_id, token, is_default) VALUES (2, '\\x%1', true)",
                 encryptUsingDBEncryptionKey(token).toHex()));
}

std::string secretForDevice(ClientServer& server)
{
    const auto socket = server.connect("own");
    socket->write(ClientServer::logonRequest(101));
    gpb_client::LoginResponse response;
    (void)readFramedProtobufMessage(*socket, response, 20000);
    EXPECT_EQ(response.last_user_id(), 101u);
    return response.inventory_settings().shared_secret() + ' ' +
           response.mdm_settings().shared_secret();
}

} // namespace

TEST(OldNews, EndsWithTheNextCycles)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    server.database().run("INSERT INTO public.ztauth_user (id, username, is_superuser) "
                          "VALUES (2, 'ztadmin', true)");
    setOwnToken(server, "first");
    server.addClient(101);
    server.issue("own", "M101");
    server.addRow("own", 101);
    server.start();
    EXPECT_EQ(secretForDevice(server), "first first");

    setOwnToken(server, "second");
    // The notices of an update's beginning come twice, and after that of its end.
    for (const char* notice :
         {nats_subjects::kServerUpdateModelFinished, nats_subjects::kServerUpdateModelFinished,
          nats_subjects::kServerUpdateModelStarted, nats_subjects::kServerUpdateModelStarted})
        server.bus.publish(notice, "{}");
    Companion& companion = *server.system.companion;
    companion.change(kLocks,
                     {{"json", QJsonArray{QJsonObject{{"resource", "model_revert"},
                                                      {"owner", QJsonObject{{"user_id", 7}}}}}}});
    // One read at a time: the second from now brings the lock, and has ended when the third begins.
    for (int i = 0; i < 3; ++i) {
        const auto reads = companion.requests(kLocks).size();
        server.bus.publish(nats_subjects::kRestrictionsOperationStarted, "{}");
        ASSERT_TRUE(waitFor([&] { return companion.requests(kLocks).size() > reads; }));
    }
    companion.stop(); // in the middle of it: nobody has the model's lock in the database
    EXPECT_TRUE(server.process->waitForLog("Nobody updates the model", 120'000));
    EXPECT_TRUE(waitFor([&] { return secretForDevice(server) == "second second"; }));

    server.bus.publish(nats_subjects::kServerUpdateModelStarted, "");
    EXPECT_TRUE(server.process->waitForLog("Accepting connections all the same"));
    EXPECT_EQ(secretForDevice(server), "second second");
}

TEST(OldNews, OfAModelIsntReadAgainForEveryEmptyNotice)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    server.start();
    const auto readings = [&] { return server.process->log().count("model update occurred"); };
    const auto bringsAReading = [&](int milliseconds) {
        const auto before = readings();
        return waitFor(
            [&] {
                server.bus.publish(nats_subjects::kServerUpdateModelFinished, "");
                return readings() > before;
            },
            milliseconds);
    };
    EXPECT_TRUE(bringsAReading(20'000));
    EXPECT_FALSE(bringsAReading(5000));
    server.database().run("INSERT INTO admin.name_value_pair (name, value) VALUES "
                          "('model_info', '\\x0863') ON CONFLICT (name) DO UPDATE "
                          "SET value = EXCLUDED.value");
    EXPECT_TRUE(bringsAReading(20'000));
}

TEST(OldNews, OfAWipeIsToldAgainAfterARestartUntilTheClientIsBack)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    // 102 has been here since, the certificate of 103 is revoked, and nobody wanted 104 wiped.
    for (const int client : {101, 102, 103, 104}) {
        server.addClient(client);
        server.issue("device" + QString::number(client), "M" + QString::number(client));
        server.addRow("device" + QString::number(client), client, 0, client == 103);
    }
    server.database().run(
        "INSERT INTO admin.user_clone_group (id, type, name, flags) "
        "SELECT ucg_id, 13, name, CASE ucg_id WHEN 104 THEN 0 ELSE 8 END FROM admin.user;"
        "INSERT INTO admin.user_status (user_id, fileset_revision_id, last_status, status_date) "
        "SELECT ucg_id, 66, 666, 100000 FROM admin.user;"
        "UPDATE admin.user SET last_connected = CASE ucg_id WHEN 102 THEN 200000 ELSE 100001 END");
    const auto reports = [&] {
        QStringList paths;
        for (const QJsonObject& report : server.system.companion->requests("POST clients/*"))
            paths += report["path"].toString();
        return paths;
    };
    server.system.companion->change("POST clients/*", {{"status", 401}});
    server.start();
    ASSERT_TRUE(waitFor([&] { return !reports().isEmpty(); }));
    server.system.companion->change("POST clients/*", {});
    const auto refused = reports().size();
    EXPECT_TRUE(waitFor([&] { return reports().size() > refused; }));
    const QStringList all = reports();
    EXPECT_EQ(QSet<QString>(all.begin(), all.end()),
              QSet<QString>{"/clients/101/remote_wipe_executed"});
}
