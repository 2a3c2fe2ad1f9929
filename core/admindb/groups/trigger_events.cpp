#include "admindb/groups/trigger_events.h"

#include "runtime/db/query.h"

namespace {

constexpr char kNotOfDirectory[] =
    "table_name != 'ldap_extract' AND change_type != 'auth_extracted'";

bool exists(const ZT::DatabaseConnectionPtr& connection, const char* condition)
{
    return ZT::DatabaseQuery(
               connection,
               fillText("SELECT EXISTS (SELECT FROM admin.admin_trigger_event WHERE %1)",
                        condition))
        .scalarBool();
}

} // namespace

bool dbAnyTriggerEventExists(const ZT::DatabaseConnectionPtr& connection)
{
    return exists(connection, "TRUE");
}

bool dbTriggerEventsExist(const ZT::DatabaseConnectionPtr& connection)
{
    return exists(connection, kNotOfDirectory);
}

std::vector<ucgid_t> dbTakeTriggerEvents(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseQuery query(
        connection,
        fillText("WITH taken AS (DELETE FROM admin.admin_trigger_event "
                 "  WHERE (table_name, primary_key) IN (SELECT table_name, primary_key "
                 "    FROM admin.admin_trigger_event WHERE %1 FOR UPDATE SKIP LOCKED) "
                 "  RETURNING *) "
                 "SELECT primary_key FROM taken "
                 "WHERE change_type = 'insert' AND table_name = 'user_clone_group' ORDER BY 1",
                 kNotOfDirectory));
    std::vector<ucgid_t> added;
    while (query.next())
        added.push_back(query.valueULongLong(0));
    return added;
}

bool dbLdapExtractInsertEventExists(const ZT::DatabaseConnectionPtr& connection)
{
    return exists(connection, "table_name = 'ldap_extract' AND change_type = 'insert'");
}

bool wasLDAPAuthServerExtracted(const ZT::DatabaseConnectionPtr& connection)
{
    const bool was =
        exists(connection, "table_name = 'ldap_extract' AND change_type = 'auth_extracted'");
    logMessage(kLogTrace, "[%1] admin_trigger_event for ldap_extract+auth_extracted: %2", __func__,
               int(was));
    return was;
}

void dbDeleteLdapExtractTriggerEvents(const ZT::DatabaseConnectionPtr& connection, bool ofExtract,
                                      bool ofLoginServer)
{
    if (!ofExtract && !ofLoginServer)
        return;
    ZT::DatabaseQuery query(
        connection, "DELETE FROM admin.admin_trigger_event WHERE table_name = 'ldap_extract' "
                    "AND (change_type = 'insert' AND ?::boolean "
                    "OR change_type = 'auth_extracted' AND ?::boolean)");
    query.bindValues(ofExtract, ofLoginServer);
    query.exec();
}
