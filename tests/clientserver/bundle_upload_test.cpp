// Support bundles, asked for over the message bus of a running client server.
#include "messaging/messaging_controller.h"
#include "rest/json.h"
#include "runtime/host/files.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/paths.h"
#include "support/nats_server.h"
#include "support/whole_system.h"

#include <gtest/gtest.h>

namespace {

// The web application's side.
class Uploads {
public:
    // The order matters: the server must be listening before the connection is made, and the
    // statuses are subscribed to before the first start, so that none is missed. The refused
    // "--help" is repeated until the server answers on its subject, after which the tests can send
    // requests without waiting.
    Uploads()
    {
        EXPECT_TRUE(server.waitForLog("now listening"));
        natsOptions* options = nullptr;
        natsOptions_Create(&options);
        natsOptions_SetURL(options, "tls://localhost:20022");
        natsOptions_SetTimeout(options, 30000);
        const QByteArray folder = system.certificates().toUtf8();
        natsOptions_LoadCATrustedCertificates(options, folder + "/ca_for_clients.crt");
        natsOptions_LoadCertificatesChain(options, folder + "/nats_server.crt",
                                          folder + "/nats_server.key");
        natsConnection* connection = nullptr;
        EXPECT_EQ(natsConnection_Connect(&connection, options), NATS_OK);
        natsOptions_Destroy(options);
        // From here m_connection owns the connection. The options could be destroyed before,
        // because the connection keeps its own copy of them.
        m_connection.reset(connection);
        natsConnection_SubscribeSync(&m_statuses, connection, nats_subjects::kServerUtUploadStatus);
        // Refused without a trace, once the server has subscribed.
        EXPECT_TRUE(
            waitFor([&] { return refusalOf(start("--help")) == "400 Invalid operation id"; }));
        // Any device can have the bus send this; it starts none.
        natsConnection_PublishString(connection, nats_subjects::kServerUtUploadStart, "");
    }
    // Runs before the members are destroyed, so the subscription goes while its connection still
    // exists.
    ~Uploads() { natsSubscription_Destroy(m_statuses); }

    static void installCommand()
    {
        // Puts the test's own tool where the server looks for the Python interpreter, so an upload
        // runs that tool. QFile::copy() doesn't overwrite, so a second call in the same folders
        // would fail.
        QDir().mkpath(QFileInfo(pythonInterpreterPath()).path());
        EXPECT_TRUE(QFile::copy(sourcePath("tools/support-bundle"), pythonInterpreterPath()));
    }
    msg::Message ask(const QByteArray& body)
    {
        natsMsg* answer = nullptr;
        natsConnection_Request(&answer, m_connection.get(), nats_subjects::kServerUtUploadStart,
                               body, int(body.size()), 30000);
        // Without an answer in 30 seconds the message is empty, and the comparison in the test
        // fails instead of hanging.
        return answer ? msg::Message::fromNatsMsg(answer) : msg::Message();
    }
    msg::Message start(const QString& id) { return ask(toJsonBytes({{"operation_id", id}})); }
    void cancel(const QString& id)
    {
        // Nobody answers a cancel; its effect shows only in the statuses and in the processes.
        natsConnection_PublishString(m_connection.get(), nats_subjects::kServerUtUploadCancel,
                                     toJsonBytes({{"operation_id", id}}));
    }
    static QByteArray refusalOf(const msg::Message& answer)
    {
        return answer.header("Nats-Service-Error-Code") + " " + answer.header("Nats-Service-Error");
    }

    // Empty when none comes.
    QJsonObject nextStatus()
    {
        // The empty object after 30 seconds also ends the loops of the callers: end() finds no
        // phase in it, and startWaiting() no matching id.
        natsMsg* status = nullptr;
        natsSubscription_NextMsg(&status, m_statuses, 30000);
        return status ? jsonObjectFromBytes(msg::Message::fromNatsMsg(status).data) : QJsonObject();
    }
    // Passes over "queued" and "progress", and remembers the last line of progress.
    QByteArray end()
    {
        QJsonObject status;
        // A "queued" status has no message and so clears what an earlier upload left in
        // `progress`.
        while ((status = nextStatus())["phase"] == "progress" || status["phase"] == "queued")
            progress = status["message"].toString();
        // QJsonObject sorts its keys, so the tests can compare the whole status with a fixed text.
        return toJsonBytes(status);
    }
    // Starts one that waits, and gives the folders in /proc of the child and of its own child.
    QStringList startWaiting(const QString& id)
    {
        start(id);
        QStringList words;
        while (words.value(0) != "Waiting") {
            const QJsonObject status = nextStatus();
            // A status of another upload, or none at all, would otherwise keep the loop going or
            // mislead it.
            if (status["operation_id"] != id) {
                ADD_FAILURE() << toJsonBytes(status).constData();
                return {};
            }
            words = status["message"].toString().split(' ');
        }
        // The third and fifth words are process ids: 120 and 121 in those places give /proc/120
        // and /proc/121.
        return {"/proc/" + words.value(2), "/proc/" + words.value(4)};
    }

    // Declared before the server, so the system with its certificates is there when the server
    // starts and is destroyed after it.
    WholeSystem system;
    ServerProcess server{"-s"};
    QString progress;

private:
    NatsConnection m_connection;
    natsSubscription* m_statuses = nullptr;
};

bool isAnyAlive(const QStringList& processes)
{
    // A process that has ended but hasn't been waited for keeps its folder in /proc, yet its "exe"
    // link leads nowhere. Looking for that link counts such a process as gone.
    return std::ranges::any_of(processes,
                               [](const QString& one) { return QFile::exists(one + "/exe"); });
}

} // namespace

