/*
 * Runs the reports of machine figures and the annotations against a companion that records
 * requests and whose answers can be changed. Reports come from a manager that works on its own in
 * the background, so the tests judge it by how the counts of requests and of log lines grow. The
 * first two tests drive the objects within this process; the last starts real server processes and
 * compares their figures with what the system's own tools tell.
 */
#include "admindb/locks.h"
#include "clientserver/dashboard_manager.h"
#include "peers/dashboard_annotations.h"

#include "rest/clients.h"
#include "rest/django_service.h"
#include "rest/restriction_manager.h"
#include "runtime/db/transaction.h"
#include "runtime/paths.h"
#include "runtime/process/process_executor.h"
#include "support/captured_log.h"
#include "support/test_ca.h"
#include "support/whole_system.h"

#include <gtest/gtest.h>

#include <unistd.h>

using namespace std::chrono_literals;

namespace {

const char* const kReport = "PUT dashboard/server/set_server_data";
const char* const kCreate = "POST dashboard_datasource/create_single_annotation";
const char* const kUpdate = "POST dashboard_datasource/update_annotation";
const char* const kSkipped = "Model Update or Revert Model running";

QJsonObject bodyOf(const QJsonObject& request)
{
    return jsonObjectFromBytes(request["body"].toString().toUtf8());
}

class Dashboard : public testing::Test {
protected:
    Dashboard()
    {
        // The default configuration holds for the whole process. It is set before the client is
        // configured, so that connections made afterwards accept the companion's certificate.
        QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
        tls.setCaCertificates({ca.certificate("ca_for_clients")});
        QSslConfiguration::setDefaultConfiguration(tls);
        ZT::DjangoService::instance().configure("localhost", companion.port(), "secret", false);
    }
    // This runs before the members are destroyed, so tasks left in the pool still find the
    // companion and the log.
    ~Dashboard() override { QThreadPool::globalInstance()->waitForDone(); }

    qsizetype logged(const char* text) const { return m_log.count(text); }
    // Two more, so that one has begun after this call.
    bool waitForMoreOf(const std::function<qsizetype()>& count)
    {
        return waitFor([&, before = count()] { return count() >= before + 2; }, 60000);
    }

    TestCa ca;
    Companion companion{ca.folder()};

private:
    const CapturedLog m_log;
};

} // namespace

TEST_F(Dashboard, ReportsPauseForEachObstacleAndGoOnByThemselves)
{
    DatabaseServer server;
    TestDatabase database(TestDatabase::Direct, server);
    DjangoRestClient inventory("localhost", companion.port(), "inv/api/v1");
    DjangoRestClient::connectStatusChanged(DashBoardClient::instance(), inventory);
    inventory.configure("localhost", companion.port(), "secret", true);
    ASSERT_TRUE(waitFor([] { return DashBoardClient::instance().isOnline(); }));
    RestrictionManager locks(nullptr, nullptr);
    const auto reports = [&] { return companion.requests(kReport).size(); };
    const auto skips = [&] { return logged(kSkipped); };

    // It starts during a model update.
    ZT::DatabaseTransaction update("update", database.connection());
    // The lock belongs to the transaction: the commit below releases it. Waiting for skips first
    // shows that the manager was at work while no report came.
    database.connection()->advisoryTransactionLock(kModelLock);
    const DashBoardManager manager(locks, nullptr, 200ms, 50ms);
    ASSERT_TRUE(waitForMoreOf(skips));
    EXPECT_EQ(reports(), 0);
    update.commit();
    ASSERT_TRUE(waitForMoreOf(reports));
    EXPECT_EQ(bodyOf(companion.requests(kReport).last())["server_cpu_load"].toArray().size(),
              sysconf(_SC_NPROCESSORS_ONLN));

    const char* const kLocks = "GET restrictions/operations/user_operations/";
    const QJsonObject revert{{"resource", "model_revert"}, {"owner", QJsonObject{{"user_id", 7}}}};
    companion.change(kLocks, {{"json", QJsonArray{revert}}});
    locks.refresh();
    ASSERT_TRUE(waitForMoreOf(skips));
    // A report begun before the refresh may have arrived during the first wait. So the number is
    // taken only now, and has to hold over two further skips.
    qsizetype sent = reports();
    ASSERT_TRUE(waitForMoreOf(skips));
    EXPECT_EQ(reports(), sent);
    companion.change(kLocks, {});
    locks.refresh();
    ASSERT_TRUE(waitForMoreOf(reports));

    // The main thread goes on while the database is tried for ten seconds.
    server.stop();
    int turns = 0;
    // The increment is never zero, so it merely counts the polls, and the log decides when to
    // stop. Were this thread held up by the attempts to connect, hardly any polls would fit in,
    // hence the bound of 50.
    ASSERT_TRUE(waitFor([&] { return ++turns && logged("No figures for the dashboard"); }, 60000));
    EXPECT_GT(turns, 50);
    server.start();
    ASSERT_TRUE(waitForMoreOf(reports));

    companion.change("GET inv/api/v1/field_type/", {{"status", 503}});
    inventory.configure("localhost", companion.port(), "another", true);
    const auto checks = [&] { return companion.requests("GET inv/api/v1/field_type/").size(); };
    const qsizetype checked = checks();
    ASSERT_TRUE(waitFor([&] { return checks() > checked; }));
    sent = reports();
    ASSERT_TRUE(waitFor([&] { return checks() > checked + 1; })); // five seconds later
    EXPECT_LE(reports(), sent + 1) << "but for one that was on its way";
    companion.change("GET inv/api/v1/field_type/", {});
    EXPECT_TRUE(waitForMoreOf(reports));
}

