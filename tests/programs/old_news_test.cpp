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
