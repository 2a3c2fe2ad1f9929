/*
 * Duplicates a fileset's rows in stages around the temporary table tt_originals, a snapshot of the
 * source's file rows with an id drawn for each copy. Noting the originals creates the table, the
 * check for changes compares it with the live rows, and the last step writes file rows from it,
 * using the map that the copying of the revisions returned. The table lives on one connection and
 * goes at commit, so all of these steps need the same connection and transaction, with the noting
 * first.
 */
#include "admindb/content/duplication.h"

#include "admindb/content/content_changes.h"
#include "admindb/content/filesets.h"
#include "admindb/content/id_columns.h"
#include "runtime/names/fileset_keys.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <ranges>

// The lock comes before the look at the rows: the other way round, another duplication could fill
// the target and commit between the two. The second query looks for anything that speaks against
// the target. Fileset 40 with the sole, empty revision 40 passes; a revision 41, or a file in
// revision 40, makes it fail.
bool dbClaimDuplicationTarget(const ZT::DatabaseConnectionPtr& connection, quint32 targetId)
{
    // An advisory lock that nobody ever waits for.
    return !selectIds(connection,
                      "SELECT 1 WHERE "
                      "pg_try_advisory_xact_lock('admin.fileset'::regclass::int, ?::int)",
                      targetId)
                .empty() &&
           selectIds(connection,
                     "SELECT r.id FROM admin.fileset_revision r WHERE fileset_id = ? AND (id <> "
                     "fileset_id OR EXISTS (SELECT FROM admin.file WHERE fileset_revision_id = "
                     "r.id)) LIMIT 1",
                     targetId)
               .empty();
}

gpb_server::DuplicateFilesetFileInfoList
dbFilesNoteOriginals(const ZT::DatabaseConnectionPtr& connection, const DB_Fileset& source)
{
    const QString revisionIds =
        ZT::idArray(source.revisions | std::views::transform(&DB_FilesetRevision::id));
    // First, so that the files of a folder that is being deleted right now aren't noted.
    selectIds(connection,
              "SELECT id FROM admin.folder WHERE id IN (SELECT parent_id FROM admin.file "
              "WHERE fileset_revision_id = ANY(?::bigint[])) FOR KEY SHARE",
              revisionIds);
    // The ids are drawn outside the sorted subquery, so they rise with those of the originals:
    // files 11 and 15 may get 90 and 91, never the reverse. The descriptors are gathered in an
    // array, which is empty for a file that has none.
    changeRows(connection,
               "CREATE TEMPORARY TABLE tt_originals ON COMMIT DROP AS "
               "SELECT *, nextval('admin.object_id_seq') AS copy_id FROM (SELECT f.*, "
               "ARRAY(SELECT sd FROM admin.security_descriptor WHERE object_id = f.id) AS lists "
               "FROM admin.file f WHERE fileset_revision_id = ANY(?::bigint[]) ORDER BY id) files",
               revisionIds);

    ZT::DatabaseQuery query(connection, "SELECT id, copy_id, data_fork_size, resource_fork_size "
                                        "FROM tt_originals ORDER BY id");
    gpb_server::DuplicateFilesetFileInfoList list;
    qint64 total = 0;
    while (query.next()) {
        gpb_server::DuplicateFilesetFileInfo& copy = *list.add_file_list();
        copy.set_original_file_id(query.valueUInt(0));
        copy.set_copy_file_id(query.valueUInt(1));
        copy.set_data_size(query.valueLongLong(2));
        copy.set_resource_size(query.valueLongLong(3));
        // Both forks count: files with 100 and 20 bytes and with 50 and 0 bytes make a total of
        // 170.
        total += copy.data_size() + copy.resource_size();
    }
    list.set_total_file_data_size(total);
    return list;
}

// Compares size and checksum together, so new contents of the same length are noticed too. A file
// that has been deleted since it was noted drops out of the join and doesn't count as changed.
bool dbFilesHaveOriginalsChanged(const ZT::DatabaseConnectionPtr& connection)
{
    // Of a fork that was noted as empty nothing has been copied.
    return !selectIds(connection,
                      "SELECT id FROM tt_originals o JOIN admin.file f USING (id) WHERE "
                      "(o.data_fork_size <> 0 AND (o.data_fork_size, o.crc_data_fork) <> "
                      "(f.data_fork_size, f.crc_data_fork)) OR "
                      "(o.resource_fork_size <> 0 AND (o.resource_fork_size, o.crc_resource_fork) "
                      "<> (f.resource_fork_size, f.crc_resource_fork)) LIMIT 1")
                .empty();
}

RevisionCopies dbCopyAllRevisionsForFileset(const ZT::DatabaseConnectionPtr& connection,
                                            const DB_Fileset& source, quint32 targetId)
{
    return ZT::logFailure(
        [&] {
            RevisionCopies copies;
            for (const DB_FilesetRevision& revision : source.revisions) {
                // The comparison is one of addresses, so the loop variable has to stay a
                // reference; a copy would never be the default revision. Both statements take the
                // same five values in the same order. The last is the target's id, which the
                // UPDATE uses as the id of a revision and the INSERT as that of the fileset, as
                // the target's first revision shares its id.
                ZT::DatabaseQuery query(
                    connection,
                    &revision == source.defaultRevision()
                        ? "UPDATE admin.fileset_revision SET name = ?, properties_xml = ?, "
                          "comment = ?, priority = ?, modified_flag = 1 WHERE id = ? RETURNING id"
                        : "INSERT INTO admin.fileset_revision (name, properties_xml, comment, "
                          "priority, fileset_id, modified_flag, is_default, version) "
                          "VALUES (?, ?, ?, ?, ?, 1, FALSE, 0) RETURNING id");
                query.bindValues(
                    revision.name, QString::fromUtf8(variantToPlistXml(revision.properties)),
                    revision.comment,
                    revision.properties.values.value(fileset_keys::kPriority).toInt(), targetId);
                // With a default revision 30, a further one 31 and the target 50, the map holds 30
                // to 50, and 31 to whatever id the INSERT has returned.
                copies.emplace(revision.id, query.scalarUInt());
            }
            return copies;
        },
        "[%1]: unable to create revisions for filesetID = %2, reason = %3", __func__, targetId);
}

void dbFilesDuplicateRecords(const ZT::DatabaseConnectionPtr& connection, quint32 sourceId,
                             quint32 targetId, const RevisionCopies& revisions)
{
    ZT::logFailure(
        [&] {
            // Keys and values of one map come in the same order, so unnest pairs each original
            // revision with its copy. The column list is filled in twice from one constant, which
            // keeps the two sides of the INSERT in step; the id and the revision stand apart
            // because they differ in the copy.
            changeRows(connection,
                       fillText("INSERT INTO admin.file (id, fileset_revision_id, %1) "
                                "SELECT copy_id, r.copy, %1 FROM tt_originals "
                                "JOIN unnest(?::bigint[], ?::bigint[]) AS r(original, copy) "
                                "ON r.original = fileset_revision_id",
                                kCopiedFileColumns),
                       ZT::idArray(std::views::keys(revisions)),
                       ZT::idArray(std::views::values(revisions)));
            // Gives one row for each descriptor in the noted array, and none for a file whose
            // array is empty.
            changeRows(connection, "INSERT INTO admin.security_descriptor (object_id, sd) "
                                   "SELECT copy_id, unnest(lists) FROM tt_originals");
        },
        "[%1]: unable duplicate file records from fileset %2, to fileset = %3 reason %4", __func__,
        sourceId, targetId);
}
