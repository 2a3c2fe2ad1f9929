// Consoles and a running admin server process, each test with a system of its own.
#include "admindb/locks.h"
#include "adminserver/sessions.h"
#include "messaging/messaging_controller.h"
#include "proto/messages.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "runtime/host/files.h"
#include "support/admin_server.h"
#include "transport/crypto/database_key.h"
#include "transport/frame.h"

#include <QBuffer>
#include <QJsonArray>
#include <QJsonDocument>
#include <QRegularExpression>

#include <unistd.h>

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

using namespace admin_result;
using namespace gpb_server;

// Sessions with different rights ask one question after another, and both the result and the fate
// of the connection are compared. The audit trail is read last, because it has to hold what the
// cases before it caused.
TEST(AdminConsole, LogsOnAndIsTurnedAwayWhereItHasNoRight)
{
    // Where this returns false the test ends here, and nothing below is checked in this process.
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const QString admin =
        server.openSession("anna", "ztauth.server.revert_model,ztauth.clients.modify");
    const QString reader = server.openSession("bert");
    const QString imaging = server.openSession("ida", "ztauth.clients.modify", {"--imaging"});
    // No session is opened for this key, so it stands for a console that the server can't know.
    const QString nobody = "key of nobody";

    // This request is answered on a connection without a key. The table below relies on that when
    // it uses the same request to find out whether a connection still stands.
    EXPECT_EQ(resultOf(server.connect()->ask(ZTS_ADMIN_REQUEST_PRE_LOGON_INFO)), kDone);
    const auto logon = server.connect(admin)->ask(ZTS_ADMIN_REQUEST_LOGON);
    LoginAdditionalData data;
    // The answer may be missing, so it is tested before its data is touched. The test stops here
    // on failure, since the lines below read the parsed data.
    ASSERT_TRUE(logon && readProtobufFromByteArray(data, logon->data));
    EXPECT_EQ(logon->result(), kLoggedOn);
    EXPECT_EQ(data.ztxserver_admin_port(), 20016);
    EXPECT_EQ(data.ztxserver_status().server_name(), "Zephtor Linux Server");
    EXPECT_EQ(data.clients_groups_model_settings().inventory_fields_refresh_interval(), 60);
    // The session of admin was logged on by the request above. These two are logged on here, so
    // that their cases in the table fail for want of a right and not for want of a logon.
    server.logOn(reader);
    server.logOn(imaging);

    // A session goes on with each new connection.
    struct {
        const char* what;
        QString key;
        AdminRequestType code;
        // Goes out as the first data field. It can decide the outcome: the same admin is refused
        // ZTS_UCG_BATCH_CHANGE_STATE with 0 and may do it with 1.
        quint64 field;
        int result;
        // Whether the server ends the connection after its answer. The answer itself has to arrive
        // in either case.
        bool isCutOff;
    } const cases[] = {
        {"logon without a key", "", ZTS_ADMIN_REQUEST_LOGON, 0, kUnknownSession, true},
        {"no such session", nobody, ZTS_ADMIN_REQUEST_LOGON, 0, kUnknownAdmin, false},
        {"not logged on", nobody, ZTS_ADMIN_SERVER_STATUS, 0, kUnknownSession, true},
        {"only for the server itself", nobody, ZTS_MERGE_AUTO_UPDATES_FROM_LDAP, 0, kUnknownSession,
         true},
        {"the right comes first", nobody, ZTS_ADMIN_REVERT_MODEL, 0, kPermissionDenied, true},
        {"no right", reader, ZTS_ADMIN_REVERT_MODEL, 0, kPermissionDenied, true},
        {"no right to track", admin, ZTS_UCG_BATCH_CHANGE_STATE, 0, kPermissionDenied, true},
        {"a right to archive", admin, ZTS_UCG_BATCH_CHANGE_STATE, 1, kDone, false},
        {"not for imaging users", imaging, ZTS_NEW_USERS, 0, kPermissionDenied, true},
        {"nobody answers that", admin, ZTS_NEW_AUTOADD_USERS, 0, kIllegalRequest, false},
        {"the status", reader, ZTS_ADMIN_SERVER_STATUS, 0, kDone, false},
        {"an empty list", reader, ZTS_LIST_ALL_FOLDERS, 0, kDone, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // A new connection for each case, since some of them lose theirs.
        const auto console = server.connect(c.key);
        const auto answer = console->ask(c.code, {c.field});
        ASSERT_TRUE(answer);
        EXPECT_EQ(answer->result(), c.result);
        EXPECT_EQ(answer->frame.requesttype(), c.code);
        // A size is expected just where data follows, except for the list of folders: that one
        // announces its size even when the list is empty.
        EXPECT_EQ(answer->frame.has_datasize(),
                  !answer->data.isEmpty() || c.code == ZTS_LIST_ALL_FOLDERS);
        // The pre-logon request needs no session, so a missing answer here means that the
        // connection is gone and not that the console was refused.
        EXPECT_EQ(!console->ask(ZTS_ADMIN_REQUEST_PRE_LOGON_INFO), c.isCutOff);
        // Even the refusal of an unknown admin carries logon data that can be parsed.
        if (c.result == kUnknownAdmin) {
            EXPECT_TRUE(readProtobufFromByteArray(data, answer->data));
        }
    }

    const QByteArray trail = server.auditTrail();
    for (const char* line :
         {"user:audit system, session hash: <unknown> - audit system has been started",
          "<ip:127.0.0.1> user:anna, session hash: <unknown> - logged on - read/write access",
          "- unknown admin name",
          "user:unknown, session hash: <unknown> - unknown session request received"})
        EXPECT_TRUE(trail.contains(line)) << line << "\n" << trail.toStdString();
    // Trail and process log are joined, so a key that turns up in either one fails the test.
    for (const QString& key : {admin, nobody}) // they are secret
        EXPECT_FALSE((trail + server.process.log()).contains(key.toUtf8()));
}

// For firewalls that forget a connection on which nothing is said.
TEST(AdminConsole, HearsFromTheServerWhileItWaitsForAnAnswer)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    // The console is kept in a variable although nothing more is asked of it: the connection has
    // to stand idle while its timer is looked up.
    const auto console = server.logOn(server.openSession("anna"));
    // 20016 is 4E30, 01 a connection that stands, and 02 the timer that keeps it alive.
    const QRegularExpression kept(":4E30 [0-9A-F]+:[0-9A-F]+ 01 [0-9A-F:]+ 02:([0-9A-F]+) ");
    QRegularExpressionMatch found; // another timer runs while the last answer is on its way
    ASSERT_TRUE(waitFor([&] {
        found = kept.match(readFileContents("/proc/self/net/tcp"));
        return found.hasMatch();
    }));
    // The captured field is a hexadecimal count of clock ticks, so the bound is 60 seconds. With
    // 100 ticks a second that is 6000, or 1770 in the table.
    EXPECT_LE(found.captured(1).toInt(nullptr, 16), 60 * sysconf(_SC_CLK_TCK));
}

