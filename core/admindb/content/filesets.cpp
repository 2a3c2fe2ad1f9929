#include "admindb/content/filesets.h"

#include "runtime/db/query.h"

namespace {

NamesById readNames(const ZT::DatabaseConnectionPtr& connection, const char* select)
{
    ZT::DatabaseQuery query(connection, QLatin1String(select));
    query.exec();
    NamesById names;
    names.reserve(size_t(query.size()));
    while (query.next())
        names.insert_or_assign(query.valueUInt(0), query.valueString(1));
    return names;
}

} // namespace

NamesById dbFilesetsGetNameHash(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::logFailure(
        [&] { return readNames(connection, "SELECT id, name FROM admin.fileset"); },
        "%1: unable to get all fileset hash[id] = name , reason = %2", __func__);
}

NamesById dbFilesetsGetRevisionNameHash(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::logFailure(
        [&] { return readNames(connection, "SELECT id, name FROM admin.fileset_revision"); },
        "%1: unable to get all fileset revision hash[id] = name , reason = %2", __func__);
}
