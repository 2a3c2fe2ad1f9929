// Restarting the services beside the server, and ending the server while one of them hangs.
#include "adminserver/service_restarts.h"

#include "runtime/host/files.h"
#include "runtime/process/process_executor.h"
#include "support/admin_server.h"
#include "support/change_feed.h"

using namespace admin_result;
using namespace gpb_server;
using End = ProcessOutcome::End;

namespace {

// Exits with 0 but where it is told otherwise.
struct ControlTool : ZT::ProcessExecutorInterface {
    explicit ControlTool(const QMap<QString, ProcessOutcome>& outcomes) : outcomes(outcomes)
    {
        setProcessExecutorOverride(this);
    }
    ~ControlTool() override { clearProcessExecutorOverride(); }

    ProcessOutcome run(const ProcessCall& call) override
    {
        calls += call.arguments.join(' ');
        return outcomes.value(calls.last(), {.end = End::Exited, .exitCode = 0});
    }

    const QMap<QString, ProcessOutcome> outcomes;
    QStringList calls;
};

const ProcessOutcome kHangs{.end = End::TimedOut};
const ProcessOutcome kFails{.end = End::Exited, .exitCode = 3};

TEST(ServiceRestarts, FallBackOnlyAfterATimeOut)
{
    const struct {
        QMap<QString, ProcessOutcome> outcomes;
        bool fallsBack;
        int result;
    } cases[] = {
        {{{"grafana stop", kHangs}, {"grafana start", kFails}}, false, kDone},
        {{{"mdm graceful", kFails}}, false, 3},
        {{{"mdm graceful", {.end = End::Crashed}}}, false, kUnexpectedError},
        {{{"mdm graceful", {.end = End::NotStarted}}}, false, kUnexpectedError},
        {{{"mdm graceful", kHangs}}, true, kDone},
        {{{"mdm graceful", kHangs}, {"apache restart", kFails}}, true, 3},
        {{{"mdm graceful", kHangs}, {"apache restart", kHangs}}, true, kApacheRestartTimedOut},
    };
    for (const auto& [outcomes, fallsBack, result] : cases) {
        ControlTool tool(outcomes);
        EXPECT_EQ(restartWebServices(), result);
        EXPECT_EQ(tool.calls.join(", "), QString("grafana stop, mdm graceful, %1grafana start")
                                             .arg(fallsBack ? "apache restart, " : ""));
    }
    ControlTool tool({{"grafana restart", kHangs}});
    EXPECT_EQ(restartGrafanaService(), kUnexpectedError);
}

TEST(ServiceRestarts, RunTheHostsTool)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const auto console = server.logOn(server.openSessionWithAllKeys("anna"));
    const ChangeFeed feed(server);
    const auto restartOverTheBus = [&](const char* line) {
        ASSERT_EQ(natsConnection_PublishString(feed.bus(), "server.restart_nats", "{}"), NATS_OK);
        EXPECT_TRUE(server.process.waitForLog(line));
    };
    EXPECT_EQ(resultOf(console->ask(ZTS_RESTART_WEB_SERVICES)), kDone);
    EXPECT_EQ(resultOf(console->ask(ZTS_RESTART_GRAFANA_SERVICE)), kDone);
    restartOverTheBus("Restarted NATS services successfully.");
    EXPECT_EQ(readFileContents(logFolderPath() + "/ztcontrol.notes"),
              "grafana stop\nmdm graceful\ngrafana start\ngrafana restart\nnats restart\n");

    QFile answers(logFolderPath() + "/ztcontrol.answers");
    ASSERT_TRUE(answers.open(QIODevice::WriteOnly));
    answers.write("mdm graceful 3 no such site\ngrafana restart 3\nnats restart 1 port in use\n");
    answers.close();
    EXPECT_EQ(resultOf(console->ask(ZTS_RESTART_WEB_SERVICES)), 3);
    EXPECT_EQ(resultOf(console->ask(ZTS_RESTART_GRAFANA_SERVICE)), 3);
    ASSERT_EQ(natsConnection_PublishString(feed.bus(), "server.restart_nats", ""), NATS_OK);
    EXPECT_TRUE(server.process.waitForLog("the next restart waits"));
    restartOverTheBus("Failed to restart NATS services with error: port in use");
    const QByteArray log = server.process.log();
    EXPECT_TRUE(log.contains("Failed to restart web services with error: no such site"));
    EXPECT_EQ(log.count("services successfully."), 2);
}

TEST(Quitting, DoesNotWaitOutAHangingAuthService)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    Companion& companion = *server.system.companion;
    server.logOn(server.openSession("anna"));
    const auto console = server.connect(server.openSession("bert"));
    const auto questions = [&] { return companion.requests("POST */check_session").size(); };
    const auto before = questions();
    companion.change("POST auth/api/v1/check_session", {{"delay", 600}});
    companion.change("POST auth/api/v1/force_logout", {{"delay", 600}});
    ASSERT_TRUE(console->send(ZTS_ADMIN_REQUEST_LOGON, {}));
    ASSERT_TRUE(waitFor([&] { return questions() > before; }));

    server.process.signal(SIGTERM);
    EXPECT_EQ(server.process.waitForEnd(40000), 0);
    EXPECT_TRUE(server.process.log().contains("Failed to force logout users"));
}

} // namespace
