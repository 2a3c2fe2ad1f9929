// The data model of the inventory service and its queries, against the stand-in.

#include "inventory/component_registry.h"
#include "rest/inventory_client.h"
#include "rest/query_executor.h"
#include "support/companion.h"
#include "support/test_ca.h"
#include "support/wait_for.h"

#include <QElapsedTimer>
#include <QFile>
#include <QJsonArray>

#include <gtest/gtest.h>

namespace {

// Each test has a companion server and a client of its own; the CA is shared by the suite. The
// constructor points the client at the companion, which makes it fetch its descriptions without a
// further call, so a test first waits for isFilledTimes(1) before it changes an answer or counts
// requests.
class InventoryService : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        s_ca = std::make_unique<TestCa>();
        // setCaCertificates() replaces the list in the default TLS configuration, so connections
        // accept certificates of this CA only. The default holds for the whole process, which is
        // why setting it once for the suite is enough.
        QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
        tls.setCaCertificates({s_ca->certificate("ca_for_clients")});
        QSslConfiguration::setDefaultConfiguration(tls);
    }
    static void TearDownTestSuite() { s_ca.reset(); }

    InventoryService()
    {
        // Connected before configure() so that the first fill can't go uncounted.
        QObject::connect(&client, &InventoryClient::buildMetadataFinished, [this] { ++m_fills; });
        client.configure("localhost", companion.port(), "secret", true);
    }
    bool isFilledTimes(int count)
    {
        // Equality, not "at least": a fill too many makes the wait fail as a missing one does.
        return waitFor([&] { return m_fills == count; });
    }

    // The answers of an executor, in the order in which they come: "running", "idle", "page 3 rows"
    // or the text of an error.
    auto watch(QueryExecutor& executor)
    {
        // The lambdas copy the shared pointer, so the list outlives the executor.
        // EndsEachQueryOnce deletes an executor and reads its list afterwards.
        auto events = std::make_shared<QStringList>();
        QObject::connect(&executor, &QueryExecutor::runningStatusChanged,
                         [=](bool isRunning) { *events << (isRunning ? "running" : "idle"); });
        QObject::connect(&executor, &QueryExecutor::error,
                         [=](const QString& text) { *events << text; });
        QObject::connect(
            &executor, &QueryExecutor::dataReceived,
            [=, this](const PagedQueryResult& page, const QueryReturnFieldList& fields) {
                *events << QString("page %1 rows").arg(page.rowCount);
                // Each page overwrites the one before, whichever watched executor it comes from.
                // Only the last page can be examined.
                lastPage = page;
                lastFields = fields;
            });
        return events;
    }

    TestCa& ca = *s_ca;
    // The order of the members matters: the companion needs the folder of the CA, and the client
    // is declared after the companion so that it is destroyed first.
    Companion companion{ca.folder()};
    InventoryClient client;
    PagedQueryResult lastPage;
    QueryReturnFieldList lastFields;

private:
    static inline std::unique_ptr<TestCa> s_ca;
    int m_fills = 0;
};

const char* const kExecute = "POST inv/api/v1/query/execute/";

Query clientIds()
{
    Query query;
    query.mainComponent = "Client";
    query.name = "All devices";
    query.columns = {{"Client", "zephtor_id", {}}};
    return query;
}

TEST_F(InventoryService, DescribesItselfOnceItIsOnline)
{
    ASSERT_TRUE(isFilledTimes(1));
    EXPECT_EQ(findPropertyMeta("DesktopClient", "serial_number").displayName, "Serial Number");
    EXPECT_TRUE(hasFieldTypes());
    QStringList paths;
    // The path starts with a slash, so section 0 is empty and "/inv/api/v1/component/" is cut to
    // "component/".
    for (const QJsonObject& request : companion.requests("GET inv/*"))
        paths << request["path"].toString().section('/', 4);
    paths.removeFirst(); // the check that found it online
    EXPECT_EQ(paths, QStringList({"component/", "field_type/", "notifications/report_metadata/"}));
}