// One server goes through all the cases, so each start also shows that the previous end has made
// room for the next upload.
TEST(BundleUpload, TellsEachPhaseAndEachKindOfEnd)
{
    if (!inOwnFolders(Network::Own))
        return;
    Uploads uploads;
    EXPECT_EQ(Uploads::refusalOf(uploads.start("two\nlines")), "400 Invalid operation id");

    EXPECT_EQ(uploads.start("missing").data, R"({"operation_id":"missing","phase":"queued"})");
    // The command isn't installed yet, so nothing could run and there is no exit code. Only the
    // keys are compared, not the wording of the error.
    EXPECT_EQ(jsonObjectFromBytes(uploads.end()).keys(),
              (QStringList{"error", "operation_id", "phase"}));

    Uploads::installCommand();
    EXPECT_EQ(uploads.start("good").data, R"({"operation_id":"good","phase":"queued"})");
    // "queued" is both the answer to the request and a status of its own, which end() would pass
    // over unseen.
    EXPECT_EQ(toJsonBytes(uploads.nextStatus()), R"({"operation_id":"good","phase":"queued"})");
    EXPECT_EQ(uploads.end(), R"({"exit_code":0,"operation_id":"good","phase":"complete"})");
    EXPECT_EQ(uploads.progress, "100%");

    uploads.start("fail");
    // The last line of output becomes the error text, and the umlaut must come through unharmed.
    EXPECT_EQ(
        uploads.end(),
        R"({"error":"No room in Übersicht","exit_code":3,"operation_id":"fail","phase":"failed"})");
    EXPECT_EQ(uploads.progress, "No room in Übersicht");

    const QString id = jsonObjectFromBytes(uploads.ask("no JSON").data)["operation_id"].toString();
    // A body without a usable id gets a new one from the server. Text that isn't a UUID would turn
    // into the null UUID here and differ.
    EXPECT_EQ(id, QUuid(id).toString(QUuid::WithoutBraces));
    EXPECT_EQ(jsonObjectFromBytes(uploads.end())["operation_id"], id);
}

// "slow" gives way to SIGTERM and ends with exit code 15; "stubborn" has to be killed and ends
// with 9.
TEST(BundleUpload, EndsWithItsOwnCancelOrWithTheServer)
{
    if (!inOwnFolders(Network::Own))
        return;
    Uploads uploads;
    Uploads::installCommand();
    for (const auto& [id, signal] : {std::pair{"slow", SIGTERM}, {"stubborn", SIGKILL}}) {
        const QStringList children = uploads.startWaiting(id); // so nothing follows an end
        // A cancel for an id that isn't running must change nothing. The two starts that follow
        // are answered before the processes are checked, and the second refusal shows that the
        // first didn't free the place.
        uploads.cancel("another");
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(Uploads::refusalOf(uploads.start("second")),
                      "409 A support bundle upload is already running");
        EXPECT_TRUE(isAnyAlive(children));
        uploads.cancel(id);
        EXPECT_EQ(uploads.end(),
                  toJsonBytes({{"exit_code", signal}, {"operation_id", id}, {"phase", "failed"}}));
        // The child's own child must go too, which can take a moment longer than the status.
        EXPECT_TRUE(waitFor([&] { return !isAnyAlive(children); }));
    }

    // This upload is still running when the server is told to stop. The server must end normally
    // and leave neither process behind.
    const QStringList children = uploads.startWaiting("stubborn to the last");
    uploads.server.signal(SIGTERM);
    EXPECT_EQ(uploads.server.waitForEnd(), 0);
    EXPECT_TRUE(waitFor([&] { return !isAnyAlive(children); }));
}

TEST(BundleUpload, AHundredMegabytesOfOutputCostTheServerNothing)
{
    if (!inOwnFolders(Network::Own))
        return;
    Uploads uploads;
    Uploads::installCommand();
    // Makes the identity with which ztdevice connects below.
    runTool("make-devices", {uploads.system.certificates(), installRootPath() + "/peer"});
    // Read only by the comparison at the end, which a build with the address sanitizer leaves out.
    [[maybe_unused]] const qint64 before = uploads.server.peakMemoryKiB();

    // The device sends its request while the output is pouring in, so the test also shows that the
    // server still serves others meanwhile.
    uploads.start("loud");
    QProcess device;
    device.start(buildPath("bin/ztdevice"), {"--nats", "localhost:20022", "--identity",
                                             installRootPath() + "/peer/device", "ZKCL"});
    EXPECT_EQ(uploads.end(), R"({"exit_code":0,"operation_id":"loud","phase":"complete"})");
    EXPECT_TRUE(device.waitForFinished() && device.exitCode() == 0)
        << device.readAllStandardError().constData();
    // Of a long line only the end is kept: three dots, 236 times x and the final y make 240
    // characters.
    EXPECT_EQ(uploads.progress, "..." + QString(236, 'x') + "y");
#ifndef __SANITIZE_ADDRESS__ // which keeps what is freed
    // A peak never falls, so even a short swelling would show. The limit is 30 MiB, far below the
    // size of the output.
    EXPECT_LT(uploads.server.peakMemoryKiB() - before, 30 * 1024);
#endif
}
