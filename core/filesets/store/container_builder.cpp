/*
 * Loads the fileset that owns the revision, and streams the revision's files and folders from the
 * database into a FilesetContainerWriter. The files go first, as the container wants, and their
 * parent ids are gathered on the way; the folders are looked up from these afterwards. Write
 * errors show only at the end, from finish.
 */
#include "filesets/store/container_builder.h"

#include "admindb/content/content_tree.h"
#include "admindb/content/filesets.h"
#include "filesets/store/container.h"
#include "runtime/log.h"
#include "runtime/names/fileset_keys.h"

bool buildFilesetContainer(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                           QIODevice& device)
{
    DB_Fileset fileset;
    dbFilesetsGetItem(connection, dbFilesetGetFilesetIdByRevisionId(connection, revisionId),
                      fileset, true);
    const DB_FilesetRevision* revision = fileset.revision(revisionId);
    // Left before the writer exists, so an unknown revision leaves the device untouched.
    if (!revision)
        return false;

    FilesetContainerHeader header;
    header.revisionId = revisionId;
    header.revisionVersion = quint32(revision->version);
    header.filesetId = fileset.id;
    header.isDefault = revision->isDefault;
    PropertyMap properties = revision->properties;
    // `properties` is a copy, so these three additions reach the container alone.
    properties.values.insert(fileset_keys::kName, fileset.name);
    properties.values.insert(fileset_keys::kComment, fileset.comment);
    properties.values.insert(fileset_keys::kSubType, fileset.subType);

    FilesetContainerWriter writer(device, header, variantToPlistXml(properties, false));
    IDSet parents;
    dbFilesOfRevision(connection, revisionId, [&](const DB_File& file) {
        writer.add(file);
        parents.insert(file.parent_id);
    });
    FolderMap folders;
    dbFilesGetFoldersRecursive(connection, folders, parents);
    for (const auto& [id, folder] : folders)
        writer.add(folder);
    if (!writer.finish()) {
        logMessage(kLogFatal, "error writing the container of Fileset revision: %1, %2", revisionId,
                   device.errorString());
        return false;
    }
    logMessage(kLogInfo, "Fileset Container for fileset ID: %1, revision %2  done.", fileset.id,
               revisionId);
    return true;
}
