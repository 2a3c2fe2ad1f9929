#include "adminserver/admin_metrics.h"

#include "admindb/directories/directory_servers.h"
#include "rest/json.h"
#include "runtime/clock.h"
#include "runtime/db/attempt.h"
#include "runtime/metrics.h"
#include "runtime/names/object_types.h"

void initAdminSystemMetrics(const ZT::DatabaseConnectionPtr& connection)
{
    if (!isMetricsStarted())
        return;
    updateDirectoryMetric(!DB_LDAPServer::getAll(connection).empty());
    updateClientCountMetrics(connection);
}

void updateDirectoryMetric(bool isServerConfigured)
{
    if (!isMetricsStarted())
        return;
    Monitoring::Gauge("zephtor_system_configured",
                      "Whether or not the LDAP subsystem for auth/smart groups has been configured",
                      {{"system", "ldap_extract"}})
        .set(isServerConfigured ? 1 : 0);
}

void updateClientCountMetrics(const ZT::DatabaseConnectionPtr& connection)
{
    if (!isMetricsStarted())
        return;
    (void)ZT::attempt( // the next status counts again
        connection,
        [&] {
            ZT::DatabaseQuery query(connection, "SELECT count(*) FILTER (WHERE type = ?), "
                                                "count(*) FILTER (WHERE type IN (?, ?)), "
                                                "count(*) FILTER (WHERE type = ?) "
                                                "FROM admin.user_clone_group");
            query.bindValues(ItemType::Client, ItemType::IosClient, ItemType::EmmClient,
                             ItemType::ChromebookClient);
            query.next();
            int column = 0;
            for (const char* type : {"desktop", "mobile", "chromebook"})
                Monitoring::Gauge("zephtor_clients_total", "Number of Zephtor clients",
                                  {{"client_type", type}})
                    .set(double(query.valueLongLong(column++)));
        },
        "Cannot count the clients: %1");
}

void recordContentPackImport(const msg::Message& message)
{
    if (!isMetricsStarted())
        return;
    const QJsonObject body = jsonObjectFromBytes(message.data);
    const Monitoring::Labels pack{
        {"content_pack_identifier", fillText("%1 %2", body["content_pack_name"].toString(),
                                             body["content_pack_version"].toString())
                                        .toStdString()}};
    Monitoring::Counter("content_pack_analytics_count",
                        "Number of times a given content pack version has been installed", pack)
        .increment();
    Monitoring::Gauge("content_pack_analytics_date",
                      "Last time a given content pack version has been installed", pack)
        .set(double(currentTime()));
}
