/*
 * Stores the levels of administrators and works out which level counts. Table and column names
 * follow from the key's type and are put into the statement texts, while ids, administrators and
 * levels to store are bound as values. One group of functions reads and writes rows as they are
 * stored. For the inherited level, levelsIn builds a relation that dbHighestAdminLevel and
 * dbFilesetsAboveLevel select from, and dbHiddenFromAdmins applies the same rule in memory, so a
 * change of the rule has to be made in both places.
 */
#include "admindb/access/permissions.h"

#include "admindb/fresh_plans.h"
#include "runtime/db/query.h"
#include "runtime/names/object_types.h"
#include "runtime/text/text_forms.h"

#include <algorithm>
#include <limits>

namespace {

// Where the levels of a type are stored. Both texts go into statements as they are, so they have
// to be literals. A null name marks a type that has no levels, and the functions that take a type
// from outside test for it before they build a statement.
struct PermissionTable {
    const char* name = nullptr;
    const char* column = nullptr;
};

PermissionTable adminPermissionTable(quint32 keyType)
{
    switch (keyType) {
    case KeyType::Device:
        return {"admin_ucg_permissions", "ucg_id"};
    case KeyType::Fileset:
    case KeyType::FilesetGroup:
        return {"admin_fileset_permissions", "fileset_or_group_id"};
    default:
        return {};
    }
}

// Every type but Device and Fileset falls through to the fileset groups, so the type must have
// been checked before.
const char* treeOf(quint32 keyType)
{
    if (keyType == KeyType::Device)
        return "user_clone_group";
    return keyType == KeyType::Fileset ? "fileset" : "fileset_clone_group";
}

// What lies below a group, and the group itself. Found by the group's own path, which the index is
// made for; the top of the filesets' tree is no row.
QString inSubtree(quint32 keyType)
{
    // The operator <@ also matches the path itself, which is how the group is included. Filesets
    // too are sought by the path of a group, hence the change of type. An item 5 without a row is
    // taken as the path "5", so what lies below it is still found. Whoever uses the text must bind
    // :item.
    return fillText("path <@ coalesce((SELECT path FROM admin.%1 WHERE id = :item), "
                    ":item::bigint::text::ltree)",
                    treeOf(keyType == KeyType::Device ? keyType : KeyType::FilesetGroup));
}

// An empty array makes the first half true, so that the rows of all administrators match. A
// statement that contains this text must bind :admins, even when the set is empty.
constexpr char kOfAdmins[] =
    "(cardinality(:admins::bigint[]) = 0 OR admin_id = ANY(:admins::bigint[]))";

// One level of one administrator, on an item or from there down.
struct LevelChange {
    const ZT::DatabaseConnectionPtr& connection;
    quint64 item;
    quint32 adminId;
    int level;

    // Picks the rows once in "data", which feeds both the insert and the final SELECT, so
    // `written` gets just the things whose level was set. PostgreSQL carries out the insert
    // although nothing reads "ins". Results are appended, which lets a second call for filesets
    // add to those of the groups.
    void write(quint32 keyType, bool withSubtree, std::vector<NamedObject>& written) const
    {
        const bool isItem = keyType == KeyType::Device;
        const PermissionTable table = adminPermissionTable(keyType);
        // In the order of the ids: two administrators who do this at once don't lock each other
        // out.
        ZT::DatabaseQuery query(
            connection,
            fillText("WITH data AS (SELECT id, name, comment, parent_id%1 FROM admin.%2 WHERE %3), "
                     "ins AS (INSERT INTO admin.%4 (admin_id, %5, permissions) "
                     "SELECT :admin::bigint, id, :level::integer FROM data ORDER BY id "
                     "ON CONFLICT (admin_id, %5) DO UPDATE SET permissions = EXCLUDED.permissions) "
                     "%6 ORDER BY 1",
                     isItem ? ", original_id" : "", treeOf(keyType),
                     withSubtree ? inSubtree(keyType) : QStringLiteral("id = :item"), table.name,
                     table.column,
                     isItem ? "SELECT data.id, COALESCE(data.name, orig.name), "
                              "COALESCE(data.comment, orig.comment), data.parent_id FROM data "
                              "LEFT JOIN admin.user_clone_group orig ON orig.id = data.original_id"
                            : "SELECT * FROM data"));
        query.bindValue(":item", item);
        query.bindValue(":admin", adminId);
        query.bindValue(":level", level);
        // The parent is column 3 in both forms. For filesets SELECT * depends on the column order
        // of "data", and original_id is put last for items so that the first four columns stay the
        // same.
        const quint32 parentType = isItem ? KeyType::Device : KeyType::FilesetGroup;
        while (query.next())
            written.push_back({{keyType, query.valueULongLong(0)},
                               {parentType, query.valueULongLong(3)},
                               query.valueStdString(1),
                               query.valueStdString(2)});
    }

