#include "admindb/groups/smart_filter.h"

#include "admindb/clients/items.h"
#include "runtime/db/query.h"
#include "runtime/values.h"

namespace {

ZT::DatabaseQuery statementFor(const DB_SmartFilter& filter,
                               const ZT::DatabaseConnectionPtr& connection, const QString& text)
{
    return ZT::DatabaseQuery(connection, fillText(text, smartFilterTableName(filter)));
}

ZT::DatabaseQuery selectFor(const DB_SmartFilter& filter,
                            const ZT::DatabaseConnectionPtr& connection, const char* rest)
{
    return statementFor(filter, connection,
                        QLatin1String("SELECT id, ucg_id, filter_data, fast_evaluation "
                                      "FROM admin.%1 ") +
                            QLatin1String(rest));
}

void readRow(const ZT::DatabaseQuery& row, DB_SmartFilter& filter)
{
    filter.id = row.valueUInt(0);
    filter.ucg_id = row.valueULongLong(1);
    filter.filter_data = row.valueByteArray(2);
    filter.fast_evaluation = row.valueBool(3);
}

} // namespace

const char* smartFilterTableName(const DB_SmartFilter& filter)
{
    return filter.useCopyTable ? "smart_filter_copy" : "smart_filter";
}

std::vector<DB_SmartFilter> DB_SmartFilter::getAll(const ZT::DatabaseConnectionPtr& connection,
                                                   bool useCopyTable)
{
    ZT::DatabaseQuery query = selectFor(DB_SmartFilter(useCopyTable), connection, "ORDER BY id");
    std::vector<DB_SmartFilter> filters;
    while (query.next())
        readRow(query, filters.emplace_back(useCopyTable));
    return filters;
}

int DB_SmartFilter::getFilterByUcgID(const ZT::DatabaseConnectionPtr& connection, ucgid_t group)
{
    id = 0;
    ucg_id = 0;
    filter_data.clear();
    return ZT::logFailure(
        [&] {
            // Of several the last one, as in an evaluation.
            ZT::DatabaseQuery query =
                selectFor(*this, connection, "WHERE ucg_id = ? ORDER BY id DESC LIMIT 1");
            query.addBindValue(nullableIdVariant(group));
            if (!query.next())
                return -1;
            readRow(query, *this);
            return 0;
        },
        "DB_SmartFilter::getFilterByUcgID: unable fetch smartFilter with ucgUD %1, reason = %2",
        group);
}

void DB_SmartFilter::upsert(const ZT::DatabaseConnectionPtr& connection)
{
    if (!dbUserCloneGroupExists(connection, ucg_id))
        throw ZT::DatabaseTextException(
            fillText("while updating a smart-filter with ID %1, the user/clone/group with ID %2 "
                     "could not be found - the write was aborted",
                     id, ucg_id));
    if (id != 0) {
        ZT::DatabaseQuery update = statementFor(
            *this, connection, "UPDATE admin.%1 SET ucg_id = ?, filter_data = ? WHERE id = ?");
        update.bindValues(ucg_id, filter_data, id);
        update.exec();
        return;
    }
    ZT::DatabaseQuery insert = statementFor(
        *this, connection, "INSERT INTO admin.%1 (ucg_id, filter_data) VALUES (?, ?) RETURNING id");
    insert.bindValues(ucg_id, filter_data);
    id = insert.scalarUInt();
}

int DB_SmartFilter::deleteFromDBByFilterID(const ZT::DatabaseConnectionPtr& connection,
                                           quint32 filterId) const
{
    if (useCopyTable) {
        logMessage(kLogFatal,
                   "Cannot call DB_SmartFilter::deleteFromDBByFilterID for the server database");
        return -1;
    }
    ZT::DatabaseQuery query = statementFor(*this, connection, "DELETE FROM admin.%1 WHERE id = ?");
    query.addBindValue(filterId);
    query.exec();
    return 0;
}
