#include "admindb/clients/client_upgrades.h"

#include "runtime/db/query.h"

namespace {

ClientPackage packageAt(const ZT::DatabaseQuery& row, int column)
{
    return {row.valueString(column), row.valueString(column + 1), row.valueString(column + 2)};
}

} // namespace

ClientUpgrades dbClientUpgradeInfo(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseQuery query(
        connection,
        "SELECT gc.zephtor_id, gdc.scheduled_for_upgrade, "
        "public_pkg.zephtor_client_version, public_pkg.zephtor_client_revision, "
        "public_pkg.zephtor_upgrader_version, "
        "custom_pkg.zephtor_client_version, custom_pkg.zephtor_client_revision, "
        "custom_pkg.zephtor_upgrader_version, "
        "beta_pkg.zephtor_client_version, beta_pkg.zephtor_client_revision, "
        "beta_pkg.zephtor_upgrader_version, "
        "gdc.upgrade_status, gdc.upgrade_failure_count, gc.state = 1 OR gc.deleted_from_admin "
        "FROM generic_genericclient gc "
        "JOIN generic_genericdesktopclient gdc ON gc.id = gdc.genericclient_ptr_id "
        "LEFT JOIN generic_clientavailablepackage public_pkg "
        "ON gdc.available_public_package_id = public_pkg.id "
        "LEFT JOIN generic_clientavailablepackage custom_pkg "
        "ON gdc.available_custom_package_id = custom_pkg.id "
        "LEFT JOIN generic_clientavailablepackage beta_pkg "
        "ON gdc.available_beta_package_id = beta_pkg.id");
    query.exec();
    ClientUpgrades upgrades;
    upgrades.reserve(size_t(query.size()));
    while (query.next())
        upgrades.try_emplace(query.valueULongLong(0),
                             ClientUpgradeInfo{query.valueInt(1), packageAt(query, 2),
                                               packageAt(query, 5), packageAt(query, 8),
                                               query.valueInt(11), query.valueInt(12),
                                               query.valueBool(13)});
    return upgrades;
}