    // Deletes this administrator's rows on what lies below the item, but not the item's own, which
    // write has just set. A row left there would win over the inherited level: with group 5 Hidden
    // and a stored Full on item 9 inside it, item 9 would stay visible.
    void removeBelow(quint32 keyType) const
    {
        const PermissionTable table = adminPermissionTable(keyType);
        ZT::DatabaseQuery query(
            connection, fillText("DELETE FROM admin.%1 WHERE admin_id = :admin AND %2 IN "
                                 "(SELECT id FROM admin.%3 WHERE %4 AND id <> :item)",
                                 table.name, table.column, treeOf(keyType), inSubtree(keyType)));
        query.bindValue(":item", item);
        query.bindValue(":admin", adminId);
        query.exec();
    }
};

struct LevelTree {
    const char* things; // a relation with id, original_id and path
    PermissionTable levels;
};

// The two trees offer the same columns, so levelsIn needs no cases. Filesets have no originals,
// hence the NULL, and they come in one relation with their groups because both keep their levels
// in one table.
const LevelTree kItemTree{"admin.user_clone_group", adminPermissionTable(KeyType::Device)};
const LevelTree kFilesetTree{"(SELECT id, NULL::bigint AS original_id, path FROM admin.fileset "
                             "UNION ALL SELECT id, NULL, path FROM admin.fileset_clone_group)",
                             adminPermissionTable(KeyType::Fileset)};

// The rule, but for clones: a relation with the id, the original and the level of each thing. The
// stored levels are looked up one by one, since a join with all that an administrator has can take
// half a minute.
QString levelsIn(const LevelTree& tree)
{
    // `id` is an SQL expression, not a value. The minimum over no rows is NULL, and that is what
    // sends the coalesce below on to the groups above.
    const auto stored = [&](const char* id) {
        return fillText("(SELECT min(permissions) FROM admin.%1 WHERE %2 = %3 AND %4)",
                        tree.levels.name, tree.levels.column, id, kOfAdmins);
    };
    // Splits the path into ids with their depth, looks up the level of each, drops those that are
    // neither Full nor Hidden and takes the deepest that remains. For path 1.5.9 with 1 Hidden, 5
    // Read and 9 without a row, 5 is passed over and 9 becomes Hidden. If nothing remains, the
    // last argument of the coalesce gives Full. The text contains kOfAdmins, so :admins must be
    // bound.
    return fillText("(SELECT thing.id, thing.original_id, coalesce(%1, (SELECT level "
                    "FROM unnest(string_to_array(thing.path::text, '.')::bigint[]) "
                    "WITH ORDINALITY AS above(id, depth), LATERAL (SELECT %2 AS level) l "
                    "WHERE level IN (%3, %4) ORDER BY depth DESC LIMIT 1), %3) AS level "
                    "FROM %5 thing) levels",
                    stored("thing.id"), stored("above.id"), int(AdminPermissionLevel::Full),
                    int(AdminPermissionLevel::Hidden), tree.things);
}

LevelsById readLevels(ZT::DatabaseQuery& query)
{
    LevelsById levels;
    // The statement has to run before size() can tell how many rows to reserve for.
    query.exec();
    levels.reserve(size_t(query.size()));
    while (query.next())
        levels.emplace(query.valueULongLong(0), query.valueInt(1));
    return levels;
}

} // namespace