TEST_F(InventoryService, IsAskedAgainUntilItHasDescribedItself)
{
    ASSERT_TRUE(isFilledTimes(1));
    const auto oldTypes = fieldTypeRegistry().size();

    // The answers are taken one by one. The new classes replace the old ones as a whole, hence
    // "Client" is gone, while an unusable answer for the field types leaves the earlier types in
    // place.
    companion.change("GET inv/api/v1/component/",
                     {{"json", QJsonObject{{"Robot", QJsonObject{{"display_name", "Robot"}}}}}});
    companion.change("GET inv/api/v1/field_type/", {{"json", QJsonArray()}}); // no object
    client.buildMetadata();
    // It waits for the class and not for a fill, because a round with an unusable answer doesn't
    // count as finished.
    ASSERT_TRUE(waitFor([] { return findClassMeta("Robot").name == "Robot"; }));
    EXPECT_EQ(findClassMeta("Client").name, "");
    EXPECT_EQ(fieldTypeRegistry().size(), oldTypes);

    companion.change("GET inv/api/v1/field_type/", {{"json", QJsonObject{{"int", QJsonObject()}}}});
    companion.change("GET inv/api/v1/notifications/*", {{"json", QJsonObject()}}); // it has no list
    // Nobody calls buildMetadata() a second time; the client has to repeat the round by itself.
    // The count of 2 also shows that the failed round wasn't reported. A missing list of
    // notifications doesn't hold it up.
    ASSERT_TRUE(isFilledTimes(2));
    EXPECT_EQ(fieldTypeRegistry().size(), 1);
}

TEST_F(InventoryService, IsReadyAlthoughItIsAskedFasterThanItAnswers)
{
    ASSERT_TRUE(isFilledTimes(1));
    // An answer takes 200 ms and the timer asks every 50 ms, so several calls fall into the wait
    // for one answer. If each of them began the round afresh, none would ever end.
    companion.change("GET inv/*", {{"delay", 0.2}});
    QTimer impatience;
    QObject::connect(&impatience, &QTimer::timeout, &client, &InventoryClient::buildMetadata);
    impatience.start(50);
    EXPECT_TRUE(isFilledTimes(2));
}

TEST_F(InventoryService, DescribesItselfAgainOnlyAfterARestartOrAtAnotherAddress)
{
    const auto configure = [&](const char* host) {
        client.configure(host, companion.port(), "secret", true);
    };
    ASSERT_TRUE(isFilledTimes(1));
    // As each cycle of the server does. A check begins when the one before has been dealt with.
    ASSERT_TRUE(waitFor([&] {
        configure("localhost");
        return companion.requests("GET inv/*").size() >= 8;
    }));
    EXPECT_EQ(companion.requests("GET inv/api/v1/component/").size(), 1);

    companion.stop();
    // The checks that configure() sets off reveal the outage, so it is repeated until the client
    // has noticed. Only then does the restart count as one.
    ASSERT_TRUE(waitFor([&] {
        configure("localhost");
        return !client.isOnline();
    }));
    companion.start();
    configure("localhost");
    EXPECT_TRUE(isFilledTimes(2));
    // It is the same companion at the same port. A different host name alone is enough to have
    // everything described again.
    configure("127.0.0.1");
    EXPECT_TRUE(isFilledTimes(3));
}

TEST_F(InventoryService, AnswersLargeQueries)
{
    constexpr int kRows = 100'000;
    ASSERT_TRUE(isFilledTimes(1));
    QByteArray rows;
    // Builds "[1],[2],[3]" and so on as text, one row with one column for each client.
    for (int id = 1; id <= kRows; ++id)
        rows += (id == 1 ? "[" : ",[") + QByteArray::number(id) + "]";
    // The companion was given the folder of the CA, so it finds the file there by its bare name.
    QFile file(ca.folder() + "/rows.json");
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("{\"filter_results\": 100000, \"values\": [" + rows + "]}");
    file.close();
    companion.change(kExecute, {{"file", "rows.json"}});

    QueryExecutor executor(&client);
    const auto events = watch(executor);
    // Limit -1 asks for everything at once: a single request with offset 0, and a single page.
    // "idle" comes before the last page, so whoever receives that page may already start the next
    // query.
    executor.executeReport(clientIds(), -1, "Client.zephtor_id", true, true);
    ASSERT_TRUE(waitFor([&] { return events->size() == 3; }));
    EXPECT_EQ(*events, QStringList({"running", "idle", "page 100000 rows"}));
    // ASSERT ends the test at the first wrong row; EXPECT could report 100000 of them.
    for (int row = 0; row < kRows; ++row)
        ASSERT_EQ(lastPage.rows[row].toList().value(0), row + 1);
    // The column of the query has an empty third part, yet the fields that come with the page
    // carry "Client ID" there.
    EXPECT_EQ(lastFields, (QueryReturnFieldList{{"Client", "zephtor_id", "Client ID"}}));

    const QJsonObject request = companion.requests(kExecute).last();
    EXPECT_TRUE(request["path"].toString().endsWith("?limit=-1&offset=0&sort=Client.zephtor_id"));
    EXPECT_TRUE(request["body"].toString().contains("\"main_component\":\"Client\""));
}

