/*
 * Looks up what objects are called by reading the admin tables. For names and descriptions the
 * key's type first picks a SELECT, and a type without one ends the call with an empty result
 * before a statement is made. The functions that take a set of ids send it as one array, so one
 * statement serves any number of them, and an id without a row is simply absent from the map.
 */
#include "admindb/access/object_names.h"

#include "runtime/db/query.h"

namespace {

// A number beyond bigint names nothing, and is no reason for the statement to fail.
QString signedIdArray(const ObjectIds& ids)
{
    // The conversion to signed wraps: 18446744073709551615 is sent as -1, which PostgreSQL accepts
    // as a bigint.
    return ZT::idArray(std::vector<qint64>(ids.begin(), ids.end()));
}

// Each text must give id and name in this order and call its main table "o", since dbObjectNames
// appends a condition on o.id.
const char* namesOf(quint32 keyType)
{
    switch (keyType) {
    case KeyType::Device:
        return "SELECT o.id, coalesce(o.name, original.name) FROM admin.user_clone_group o "
               "LEFT JOIN admin.user_clone_group original ON original.id = o.original_id";
    case KeyType::Fileset:
        return "SELECT id, name FROM admin.fileset o";
    case KeyType::FilesetGroup:
        return "SELECT id, name FROM admin.fileset_clone_group o";
    case KeyType::File:
        return "SELECT id, name FROM admin.file o";
    case KeyType::Folder:
        return "SELECT id, name FROM admin.folder o";
    default:
        return nullptr;
    }
}

// All texts take one id and give parent, name, comment and serial in this order. Filesets fill the
// fourth column with '' so that dbNamedObject can read every type alike.
const char* descriptionOf(quint32 keyType)
{
    switch (keyType) {
    case KeyType::Device:
        return "SELECT o.parent_id, coalesce(o.name, original.name), "
               "coalesce(o.comment, original.comment), "
               "coalesce(o.serial_or_mac, original.serial_or_mac) FROM admin.user_clone_group o "
               "LEFT JOIN admin.user_clone_group original ON original.id = o.original_id "
               "WHERE o.id = ?";
    case KeyType::Fileset:
        return "SELECT parent_id, name, comment, '' FROM admin.fileset WHERE id = ?";
    case KeyType::FilesetGroup:
        return "SELECT parent_id, name, comment, '' FROM admin.fileset_clone_group WHERE id = ?";
    default:
        return nullptr;
    }
}

} // namespace

std::optional<NamedObject> dbNamedObject(const ZT::DatabaseConnectionPtr& connection,
                                         const ObjectKey& key)
{
    const char* const select = descriptionOf(key.type);
    if (!select)
        return {};
    ZT::DatabaseQuery query(connection, select);
    query.addBindValue(qint64(key.id));
    if (!query.next())
        return {};
    // The row holds only the parent's number. A fileset with parent_id 3 gets the parent
    // {FilesetGroup, 3}, as does a fileset group, while items lie under items.
    const quint32 parentType =
        key.type == KeyType::Device ? KeyType::Device : KeyType::FilesetGroup;
    return NamedObject{key,
                       {parentType, query.valueULongLong(0)},
                       query.valueStdString(1),
                       query.valueStdString(2),
                       query.valueStdString(3)};
}

ObjectNames dbObjectNames(const ZT::DatabaseConnectionPtr& connection, quint32 keyType,
                          const ObjectIds& ids)
{
    ObjectNames names;
    const char* const select = namesOf(keyType);
    // A null text must not reach fillText, and without ids there is nothing to ask.
    if (!select || ids.empty())
        return names;
    ZT::DatabaseQuery query(connection, fillText("%1 WHERE o.id = ANY(?::bigint[])", select));
    query.addBindValue(signedIdArray(ids));
    while (query.next())
        names.emplace(query.valueULongLong(0), query.valueStdString(1));
    return names;
}

RevisionNames dbRevisionNames(const ZT::DatabaseConnectionPtr& connection,
                              const ObjectIds& filesets)
{
    RevisionNames revisions;
    if (filesets.empty())
        return revisions;
    // Rows of different filesets come mixed, but the order by id still makes each fileset's own
    // list ascend. A fileset without revisions gets no entry.
    ZT::DatabaseQuery query(connection,
                            "SELECT fileset_id, id, name, is_default FROM admin.fileset_revision "
                            "WHERE fileset_id = ANY(?::bigint[]) ORDER BY id");
    query.addBindValue(signedIdArray(filesets));
    while (query.next())
        revisions[query.valueULongLong(0)].push_back(
            {query.valueUInt(1), query.valueStdString(2), query.valueBool(3)});
    return revisions;
}

std::optional<FileOwner> dbFileOwner(const ZT::DatabaseConnectionPtr& connection, quint32 file)
{
    ZT::DatabaseQuery query(connection,
                            "SELECT r.fileset_id, r.id FROM admin.file f "
                            "JOIN admin.fileset_revision r ON r.id = f.fileset_revision_id "
                            "WHERE f.id = ?");
    query.addBindValue(file);
    if (!query.next())
        return {};
    return FileOwner{query.valueUInt(0), query.valueUInt(1)};
}
