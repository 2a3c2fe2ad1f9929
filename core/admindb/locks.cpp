#include "admindb/locks.h"

#include "runtime/db/query.h"

namespace {

void lockRows(const ZT::DatabaseConnectionPtr& connection, const char* table, const char* column,
              const std::vector<qint64>& ids)
{
    if (ids.empty())
        return;
    // Counted, so that no row travels.
    ZT::DatabaseQuery query(connection, fillText("SELECT count(*) FROM (SELECT FROM admin.%1 "
                                                 "WHERE %2 = ANY(?::bigint[]) ORDER BY %2, id "
                                                 "FOR NO KEY UPDATE) locked",
                                                 table, column));
    query.addBindValue(ZT::idArray(ids));
    query.exec();
}

} // namespace

void lockItemRows(const ZT::DatabaseConnectionPtr& connection, const std::vector<qint64>& items)
{
    lockRows(connection, "user_clone_group", "id", items);
}

void lockClientRows(const ZT::DatabaseConnectionPtr& connection, const std::vector<qint64>& clients)
{
    lockRows(connection, "user", "ucg_id", clients);
}