TEST(AdminConsole, SendsAThousandBytesAndItsDataStayInStep)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const QString key = server.openSession("anna");
    const auto console = server.logOn(key);

    // What nobody wants is read all the same.
    const QByteArray data(3'000'000, 'x');
    // The 3,000,000 bytes follow the request on the same connection. If the server left them
    // there, the request after this one would be looked for among the x's and get no proper
    // answer.
    EXPECT_EQ(resultOf(console->ask(ZTS_NEW_AUTOADD_USERS, {}, data)), kIllegalRequest);
    EXPECT_EQ(resultOf(console->ask(ZTS_ADMIN_REQUEST_PRE_LOGON_INFO, {}, data)), kDone);
    // A refusal arrives before they were read.
    EXPECT_EQ(resultOf(server.connect(key)->ask(ZTS_NEW_USERS, {}, data)), kPermissionDenied);

    AdminRequest request;
    request.set_requesttype(ZTS_ADMIN_REQUEST_LOGON);
    request.set_adminkeyvalue(key.toStdString());
    // One length is negative and the other too large. Both are refused before any data is sent,
    // and the connection ends, as the second question shows.
    for (const int size : {-1, 300'000'000}) {
        request.set_additionalbytes(size);
        const auto greedy = server.connect();
        EXPECT_EQ(resultOf(greedy->ask(request)), kIllegalRequest) << size;
        EXPECT_FALSE(greedy->ask(ZTS_ADMIN_REQUEST_PRE_LOGON_INFO)) << size;
    }
    request.clear_additionalbytes();
    // 995 characters and five bytes for the request type, the tags and the length of the key make
    // 1000 bytes, the longest request that is still read. It gets as far as the search for the
    // session.
    request.set_adminkeyvalue(std::string(995, 'k'));
    ASSERT_EQ(request.ByteSizeLong(), 1000);
    EXPECT_EQ(resultOf(server.connect()->ask(request)), kUnknownAdmin);
    // One character more makes 1001 bytes, and now there is no answer at all, not even a refusal.
    request.mutable_adminkeyvalue()->push_back('k');
    EXPECT_FALSE(server.connect()->ask(request));
}