std::vector<NamedObject> dbObjectsSetAdminPermissions(const ZT::DatabaseConnectionPtr& connection,
                                                      const ObjectKey& item, quint32 adminId,
                                                      int level, bool recursive)
{
    std::vector<NamedObject> written;
    // A number beyond bigint would wrap to a negative one, so it is turned away here and nothing
    // is written.
    if (!adminPermissionTable(item.type).name ||
        item.id > quint64(std::numeric_limits<qint64>::max()))
        return written;
    const bool hides = level == AdminPermissionLevel::Hidden;
    // Hidden needs no rows further down, since they inherit it, and a fileset has nothing below
    // it. In both cases `recursive` is ignored.
    const bool withSubtree = recursive && !hides && item.type != KeyType::Fileset;
    const LevelChange change{connection, item.id, adminId, level};
    ZT::logFailure(
        [&] {
            change.write(item.type, withSubtree, written);
            // Groups and filesets are in separate tables, so a group's subtree takes a second
            // statement. Running it after the groups gives the order of the result.
            if (item.type == KeyType::FilesetGroup && withSubtree)
                change.write(KeyType::Fileset, true, written);
            // The top of the filesets' tree is no row: nothing would stand for the rows that go.
            if (!hides || item.type == KeyType::Fileset || written.empty())
                return;
            change.removeBelow(item.type);
            if (item.type == KeyType::FilesetGroup)
                change.removeBelow(KeyType::Fileset);
        },
        "%1: unable to insert or update admin item permissions with adminID %2, itemID %3, "
        "permissions %4, reason = %5",
        __func__, adminId, permissionToString(item), level);
    return written;
}

// Copies one row for each administrator who has one on the parent: with Read for administrator 2
// and Hidden for 4, the item gets two rows. A level already stored for the same administrator is
// overwritten. The item must have been inserted before, as its id is taken from its row.
void dbUserInheritParentAdminPermissions(const ZT::DatabaseConnectionPtr& connection,
                                         ucgid_t newItem, ucgid_t parent)
{
    if (parent == 0)
        return;
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection,
                "INSERT INTO admin.admin_ucg_permissions (admin_id, ucg_id, permissions) "
                "SELECT p.admin_id, i.id, p.permissions "
                "FROM admin.user_clone_group i, admin.admin_ucg_permissions p "
                "WHERE i.id = ? AND p.ucg_id = ? "
                "ON CONFLICT (admin_id, ucg_id) DO UPDATE SET permissions = EXCLUDED.permissions");
            query.bindValues(newItem, parent);
            query.exec();
        },
        "%1: unable to select admin_ucg_permissions where itemID = %2, reason = %3", __func__,
        newItem);
}

// Takes the parent from each item's stored parent_id, so the items must already be in the tree.
// The statement reads the levels as they were when it began: an item whose parent is in the same
// list would miss the rows that the parent gets here.
void dbUsersInheritParentAdminPermissions(const ZT::DatabaseConnectionPtr& connection,
                                          const std::vector<ucgid_t>& newItems)
{
    if (newItems.empty())
        return;
    ZT::logFailure(
        [&] {
            checkByFreshPlans(connection, newItems.size());
            ZT::DatabaseQuery query(
                connection,
                "INSERT INTO admin.admin_ucg_permissions (admin_id, ucg_id, permissions) "
                "SELECT p.admin_id, i.id, p.permissions FROM admin.user_clone_group i "
                "JOIN admin.admin_ucg_permissions p ON p.ucg_id = i.parent_id "
                "WHERE i.id = ANY(?::bigint[]) "
                "ON CONFLICT (admin_id, ucg_id) DO UPDATE SET permissions = EXCLUDED.permissions");
            query.addBindValue(ZT::idArray(newItems));
            query.exec();
        },
        "%1: unable to copy admin_ucg_permissions to %2 items, reason = %3", __func__,
        newItems.size());
}