TEST_F(InventoryService, AnswersPageByPage)
{
    const QJsonArray rows{QJsonArray{1}, QJsonArray{2}};
    // Every request gets the same two rows of three results. The first page covers 2 of 3, so a
    // second request follows with offset 2; with it 2 + 2 reaches 3 and the query ends. "page 2
    // rows" is the number of rows, not of the page.
    companion.change(kExecute, {{"json", QJsonObject{{"filter_results", 3}, {"values", rows}}}});
    QueryExecutor executor(&client);
    const auto events = watch(executor);
    executor.executeReport(clientIds(), 2, "Client.zephtor_id", false, false);
    ASSERT_TRUE(waitFor([&] { return events->size() == 4; }));
    EXPECT_EQ(*events, QStringList({"running", "page 2 rows", "idle", "page 2 rows"}));
    EXPECT_TRUE(companion.requests(kExecute)[1]["path"].toString().endsWith(
        "?limit=2&offset=2&sort=-Client.zephtor_id"));
}

TEST_F(InventoryService, EndsEachQueryOnce)
{
    QueryExecutor executor(&client);
    const auto events = watch(executor);

    Query withoutColumns = clientIds();
    withoutColumns.columns.clear();
    executor.executeReport(withoutColumns, -1, "", true, true);
    // An invalid report is turned down within the call, so nothing is waited for, and neither
    // "running" nor "idle" is announced.
    EXPECT_EQ(*events, QStringList("Error while executing report: invalid report All devices"));

    const QJsonObject failures[] = {
        {{"drop", true}},
        {{"status", 500}},
        {{"json", QJsonArray()}},
        // None of these says that no client fits.
        {{"json", QJsonObject{{"filter_results", 3}, {"values", QJsonArray()}}}},
        {{"json", QJsonObject{{"values", QJsonArray{QJsonObject{{"zephtor_id", 1}}}}}}},
    };
    // One executor serves all the failures, which shows that a failed query leaves it ready for
    // the next. Each has to end with an error text and not with an empty page, which would read as
    // "no client fits".
    for (const QJsonObject& failure : failures) {
        events->clear();
        companion.change(kExecute, failure);
        executor.executeReport(clientIds(), -1, "", true, true);
        ASSERT_TRUE(waitFor([&] { return events->size() == 3; }));
        EXPECT_EQ(events->mid(0, 2), QStringList({"running", "idle"}));
        EXPECT_NE(events->last(), "");
        EXPECT_FALSE(events->last().startsWith("page"));
    }

    // An executor may go while its query is under way.
    companion.change(kExecute, {{"delay", 0.2}});
    auto* shortLived = new QueryExecutor(&client);
    const auto silence = watch(*shortLived);
    shortLived->executeReport(clientIds(), -1, "", true, true);
    delete shortLived;
    events->clear();
    // Started after the deleted executor's query and with the same delay, this one gives the
    // abandoned answer time to come in. It must not reach the other list, which stays at
    // "running".
    executor.executeReport(clientIds(), -1, "", true, true);
    ASSERT_TRUE(waitFor([&] { return events->size() == 3; }));
    EXPECT_EQ(*silence, QStringList("running"));
}

} // namespace