TEST(AdminConsole, CannotFillTheServersMemoryByAskingFasterThanItIsAnswered)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    AdminRequest request;
    request.set_requesttype(ZTS_ADMIN_REQUEST_PRE_LOGON_INFO);
    // One small request is repeated 100,000 times in a single block, so that a few writes ask for
    // far more answers than this test takes in.
    const QByteArray requests = frameOf(request).repeated(100'000);
    ASSERT_FALSE(requests.isEmpty());

    // The buffers of the system take some megabytes.
    constexpr qint64 kTooMuch = 64 << 20;
    const auto stranger = server.connect();
    QSslSocket& socket = stranger->socket();
    qint64 sent = 0;
    // Goes on for as long as the server takes each block within two seconds. The loop ends when
    // the server stops reading, which is what the test wants, or when 64 MiB have been handed
    // over, which fails it.
    do
        sent += socket.write(requests);
    // Both buffers have to be empty: one counts plain bytes that still wait for encryption, the
    // other encrypted bytes that still wait for the system.
    while (
        sent < kTooMuch &&
        waitFor([&] { return socket.bytesToWrite() + socket.encryptedBytesToWrite() == 0; }, 2000));
    EXPECT_LT(sent, kTooMuch);
    // The server has to leave the requests unread rather than hang up on the console.
    EXPECT_EQ(socket.state(), QAbstractSocket::ConnectedState);
}

TEST(AdminConsole, ChangesNothingWhileTheModelIsUpdated)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const QString key = server.openSession("anna", "ztauth.general.change_preferences");
    const auto console = server.logOn(key);
    const auto connection = ZT::DatabaseMgr::getConnection();
    // The lock taken below belongs to this transaction and goes with it, so the object has to live
    // until the last question is answered.
    const ZT::DatabaseTransaction update("model update", connection);
    ASSERT_TRUE(connection->advisoryTransactionLock(kModelLock));
    // The session has the right to change preferences, so it is the lock that decides here. Status
    // and logon change nothing in the model and are answered as usual.
    EXPECT_EQ(resultOf(console->ask(ZTS_ADMIN_SET_PREFERENCES)), kModelUpdateRunning);
    EXPECT_EQ(resultOf(console->ask(ZTS_ADMIN_SERVER_STATUS)), kDone);
    EXPECT_EQ(resultOf(console->ask(ZTS_ADMIN_REQUEST_LOGON)), kLoggedOn);
}

TEST(AdminConsole, TellsTheOthersOfNewPreferences)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    // A second participant on the message bus, in the place of the other services that have to
    // hear of the change.
    msg::nats::MessagingController other(nullptr);
    msg::nats::loadNatsConfiguration(other, "test");
    bool isTold = false;
    msg::nats::subscribe(other, {{}, {}, "server.mdm_config_changed"}, &other,
                         [&](const msg::Message&) { isTold = true; });
    const auto console =
        server.logOn(server.openSession("anna", "ztauth.general.change_preferences"));
    // The preferences are set again with each try. A message that is published before the
    // subscription stands isn't kept for it, so sending once and then waiting could wait in vain.
    EXPECT_TRUE(waitFor([&] {
        console->ask(ZTS_ADMIN_SET_PREFERENCES);
        return isTold;
    }));
}

