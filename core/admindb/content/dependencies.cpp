/*
 * Keeps the lists of what each fileset revision needs in admin.fileset_dependencies. The functions
 * for one revision read and replace the stored values as they are, with NULL for a dependency that
 * has no fixed revision. The other reads share one query that joins the needed fileset's default
 * revision and puts it where no fixed one is stored; they differ in the fifth column and the
 * condition that they hand in. Its rows end up either in maps by the depending revision or, for
 * consoles, as links in both directions.
 */
#include "admindb/content/dependencies.h"

#include "admindb/content/id_columns.h"
#include "runtime/db/transaction.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

namespace {

// The four columns of a FilesetDependencyRow, and one more.
ZT::DatabaseQuery selectResolved(const ZT::DatabaseConnectionPtr& connection, const char* column,
                                 const char* joinAndCondition)
{
    // A stored row (10, 5, NULL), where 7 is the default revision of fileset 5, comes out as 10,
    // 5, 7, true; with 6 in place of NULL it comes out as 10, 5, 6, false. The join on the default
    // is an inner one, so even a row with a fixed revision is dropped when the needed fileset has
    // no default. Both arguments become part of the SQL text: pass literals there, and bind values
    // to a question mark.
    return ZT::DatabaseQuery(
        connection,
        fillText("SELECT d.fileset_revision_id, d.fileset_dependency_id, "
                 "COALESCE(d.fileset_revision_dependency_id, standard.id), "
                 "d.fileset_revision_dependency_id IS NULL, %1 FROM admin.fileset_dependencies d "
                 "JOIN admin.fileset_revision standard "
                 "ON standard.fileset_id = d.fileset_dependency_id AND standard.is_default %2 "
                 "ORDER BY d.fileset_revision_id, d.dependency_order",
                 column, joinAndCondition));
}

// Depends on the column order of selectResolved and on the field order of FilesetDependencyRow; a
// change to one of them has to be made in the other as well.
FilesetDependencyRow dependencyAt(const ZT::DatabaseQuery& row)
{
    return {row.valueInt(0), row.valueInt(1), row.valueInt(2), row.valueBool(3)};
}

// The condition comes right after the join on the owner, so it is either empty, which gives all
// rows, or starts with WHERE. The values are bound in the order of its question marks.
template <typename... Values>
FilesetDependencyInfo readInfo(const ZT::DatabaseConnectionPtr& connection, const char* condition,
                               const Values&... values)
{
    const QByteArray join =
        QByteArray("JOIN admin.fileset_revision owner ON owner.id = d.fileset_revision_id ") +
        condition;
    ZT::DatabaseQuery row = selectResolved(connection, "owner.fileset_id", join.constData());
    row.bindValues(values...);
    FilesetDependencyInfo info;
    while (row.next()) {
        const quint32 dependent = row.valueUInt(0);
        const quint32 resolved = row.valueUInt(2);
        // Each row gives one link in each direction. If revision 10 of fileset 2 follows the
        // default revision 7 of fileset 5, dependents gets 7 with (2, 10), and dependencies gets
        // 10 with (5, 0). Fixed to revision 6, it would be 6 with (2, 10), and 10 with (5, 6). A
        // multimap keeps equal keys in the order of insertion, so the needs of a revision stay in
        // list order.
        info.dependents.insert({resolved, {row.valueUInt(4), dependent}});
        info.dependencies.insert({dependent, {row.valueUInt(1), row.valueBool(3) ? 0 : resolved}});
    }
    return info;
}

} // namespace

void dbFilesetGetRevisionDependencies(const ZT::DatabaseConnectionPtr& connection,
                                      gpb_server::FilesetDependencies& list)
{
    const quint32 revisionId = list.filesetandrevisionid().revisionid();
    // The message is question and answer in one: the revision was read from it above, and entries
    // that came along with it would otherwise mix with those from the database.
    list.clear_dependencies();
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(connection,
                                    "SELECT fileset_dependency_id, fileset_revision_dependency_id "
                                    "FROM admin.fileset_dependencies WHERE fileset_revision_id = ? "
                                    "ORDER BY dependency_order");
            query.addBindValue(revisionId);
            while (query.next()) {
                gpb_server::FilesetAndRevisionId& needed = *list.add_dependencies();
                needed.set_filesetid(query.valueUInt(0));
                needed.set_revisionid(query.valueUInt(1));
            }
        },
        "%1: unable to fetch dependencies for fileset revision %2, reason = %3", __func__,
        revisionId);
}

