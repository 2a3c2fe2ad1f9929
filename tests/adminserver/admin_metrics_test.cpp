/*
 * Looks at the admin server's metrics in the text form that Prometheus reads. One test fills
 * tables and calls initAdminSystemMetrics, the other feeds messages to recordContentPackImport
 * under a clock it sets itself. Both then use shown to search the output of the registry they
 * share.
 */
#include "adminserver/admin_metrics.h"
#include "runtime/clock.h"
#include "runtime/metrics.h"
#include "support/database.h"

#include <prometheus/text_serializer.h>

#include <gtest/gtest.h>

namespace {

class AdminMetrics : public testing::Test {
protected:
    // Port 0 lets the system choose a free one, so runs side by side don't collide.
    static void SetUpTestSuite() { startMetricsExposer("127.0.0.1:0", "zephtor_admin"); }

    // The value of a metric as "/metrics" shows it; empty when it isn't there.
    static std::string shown(const std::string& name, const std::string& label)
    {
        const std::string text =
            prometheus::TextSerializer().Serialize(metricsRegistry()->Collect());
        // A line reads like name{label="x"} 3, from which 3 is returned. The brace added to the
        // name keeps longer names with the same beginning from matching.
        for (const QString& line : QString::fromStdString(text).split('\n')) {
            if (line.startsWith(QString::fromStdString(name + "{")) &&
                line.contains(QString::fromStdString(label)))
                return line.section("} ", 1).toStdString();
        }
        return {};
    }

    TestDatabase database;
};

TEST_F(AdminMetrics, CountWhatTheDatabaseHolds)
{
    // An empty database must yield 0 and not a missing line, which shown would return as empty.
    initAdminSystemMetrics(database.connection());
    EXPECT_EQ(shown("zephtor_system_configured", "system=\"ldap_extract\""), "0");
    EXPECT_EQ(shown("zephtor_clients_total", "client_type=\"desktop\""), "0");

    // Type 13 counts as desktop, 24 and 38 as mobile and 35 as chromebook; the group of type 14 is
    // in none of them.
    database.run("INSERT INTO admin.user_clone_group (type, name) VALUES (13, 'a'), (13, 'b'), "
                 "(13, 'c'), (14, 'group'), (24, 'phone'), (38, 'tablet'), (35, 'book')");
    database.run("INSERT INTO admin.ldap_server (host) VALUES ('directory')");
    initAdminSystemMetrics(database.connection());
    EXPECT_EQ(shown("zephtor_system_configured", "system=\"ldap_extract\""), "1");
    EXPECT_EQ(shown("zephtor_clients_total", "client_type=\"desktop\""), "3");
    EXPECT_EQ(shown("zephtor_clients_total", "client_type=\"mobile\""), "2");
    EXPECT_EQ(shown("zephtor_clients_total", "client_type=\"chromebook\""), "1");
}

TEST_F(AdminMetrics, CountEachVersionOfAContentPack)
{
    const auto import = [](const QByteArray& body, qint64 time) {
        setCurrentTimeOverride(time);
        msg::Message message;
        message.data = body;
        recordContentPackImport(message);
    };
    import(R"({"content_pack_name": "Basics", "content_pack_version": "1.0"})", 1000);
    import(R"({"content_pack_name": "Basics", "content_pack_version": "1.0"})", 2000);
    import(R"({"content_pack_name": "Basics", "content_pack_version": "1.1"})", 3000);
    import("no JSON", 4000);
    setCurrentTimeOverride(0);
    // The count goes up with each import of the same version, and the date is that of the last,
    // here 2000. A body without JSON is counted too, under the lone space that otherwise parts
    // name and version.
    const struct {
        const char* pack;
        const char* count;
        const char* date;
    } cases[] = {{"Basics 1.0", "2", "2000"}, {"Basics 1.1", "1", "3000"}, {" ", "1", "4000"}};
    for (const auto& [pack, count, date] : cases) {
        const std::string label = std::string("content_pack_identifier=\"") + pack + "\"";
        EXPECT_EQ(shown("content_pack_analytics_count", label), count) << pack;
        EXPECT_EQ(shown("content_pack_analytics_date", label), date) << pack;
    }
}

} // namespace
