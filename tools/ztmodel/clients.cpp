/*
 * Changes rows of the client tree by SQL: each function passes its statement and values to run(),
 * and the date columns are set by the database's own clock.
 */
#include "clients.h"

#include "runtime/db/query.h"
#include "runtime/values.h"

namespace {

// Values are bound in the order of the question marks, so arguments must follow the statement.
template <typename... Values>
void run(const ZT::DatabaseConnectionPtr& connection, const char* statement,
         const Values&... values)
{
    ZT::DatabaseQuery query(connection, statement);
    query.bindValues(values...);
    query.exec();
}

} // namespace

void renameClient(const ZT::DatabaseConnectionPtr& connection, ucgid_t id, const QString& name)
{
    run(connection,
        "UPDATE admin.user_clone_group SET name = ?, date_modified = extract(epoch from now()) "
        "WHERE id = ?",
        name, id);
}

void moveClient(const ZT::DatabaseConnectionPtr& connection, ucgid_t id, ucgid_t group)
{
    run(connection,
        "UPDATE admin.user_clone_group SET parent_id = ?, "
        "date_modified = extract(epoch from now()) WHERE id = ?",
        nullableIdVariant(group), id);
}

void deleteClient(const ZT::DatabaseConnectionPtr& connection, ucgid_t id)
{
    // Associations go first: the subquery finds the client and its clones through rows that the
    // next statement removes.
    run(connection,
        "DELETE FROM admin.association WHERE user_group_id IN "
        "(SELECT id FROM admin.user_clone_group WHERE id = ? OR original_id = ?)",
        id, id);
    run(connection, "DELETE FROM admin.user_clone_group WHERE id = ? OR original_id = ?", id, id);
}