TEST_F(Dashboard, AnAnnotationIsClosedWithTheIdThatOpenedIt)
{
    DashboardAnnotationHandler annotations;
    const auto settle = [] { QThreadPool::globalInstance()->waitForDone(); };
    annotations.updateAnnotation({"early"}, "nothing is open");
    settle();
    EXPECT_EQ(companion.requests("POST dashboard_datasource/*").size() + logged("FATAL"), 0);

    // The id is 2^32 + 1, which would become 1 if cut to 32 bits. The delayed answer means that
    // the annotation is closed while its id is still awaited.
    companion.change(kCreate, {{"json", QJsonObject{{"id", 4294967297LL}}}, {"delay", 1}});
    annotations.createSingleAnnotation({"model", "update"}, "began");
    annotations.updateAnnotation({"model"}, "ended");
    const qint64 called = QDateTime::currentMSecsSinceEpoch();
    settle();
    const QJsonObject created = bodyOf(companion.requests(kCreate).value(0));
    EXPECT_EQ(created["tags"], (QJsonArray{"model", "update"}));
    EXPECT_EQ(created["description"], "began");
    EXPECT_NEAR(created["time"].toDouble(), double(called), 60000);
    const QJsonObject updated = bodyOf(companion.requests(kUpdate).value(0));
    EXPECT_EQ(updated["annotation_id"].toInteger(), 4294967297);
    EXPECT_EQ(updated["description"], "ended");
    // The end must be the moment of the call, not of the request, which can leave only once the
    // delayed id is there.
    EXPECT_LE(updated["timeEnd"].toInteger(), called);
    EXPECT_GT(updated["timeEnd"].toInteger(), called - 60000);

    companion.change(kCreate, {{"status", 500}});
    annotations.createSingleAnnotation({}, "fails");
    annotations.updateAnnotation({}, "can't be closed");
    settle();
    // The one update is that of the first half: without an id none is sent, and the failure is
    // logged once.
    EXPECT_EQ(companion.requests(kUpdate).size(), 1);
    EXPECT_EQ(logged("FATAL"), 1);
    EXPECT_EQ(logged("Failed to create Dashboard annotation. No annotation ID found."), 1);
}

TEST(DashboardOfTheSystem, HearsOfTheMachineFromTheAdminServerAlone)
{
    if (!inOwnFolders(Network::Own))
        return;
    WholeSystem system;
    ServerProcess clientServer("-s");
    ASSERT_TRUE(clientServer.waitForLog("now listening"));
    // This covers only the time until the client server listens.
    EXPECT_TRUE(system.companion->requests(kReport).isEmpty());

    ServerProcess admin("-a");
    ASSERT_TRUE(waitFor([&] { return !system.companion->requests(kReport).isEmpty(); }));
    const QJsonObject figures = bodyOf(system.companion->requests(kReport).first());
    const auto told = [](const QString& command) {
        return runProcess({"/bin/sh", {"-c", command}}).output.trimmed().toDouble();
    };
    const QString disk = "df -B1 --output=%1 " + defaultServerBasePath() + " | tail -n1";
    // The file counts in units of 1024 bytes. The awk format %.0f is no place marker of QString,
    // so arg() replaces just %1.
    const QString memory = "awk '/^%1:/ {printf \"%.0f\", $2 * 1024}' /proc/meminfo";
    // The first report has no loads yet; later ones have an entry for each processor, as the first
    // test checks.
    EXPECT_EQ(figures["server_cpu_load"], QJsonArray());
    EXPECT_EQ(figures["server_total_disk_space"].toDouble(), told(disk.arg("size")));
    EXPECT_EQ(figures["server_total_ram"].toDouble(), told(memory.arg("MemTotal")));
    // Others use both meanwhile.
    EXPECT_NEAR(figures["server_free_disk_space"].toDouble(), told(disk.arg("avail")), 4e9);
    EXPECT_NEAR(figures["server_free_ram"].toDouble(), told(memory.arg("MemFree")), 4e9);
}