int dbObjectsGetAdminItemPermissions(const ZT::DatabaseConnectionPtr& connection,
                                     const ObjectKey& item, const AdminIds& admins)
{
    // One id gives at most one entry. None means that no row is stored, or that the type has no
    // levels, and either counts as Full. Groups above the item are not looked at.
    const LevelsById levels =
        dbObjectsGetAdminItemPermissions(connection, item.type, {item.id}, admins);
    return levels.empty() ? int(AdminPermissionLevel::Full) : levels.begin()->second;
}

LevelsById dbObjectsGetAdminItemPermissions(const ZT::DatabaseConnectionPtr& connection,
                                            quint32 keyType, const std::vector<quint64>& ids,
                                            const AdminIds& admins)
{
    const PermissionTable table = adminPermissionTable(keyType);
    // The test for empty ids also protects ids.front() below, which is evaluated with the other
    // arguments of the log text even when nothing fails.
    if (!table.name || ids.empty())
        return {};
    return ZT::logFailure(
        [&] {
            // An item can have a row for each of the administrators. With Read for one and Change
            // for another the minimum gives 1, the level that grants more.
            ZT::DatabaseQuery query(connection,
                                    fillText("SELECT %2, min(permissions) FROM admin.%1 "
                                             "WHERE %2 = ANY(:ids::bigint[]) AND %3 GROUP BY 1",
                                             table.name, table.column, kOfAdmins));
            query.bindValue(":ids", ZT::idArray(std::vector<qint64>(ids.begin(), ids.end())));
            query.bindValue(":admins", ZT::idArray(admins));
            return readLevels(query);
        },
        "%1: unable to select %2 where adminID = %3, %4 = %5, reason = %6", __func__, table.name,
        joinNumbers(admins, ", "), table.column, permissionToString({keyType, ids.front()}));
}

// Only things with a stored row are in the map. A missing id says nothing about its level, which
// may come from a group above.
LevelsById dbObjectsGetPermissionsMapForAdmins(const ZT::DatabaseConnectionPtr& connection,
                                               const AdminIds& admins, quint32 keyType)
{
    const PermissionTable table = adminPermissionTable(keyType);
    if (!table.name)
        return {};
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection,
                fillText("SELECT %2, min(permissions) FROM admin.%1 WHERE %3 GROUP BY 1",
                         table.name, table.column, kOfAdmins));
            query.bindValue(":admins", ZT::idArray(admins));
            return readLevels(query);
        },
        "[%1]: unable to select all Admin Permissions where adminID = %2 reason = %3", __func__,
        joinNumbers(admins, ", "));
}

