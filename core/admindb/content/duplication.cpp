#include "admindb/content/duplication.h"

#include "admindb/content/content_changes.h"
#include "admindb/content/filesets.h"
#include "admindb/content/id_columns.h"
#include "runtime/names/fileset_keys.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <ranges>

void dbHoldFoldersOfFileset(const ZT::DatabaseConnectionPtr& connection, quint32 filesetId)
{
    selectIds(connection,
              "SELECT id FROM admin.folder WHERE id IN (SELECT f.parent_id FROM admin.file f "
              "JOIN admin.fileset_revision r ON r.id = f.fileset_revision_id "
              "WHERE r.fileset_id = ?) FOR KEY SHARE",
              filesetId);
}

RevisionCopies dbCopyAllRevisionsForFileset(const ZT::DatabaseConnectionPtr& connection,
                                            quint32 sourceId, quint32 targetId)
{
    return ZT::logFailure(
        [&] {
            DB_Fileset source;
            dbFilesetsGetItem(connection, sourceId, source, true);
            RevisionCopies copies;
            for (const DB_FilesetRevision& revision : source.revisions) {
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
                copies.emplace(revision.id, query.scalarUInt());
            }
            return copies;
        },
        "[%1]: unable to create revisions for filesetID = %2, reason = %3", __func__, targetId);
}

qint64 dbFilesDuplicateRecords(const ZT::DatabaseConnectionPtr& connection, quint32 sourceId,
                               quint32 targetId, const RevisionCopies& revisions,
                               gpb_server::DuplicateFilesetFileInfoList& copies)
{
    ZT::DatabaseQuery query(
        connection,
        fillText("WITH pairs AS MATERIALIZED (SELECT *, nextval('admin.object_id_seq') AS copy_id "
                 "FROM (SELECT f.*, r.copy AS copy_revision FROM admin.file f "
                 "JOIN unnest(?::bigint[], ?::bigint[]) AS r(id, copy) "
                 "ON r.id = f.fileset_revision_id ORDER BY f.id) originals), "
                 "files AS (INSERT INTO admin.file (id, fileset_revision_id, %1) "
                 "SELECT copy_id, copy_revision, %1 FROM pairs), "
                 "lists AS (INSERT INTO admin.security_descriptor (object_id, sd) "
                 "SELECT copy_id, sd FROM pairs JOIN admin.security_descriptor ON object_id = id) "
                 "SELECT id, copy_id, data_fork_size, resource_fork_size FROM pairs ORDER BY id",
                 kCopiedFileColumns));
    query.bindValues(ZT::idArray(std::views::keys(revisions)),
                     ZT::idArray(std::views::values(revisions)));
    ZT::logFailure([&] { query.exec(); },
                   "[%1]: unable duplicate file records from fileset %2, to fileset = %3 reason %4",
                   __func__, sourceId, targetId);
    qint64 total = 0;
    while (query.next()) {
        gpb_server::DuplicateFilesetFileInfo& copy = *copies.add_file_list();
        copy.set_original_file_id(query.valueUInt(0));
        copy.set_copy_file_id(query.valueUInt(1));
        copy.set_data_size(query.valueLongLong(2));
        copy.set_resource_size(query.valueLongLong(3));
        total += copy.data_size() + copy.resource_size();
    }
    return total;
}
