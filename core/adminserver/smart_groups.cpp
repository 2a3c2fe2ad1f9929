#include "adminserver/smart_groups.h"

#include "admindb/clients/user_names.h"
#include "admindb/settings/preferences.h"
#include "adminserver/admin_timer.h"
#include "messaging/messaging_controller.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/transaction.h"
#include "runtime/names/nats_subjects.h"
#include "smartgroups/admin_rebuild.h"
#include "smartgroups/changes/ios_digest.h"

namespace {

int storedRefreshPeriod()
{
    const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
    ZT::DatabaseTransaction transaction(QStringLiteral("ADM, process startup"), connection);
    const gpb_server::Preferences preferences = DB_Preferences::getPreferences(connection, true);
    transaction.commit();
    return preferences.mdm().smart_group_inventory_refresh_period();
}

} // namespace

SmartFilterRebuild& smartFilterRebuild()
{
    // Never destroyed: at exit a thread may still run.
    static auto* const rebuild = new SmartFilterRebuild(
        {.inquirer = IntegratedInventoryInquirer::instance(),
         .userNames = AuthUsernamesCache::instance(),
         .takeDeviceListChanged =
             [] { return ZT::IOSExpressionDataRetrieval::instance().takeDeviceListChanged(); },
         .completion =
             [] { scheduleSingleRequest(gpb_server::ZTS_EXECUTE_SMART_FILTER_REBUILD_RESULTS); }});
    return *rebuild;
}

bool isSmartGroupRebuildPending()
{
    return smartFilterRebuild().isPending();
}

void startSmartGroups(msg::nats::MessagingController& controller)
{
    SmartFilterRebuild& rebuild = smartFilterRebuild();
    AuthUsernamesCache::instance().follow(controller, nats_subjects::kMdmAuthUsernameChanged);
    LDAPUsersCache::instance().follow(controller, nats_subjects::kMdmLdapUserChanged);
    msg::nats::subscribe(controller, {{}, {}, nats_subjects::kServerServerFilterDataChanged},
                         &AdminTimer::instance(),
                         [&rebuild](const msg::Message&) { rebuild.markFilterDataChanged(); });
    // Notices got lost while there was no connection.
    QObject::connect(&controller, &msg::nats::MessagingController::connected,
                     &AdminTimer::instance(), [&rebuild] { rebuild.markFilterDataChanged(); });
    IntegratedInventoryInquirer::instance().setRefreshPeriod(storedRefreshPeriod());
    QObject::connect(&ZT::IOSExpressionDataRetrieval::instance(),
                     &ZT::IOSExpressionDataRetrieval::newDeviceList, &AdminTimer::instance(), [] {
                         scheduleSingleRequest(gpb_server::ZTS_ADD_AUTO_ENROLL_EVAL_SMART_GROUPS);
                     });
}

void stopSmartGroups()
{
    emit ZT::IOSExpressionDataRetrieval::instance().stopTimerRequested();
    smartFilterRebuild().releasePendingSmartFilterTask();
}