int dbHighestAdminLevel(const ZT::DatabaseConnectionPtr& connection,
                        const std::vector<ObjectKey>& things, const AdminIds& admins)
{
    // Signed: a number beyond bigint names nothing, and is no reason for the statement to fail.
    std::unordered_map<quint32, std::vector<qint64>> ids;
    // Groups are filed under Fileset because kFilesetTree holds both, and one lookup by id finds
    // whichever it is.
    for (const ObjectKey& thing : things)
        ids[thing.type == KeyType::FilesetGroup ? quint32(KeyType::Fileset) : thing.type].push_back(
            qint64(thing.id));
    // Full is the lowest of the named levels, so the maximum starts there and things that aren't
    // found leave it alone.
    int highest = AdminPermissionLevel::Full;

    if (ids.contains(KeyType::Fileset) || ids.contains(KeyType::FilesetRevision) ||
        ids.contains(KeyType::File)) {
        ZT::DatabaseQuery query(
            connection,
            QStringLiteral("SELECT max(level) FROM ") + levelsIn(kFilesetTree) +
                QStringLiteral(" WHERE id = ANY(ARRAY("
                               "SELECT unnest(:filesets::bigint[]) "
                               "UNION SELECT fileset_id FROM admin.fileset_revision"
                               "      WHERE id = ANY(:revisions::bigint[]) "
                               "UNION SELECT r.fileset_id FROM admin.file f"
                               "      JOIN admin.fileset_revision r ON r.id = f.fileset_revision_id"
                               "      WHERE f.id = ANY(:files::bigint[])))"));
        // The index operator creates an empty list for a type that wasn't asked for, so all three
        // arrays can be bound. Revisions and files are turned into their filesets inside the
        // statement.
        query.bindValue(":filesets", ZT::idArray(ids[KeyType::Fileset]));
        query.bindValue(":revisions", ZT::idArray(ids[KeyType::FilesetRevision]));
        query.bindValue(":files", ZT::idArray(ids[KeyType::File]));
        query.bindValue(":admins", ZT::idArray(admins));
        if (query.next())
            highest = std::max(highest, query.valueInt(0));
    }

    // A second round only for clones, which lead to their originals.
    std::vector<qint64>& items = ids[KeyType::Device];
    // Holds the originals already queued. One shared by many clones is read once, and a circle of
    // originals comes to an end.
    std::unordered_set<qint64> seen;
    // Each round reads the levels of the items and collects their originals for the next. Clone 20
    // with Full and original 8 with Hidden gives 0 in the first round and 3 in the second, so the
    // result is 3.
    while (!items.empty() || !ids[KeyType::Association].empty()) {
        ZT::DatabaseQuery query(
            connection, QStringLiteral("SELECT level, original_id FROM ") + levelsIn(kItemTree) +
                            QStringLiteral(" WHERE id = ANY(ARRAY("
                                           "SELECT unnest(:items::bigint[]) "
                                           "UNION SELECT user_group_id FROM admin.association"
                                           "      WHERE id = ANY(:associations::bigint[])))"));
        query.bindValue(":items", ZT::idArray(items));
        query.bindValue(":associations", ZT::idArray(ids[KeyType::Association]));
        query.bindValue(":admins", ZT::idArray(admins));
        // Both lists are emptied once they are bound. `items` is then filled anew with originals,
        // while associations take part in the first round only; left in place, they would keep the
        // loop going forever.
        items.clear();
        ids[KeyType::Association].clear();
        while (query.next()) {
            highest = std::max(highest, query.valueInt(0));
            const qint64 original = query.valueLongLong(1);
            if (original != 0 && seen.insert(original).second)
                items.push_back(original);
        }
    }
    return highest;
}

// The comparison is strict: for Change the result holds what is Read or Hidden. Levels are worked
// out for the whole tree, so inherited ones count too.
IDSet dbFilesetsAboveLevel(const ZT::DatabaseConnectionPtr& connection, int level,
                           const AdminIds& admins)
{
    ZT::DatabaseQuery query(connection, QStringLiteral("SELECT id FROM ") + levelsIn(kFilesetTree) +
                                            QStringLiteral(" WHERE level > :level::integer"));
    query.bindValue(":level", level);
    query.bindValue(":admins", ZT::idArray(admins));
    IDSet filesets;
    while (query.next())
        filesets.insert(query.valueUInt(0));
    return filesets;
}