TEST(AdminConsole, ChangesNothingWhileAnotherSessionHoldsTheModel)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const QString owner = server.openSession("anna", "ztauth.clients.modify");
    const QString other = server.openSession("bert", "ztauth.clients.modify");
    server.logOn(owner);
    server.logOn(other);
    // The record names its owner by the SHA-256 of the session key and not by the key. The server
    // has to hash a console's key to find out whether the lock is its own.
    const QJsonObject lock{
        {"resource", "model_revert"},
        {"owner", QJsonObject{{"session_key_hash", QString(sha256Hex(owner))}, {"user_id", 7}}}};
    server.system.companion->change("GET restrictions/operations/user_operations/",
                                    {{"json", QJsonArray{lock}}});
    server.system.stopMessageBus(); // the locks are read again with the next connection
    server.system.startMessageBus();
    const auto resultFor = [&](const QString& key) {
        return resultOf(server.connect(key)->ask(ZTS_NEW_USERS));
    };
    // Waits for the other session to be refused first. That shows that the server has read the
    // lock, and without it the check of the owner below would prove nothing.
    EXPECT_TRUE(waitFor([&] { return resultFor(other) == kModelUpdateRunning; }));
    // What else becomes of a request without data doesn't matter here, so any other result will
    // do.
    EXPECT_NE(resultFor(owner), kModelUpdateRunning);
}

TEST(AdminConsole, TheLocksOfAKilledProcessGoThoughTheirFirstRemovalFails)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    Companion& companion = *server.system.companion;
    const QString locks = "restrictions/operations/user_operations/";
    const QString ended = sha256Hex(server.openSession("anna"));
    const QString begun = sha256Hex(server.openSession("bert"));
    // Of the two owners, bert still has a session when the next process starts and anna has none.
    // So anna's lock is stale and bert's has to stay.
    server.forgetSession("anna");
    QJsonArray records;
    for (const QString& hash : {begun, ended})
        records += QJsonObject{{"resource", "model_revert"},
                               {"owner", QJsonObject{{"session_key_hash", hash}, {"user_id", 7}}}};
    companion.change("GET " + locks, {{"json", records}});
    companion.change("DELETE " + locks, {{"status", 503}});
    // SIGKILL can't be caught, so the process gets no chance to give back its locks.
    server.process.signal(SIGKILL);
    server.process.waitForEnd();
    // Counted before the next process starts, as the last check expects exactly one request more
    // than this.
    const auto fingerprints = companion.requests("GET api/fingerprint").size();

    // The companion has to be away before the new process starts, so that its first attempt to
    // read the locks fails. The log line proves that it did before the companion returns.
    companion.stop();
    ServerProcess next("-a");
    ASSERT_TRUE(next.waitForLog("Could not read the locks of objects"));
    companion.start();
    EXPECT_TRUE(
        waitFor([&] { return companion.requests("DELETE " + locks + ended + "/").size() == 1; }));
    // Looked at after anna's lock has been dealt with. Earlier, a count of zero could just mean
    // that the server hadn't begun.
    EXPECT_EQ(companion.requests("DELETE " + locks + begun + "/").size(), 0);
    EXPECT_TRUE(waitFor(
        [&] { return companion.requests("GET api/fingerprint").size() == fingerprints + 1; }));
}