void dbFilesetSetRevisionDependencies(const ZT::DatabaseConnectionPtr& connection,
                                      const gpb_server::FilesetDependencies& list)
{
    const quint32 revisionId = list.filesetandrevisionid().revisionid();
    std::vector<quint32> filesets;
    std::vector<quint32> revisions;
    // The two vectors run in parallel, and the same position in both makes up one dependency. Each
    // pass has to add to both, for unnest pairs them by position.
    for (const gpb_server::FilesetAndRevisionId& needed : list.dependencies()) {
        filesets.push_back(needed.filesetid());
        revisions.push_back(needed.revisionid());
    }
    ZT::logFailure(
        [&] {
            // The list is replaced as a whole. Were the DELETE to take hold without the INSERT,
            // the revision would have lost its dependencies.
            ZT::DatabaseTransaction transaction({}, connection);
            changeRows(connection,
                       "DELETE FROM admin.fileset_dependencies WHERE fileset_revision_id = ?",
                       revisionId);
            // Ordinality counts from 1, while dependency_order starts at 0. Filesets 5 and 8 with
            // revisions 0 and 12 become (5, NULL, 0) and (8, 12, 1). An empty list inserts
            // nothing, which leaves the revision without dependencies.
            changeRows(connection,
                       "INSERT INTO admin.fileset_dependencies (fileset_revision_id, "
                       "fileset_dependency_id, fileset_revision_dependency_id, dependency_order) "
                       "SELECT ?::bigint, fileset, NULLIF(revision, 0), place - 1 "
                       "FROM unnest(?::bigint[], ?::bigint[]) "
                       "WITH ORDINALITY AS needed(fileset, revision, place)",
                       revisionId, ZT::idArray(filesets), ZT::idArray(revisions));
            transaction.commit();
        },
        "[%1] Error setting fileset dependencies for fileset revision %2, reason = %3", __func__,
        revisionId);
}

FilesetDependencyMap
dbFilesetsGetAllFilesetDependencies(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::logFailure(
        [&] {
            // Nothing reads the fifth column here, so NULL only fills its place. A revision
            // without dependencies gets no entry in the map.
            ZT::DatabaseQuery query = selectResolved(connection, "NULL", "");
            FilesetDependencyMap dependencies;
            while (query.next())
                dependencies[query.valueUInt(0)].append(dependencyAt(query));
            return dependencies;
        },
        "[%1] Error loading all filesets dependencies, reason = %2", __func__);
}

FilesetDependencyStatusMap
dbFilesetsGetFilesetDependenciesWithStatus(const ZT::DatabaseConnectionPtr& connection,
                                           ucgid_t clientId)
{
    if (clientId == 0)
        return {};
    return ZT::logFailure(
        [&] {
            // The status is looked up with the same COALESCE that yields the resolved revision. If
            // the two differed, a row would show the status of another revision than the one it
            // names.
            ZT::DatabaseQuery query =
                selectResolved(connection, "s.last_status",
                               "JOIN admin.user_status s ON s.fileset_revision_id = "
                               "COALESCE(d.fileset_revision_dependency_id, standard.id) "
                               "WHERE s.user_id = ?");
            query.addBindValue(clientId);
            FilesetDependencyStatusMap dependencies;
            while (query.next())
                dependencies[query.valueUInt(0)].push_back(
                    {dependencyAt(query), query.valueInt(4)});
            return dependencies;
        },
        "[%1] Error loading filesets dependencies for user %2, reason = %3", __func__, clientId);
}

FilesetDependencyInfo dbGetFilesetDependencyInfo(const ZT::DatabaseConnectionPtr& connection,
                                                 quint32 filesetId)
{
    return ZT::logFailure(
        [&] {
            // The first half of the condition finds what the fileset needs, the second who needs
            // it. A row found by either half still fills both maps, so each of them also holds
            // links whose key is a revision of another fileset.
            return readInfo(connection, "WHERE owner.fileset_id = ? OR d.fileset_dependency_id = ?",
                            filesetId, filesetId);
        },
        "[%1] unable to fetch dependency info for fileset %2: %3", __func__, filesetId);
}

FilesetDependencyInfo dbGetAllDependencyInfo(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::logFailure([&] { return readInfo(connection, ""); },
                          "[%1] unable to fetch fileset dependency info: %2", __func__);
}