std::unordered_set<quint64> dbHiddenFromAdmins(const ZT::DatabaseConnectionPtr& connection,
                                               quint32 keyType, const AdminIds& admins)
{
    // The rule again, but here: for most of a large fleet the statement above takes seconds.
    const LevelsById stored = dbObjectsGetPermissionsMapForAdmins(connection, admins, keyType);
    std::unordered_set<quint64> hidden;
    for (const auto& [id, level] : stored) {
        if (level == AdminPermissionLevel::Hidden)
            hidden.insert(id);
    }
    // Hidden is inherited only from a stored Hidden, so without one the tree needn't be read.
    if (hidden.empty())
        return hidden;
    // Without the clones, which can be ten times as many.
    const QString withoutClones = fillText("(SELECT id, path FROM admin.user_clone_group "
                                           "WHERE type NOT IN (%1, %2))",
                                           int(ItemType::Clone), int(ItemType::GroupClone));
    // A clone with a Hidden row of its own is in the result all the same, since it comes from the
    // stored levels.
    ZT::DatabaseQuery things(
        connection, fillText("SELECT id, path::text FROM %1 thing",
                             keyType == KeyType::Device ? withoutClones : kFilesetTree.things));
    std::vector<quint64> below;
    while (things.next()) {
        const quint64 id = things.valueULongLong(0);
        // A thing's own level decides, whatever stands above it. If it is Hidden, it is in the set
        // already.
        if (stored.contains(id))
            continue;
        const QList<QByteArray> path = things.valueByteArray(1).split('.');
        // Goes from the end of the path upwards and stops at the first id stored as Full or
        // Hidden. With path 1.5.9, 1 Hidden and 5 Full, it stops at 5 and 9 stays visible; with 5
        // as Read it goes on to 1, and 9 is hidden.
        const auto nearest = std::find_if(path.rbegin(), path.rend(), [&](const QByteArray& above) {
            const auto level = stored.find(above.toULongLong());
            return level != stored.end() && (level->second == AdminPermissionLevel::Full ||
                                             level->second == AdminPermissionLevel::Hidden);
        });
        if (nearest != path.rend() && hidden.contains(nearest->toULongLong()))
            below.push_back(id);
    }
    hidden.insert(below.begin(), below.end());
    return hidden;
}

BlockedClonesByReason dbGetBlockedClonesByPermission(const ZT::DatabaseConnectionPtr& connection,
                                                     const QSet<ucgid_t>& items,
                                                     const AdminIds& admins)
{
    BlockedClonesByReason blocked;
    // No administrators means no blocks here, unlike in the functions that read levels, where it
    // means everybody.
    if (items.isEmpty() || admins.isEmpty())
        return blocked;
    ZT::logFailure(
        [&] {
            // The first half looks at the groups in the item's path, the second at the item
            // itself, with a stricter limit. For item 9 with path 1.5.9, Read on 5 blocks it by
            // the group, Read on 9 alone doesn't, and Hidden on 9 blocks it directly. A single
            // administrator is enough; the lowest level isn't sought. UNION merges the equal rows
            // that several groups or administrators give.
            ZT::DatabaseQuery query(connection, QStringLiteral(R"(
                SELECT i.id, :above::integer FROM admin.user_clone_group i
                JOIN admin.admin_ucg_permissions p
                  ON p.ucg_id = ANY(string_to_array(i.path::text, '.')::bigint[]) AND p.ucg_id <> i.id
                WHERE i.id = ANY(:items::bigint[]) AND p.admin_id = ANY(:admins::bigint[])
                  AND p.permissions >= :read
                UNION
                SELECT ucg_id, :itself::integer FROM admin.admin_ucg_permissions
                WHERE ucg_id = ANY(:items::bigint[]) AND admin_id = ANY(:admins::bigint[])
                  AND permissions > :read)"));
            query.bindValue(":items", ZT::idArray(std::vector<qint64>(items.begin(), items.end())));
            query.bindValue(":admins", ZT::idArray(admins));
            query.bindValue(":read", int(AdminPermissionLevel::Read));
            query.bindValue(":above", int(ParentGroupAccessBlock));
            query.bindValue(":itself", int(DirectAccessBlock));
            while (query.next())
                blocked[query.valueInt(1)].insert(query.valueULongLong(0));
        },
        "%1: query failed, reason = %2", __func__);
    return blocked;
}