TEST(AdminConsole, HasASessionForAsLongAsTheAuthServiceSaysSo)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    // Asks on a new connection with each try until the wanted result comes, since news of a
    // session takes its time to reach the server.
    const auto has = [&](const QString& key, int result) {
        return waitFor(
            [&] { return resultOf(server.connect(key)->ask(ZTS_ADMIN_SERVER_STATUS)) == result; });
    };
    // An announcement made before the server listens on the bus would be lost, and the session
    // would stay unknown.
    ASSERT_TRUE(server.process.waitForLog("Successfully connected to NATS"));
    const QString anna = server.announceSession("anna");
    EXPECT_TRUE(has(anna, kDone)); // without a logon
    server.endSession("anna");
    EXPECT_TRUE(has(anna, kUnknownSession));
    EXPECT_TRUE(
        server.auditTrail().contains("user:anna, session hash: <unknown> - user logged out"));
    const QString operations =
        "DELETE restrictions/operations/user_operations/" + sha256Hex(anna) + "/";
    // The end of a session also releases its locks: one DELETE has to arrive, addressed by the
    // hash of the key.
    EXPECT_TRUE(waitFor([&] { return server.system.companion->requests(operations).size() == 1; }));

    // The server can't hear of this end.
    const QString bert = server.openSession("bert");
    server.logOn(bert);
    // The bus is down while the session is forgotten, so no message can tell the server. It has to
    // find out by asking again once it is connected anew.
    server.system.stopMessageBus();
    server.forgetSession("bert");
    server.system.startMessageBus();
    EXPECT_TRUE(has(bert, kUnknownSession));

    // A refusal says nothing of a session while the web application is only starting, or doesn't
    // know the server by the token that the database has; nor when the server can't read that.
    Companion& companion = *server.system.companion;
    const char* const question = "POST auth/api/v1/check_session";
    const char* const probe = "GET restrictions/*";
    // A new connection to the bus makes the server ask after its sessions again, which is the way
    // this test gets a fresh question at a time of its choice.
    const auto askAgain = [&] {
        server.system.stopMessageBus();
        server.system.startMessageBus();
    };
    const QString carl = server.openSession("carl");
    server.logOn(carl);
    // The probe is what the server sends after a refusal to see whether that can be believed.
    // While it fails, neither 404 nor 403 may end carl's session.
    companion.change(probe, {{"status", 503}});
    for (const int status : {404, 403}) {
        companion.change(question, {{"status", status}});
        const auto probed = companion.requests(probe).size();
        askAgain();
        ASSERT_TRUE(waitFor([&] { return companion.requests(probe).size() > probed; }));
    }
    // With the table renamed the server can't read its token, so it can't tell whether a refusal
    // is meant for the session or for itself.
    server.system.database.run("ALTER TABLE public.ztauth_apptoken RENAME TO unreadable");
    askAgain();
    ASSERT_TRUE(server.process.waitForLog("unable to get default token"));
    // The start ends while the server finds out whether it is one.
    companion.change(probe, {{"delay", 5}});
    companion.change(question, {{"status", 404}});
    askAgain();
    const auto last = [&] { return companion.requests(question).last()["status"]; };
    ASSERT_TRUE(waitFor([&] { return last() == 404; }));
    // Back to the usual answer, but not before the 404 was given. The delayed probe leaves time
    // for this, so the server gets a refusal first and then finds an application that works.
    companion.change(question, {});
    EXPECT_TRUE(waitFor([&] { return last() == 200; }));
    // Carl's session is still accepted after the refusals above, in none of which the session
    // itself had ended.
    EXPECT_TRUE(has(carl, kDone));
}

TEST(AdminConsole, IsBelievedOnceTheServerHasReadItsOwnTokenAgain)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const char* const question = "POST auth/api/v1/check_session";
    server.system.companion->change(question, {{"status", 401}});
    // Meanwhile the server reads the token that it wants at the start: there is none.
    EXPECT_EQ(resultOf(server.connect("key")->ask(ZTS_ADMIN_REQUEST_LOGON)), kUnknownAdmin);
    // Marks where the questions so far end, so that mid(earlier) below leaves just those of the
    // next logon.
    const qsizetype earlier = server.system.companion->requests(question).size();

    server.system.database.run(
        "INSERT INTO public.ztauth_user (id, username, is_superuser) VALUES (2, 'ztadmin', true)");
    ZT::DatabaseQuery token(ZT::DatabaseMgr::getConnection(),
                            "INSERT INTO public.ztauth_apptoken (user_id, token, is_default) "
                            "VALUES (2, ?, true)");
    // The token is stored encrypted with the database key, as the server expects to find it. The
    // plain text is what should turn up in its questions.
    token.addBindValue(encryptUsingDBEncryptionKey("new token"));
    token.exec();
    // The companion still answers 401, so the logon fails again. What counts is that it took two
    // questions: the first with the old token, the second after the new one was read.
    EXPECT_EQ(resultOf(server.connect("key")->ask(ZTS_ADMIN_REQUEST_LOGON)), kUnknownAdmin);
    const QList<QJsonObject> questions = server.system.companion->requests(question).mid(earlier);
    ASSERT_EQ(questions.size(), 2);
    EXPECT_FALSE(QJsonDocument(questions[0]).toJson().contains("new token"));
    EXPECT_TRUE(QJsonDocument(questions[1]).toJson().contains("new token"));

    // An answer that names nobody is no session.
    server.system.companion->change(question, {{"json", QJsonObject{{"details", "Come back"}}}});
    // The new reply replaced the 401, so this is no refusal by status. The logon fails because the
    // JSON has details but no user.
    EXPECT_EQ(resultOf(server.connect("key")->ask(ZTS_ADMIN_REQUEST_LOGON)), kUnknownAdmin);
}
