#include "tables.h"

#include "runtime/db/query.h"
#include "runtime/names/object_types.h"
#include "runtime/names/setting_keys.h"

namespace {

constexpr char kClients[] = R"(
UPDATE admin.user u
SET new_user_flag = 0, name = i.name, comment = i.comment, state = i.state,
    management_mode = i.management_mode,
    prior_name = CASE WHEN u.name::text = i.name THEN u.prior_name ELSE u.name::text END
FROM (SELECT id, coalesce(name, '') AS name, coalesce(comment, '') AS comment, state,
             management_mode FROM admin.user_clone_group) i
WHERE i.id = u.ucg_id AND (u.new_user_flag, u.name::text, u.comment, u.state, u.management_mode)
                          <> (0, i.name, i.comment, i.state, i.management_mode);
DELETE FROM admin.user u
WHERE ucg_id <> 0 AND NOT EXISTS (SELECT FROM admin.user_clone_group WHERE id = u.ucg_id))";

constexpr char kMobileDevices[] = R"(
UPDATE admin.mobile_user m SET name = i.name, comment = i.comment FROM admin.user_clone_group i
WHERE i.id = m.ucg_id AND i.type IN (%1, %2)
      AND (m.name, m.comment) IS DISTINCT FROM (i.name, i.comment);
INSERT INTO admin.mobile_user (ucg_id, unique_machine_id, name, comment, type)
SELECT i.id, info.udid, i.name, i.comment, i.type
FROM admin.user_clone_group i LEFT JOIN admin.mobile_client_info info ON info.ucg_id = i.id
WHERE i.type IN (%1, %2) AND NOT EXISTS (SELECT FROM admin.mobile_user WHERE ucg_id = i.id);
DELETE FROM admin.mobile_user m
WHERE ucg_id <> 0 AND NOT EXISTS (SELECT FROM admin.user_clone_group WHERE id = m.ucg_id))";

// The members of a smart group go with its row.
constexpr char kSmartFilters[] = R"(
DELETE FROM admin.smart_filter_copy WHERE id NOT IN (SELECT id FROM admin.smart_filter);
INSERT INTO admin.smart_filter_copy (id, ucg_id, filter_data, fast_evaluation)
SELECT id, ucg_id, filter_data, fast_evaluation FROM admin.smart_filter
ON CONFLICT (id) DO UPDATE SET ucg_id = EXCLUDED.ucg_id, filter_data = EXCLUDED.filter_data,
                               fast_evaluation = EXCLUDED.fast_evaluation)";

constexpr char kSettings[] = R"(
DELETE FROM public.ios_preferences WHERE key IN ('%1', '%2', '%3');
INSERT INTO public.ios_preferences (key, value)
SELECT * FROM (VALUES
    ('%1', (SELECT auto_add_new_clients::text FROM admin.preferences)),
    ('%2', (SELECT ios_add_new_device::text FROM admin.preferences)),
    ('%3', (SELECT nullif(value, '0') FROM public.ios_preferences WHERE key = '%4'))) s (key, value)
WHERE value IS NOT NULL)";

} // namespace

void publishTables(const ZT::DatabaseConnectionPtr& connection)
{
    using namespace setting_keys;
    connection->execute(kClients);
    connection->execute(fillText(kMobileDevices, ItemType::IosClient, ItemType::EmmClient));
    connection->execute(kSmartFilters);
    connection->execute(
        fillText(kSettings, kCommittedAutoAddNewDesktopClients, kCommittedAutoAddNewMobileClients,
                 kCommittedAutoConflictResolutionType, kAutoConflictResolutionType));
}
