#include "adminserver/handlers/folders.h"

#include "admindb/content/content_batch.h"
#include "admindb/content/content_changes.h"
#include "admindb/content/content_removal.h"
#include "admindb/content/content_tree.h"
#include "admindb/content/file_info.h"
#include "admindb/content/fileset_changes.h"
#include "admindb/content/filesets.h"
#include "admindb/content/revision_scripts.h"
#include "admindb/content/tree_settings.h"
#include "adminserver/handlers/content_requests.h"
#include "runtime/log.h"

#include <functional>

using namespace admin_result;
using gpb_server::NameComment;

namespace {

constexpr int kNameClash = 1;

ExistingFiles existingFilesOf(quint64 mode, quint64 replaces)
{
    constexpr quint64 kWithoutLooking = 13;
    if (mode == kWithoutLooking)
        return ExistingFiles::AddBeside;
    return replaces == 1 ? ExistingFiles::Replace : ExistingFiles::Skip;
}

// Refuses the request when the folder has no row.
gpb_server::FileFolderInfo requiredFolder(const ZT::DatabaseConnectionPtr& connection,
                                          quint32 folderId)
{
    gpb_server::FileFolderInfo info;
    if (getFolderInfo(connection, folderId, info) != 0)
        throw ZT::RequestFailure(kItemNotFound);
    return info;
}

// Filesets share folders: the change of one reaches more of them than the request names.
void requireChangeLevel(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection,
                        const IDSet& filesetIds)
{
    std::vector<ObjectKey> keys;
    for (const quint32 id : filesetIds)
        keys.push_back({KeyType::Fileset, id});
    request.requireLevel(connection, keys, AdminPermissionLevel::Change);
}

void beginFolderChange(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection,
                       quint32 folderId)
{
    beginContentChange(request, connection);
    requireChangeLevel(request, connection, dbFilesetsWithFolderTree(connection, folderId));
}

void announceFolderChange(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection, quint32 folderId,
                          const IDSet& filesetIds)
{
    queueRevisionChangePackets(request, filesetIds);
    if (gpb_server::FileFolderInfo info; getFolderInfo(connection, folderId, info) == 0)
        setChangePacketPayload(request.changePacket, info);
}

// `change` gives the filesets whose folders it has changed.
void changeFolderTree(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection,
                      const std::function<IDSet(quint32 folderId, quint32 revisionId,
                                                const IDSet& keptFilesets)>& change)
{
    const auto [folderId, revisionId] = fieldsOf<quint32, Skip, Skip, Skip, quint32>(request);
    beginContentChange(request, connection, {revisionKey(revisionId)});
    const quint32 filesetId = dbFilesetGetFilesetIdByRevisionId(connection, revisionId);
    if (filesetId == 0)
        throw ZT::RequestFailure(kItemNotFound);
    // Whoever sets a whole fileset names none of the folders that it shares with others.
    const IDSet kept = folderId == kRootFolder
                           ? dbFilesetsAboveLevel(connection, AdminPermissionLevel::Change,
                                                  request.session.userIds)
                           : IDSet();
    IDSet touched = change(folderId, revisionId, kept);
    requireChangeLevel(request, connection, touched);
    touched.insert(filesetId);
    announceFolderChange(request, connection, folderId, touched);
}

} // namespace

void getAllFilesetFolders(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection)
{
    const auto [revisionId] = fieldsOf<quint32>(request);
    std::vector<quint32> ids;
    for (const auto& [id, folder] : dbFilesGetAllFoldersOfFileset(connection, revisionId, true))
        ids.push_back(id);
    request.setReplyData(idListPayload(ids));
}

void listAllFolders(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [parentId] = fieldsOf<quint32>(request);
    request.setReplyData(idListPayload(dbFoldersGetAllFolderIDs(connection, parentId)));
}

void getFolderInfoMulti(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    gpb_server::FileFolderInfoData infos;
    request.reply.set_result(dbGetFolderInfoMulti(connection, requiredRecordIds(request), infos));
    request.setReplyMessage(infos);
}

void findFolderName(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [parentId] = fieldsOf<quint32>(request);
    DB_Folder folder;
    const bool isFound =
        dbFoldersGetItemByNameParent(connection, nameOf(requiredPayload<NameComment>(request)),
                                     parentId, folder) == 0;
    request.reply.set_datafield1(folder.id); // or 0
    if (!isFound)
        throw ZT::RequestFailure(kItemNotFound);
}

void filesetBatchCreateFilesFolders(ZT::AdminRequestData& request,
                                    const ZT::DatabaseConnectionPtr& connection)
{
    if (!hasContainerHeader(request.additionalData))
        request.closeAfterAnswer();
    request.takeMemory(4 * qint64{request.additionalData.size()});
    std::optional<ContainerRecords> records = readBatchPayload(request.additionalData);
    if (!records)
        throw ZT::RequestFailure(kInvalidFilesetContainer);
    request.additionalData.clear();

    const auto [mode, replaces, revisionId] = fieldsOf<Skip, quint64, quint64, quint32>(request);
    beginContentChange(request, connection, {revisionKey(revisionId)});
    const std::optional<IdPairs> pairs = batchCreateFilesFolders(
        connection, std::move(*records), revisionId, existingFilesOf(mode, replaces));
    if (!pairs)
        throw ZT::RequestFailure(kInvalidFilesetContainer);

    std::vector<quint32> ids;
    for (const auto& [sent, stored] : *pairs)
        ids.insert(ids.end(), {sent, stored});
    request.setReplyData(idListPayload(ids));
    request.reply.set_datafield1(pairs->size());
    request.addRollbackAction([&request] { request.reply.clear_datafield1(); });
}

void newFolder(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [parentId] = fieldsOf<quint32>(request);
    if (request.additionalData.isEmpty())
        throw ZT::RequestFailure(kWrongParameter);
    const auto texts = requiredPayload<NameComment>(request);
    if (parentId == 0)
        logMessage(kLogFatal,
                   "request to create new folder failed, because a 0 parent was specified");
    beginContentChange(request, connection);
    requireTargetFolder(connection, parentId);
    const quint32 id = createFolderForBatch(connection, nameOf(texts), parentId);
    request.reply.set_datafield1(id);
    request.setChangedObjects(KeyType::Folder, id, parentId);
    setNameAndComment(request.changePacket, texts);
}

// Renames the folder when texts come with the request, and else moves it.
void changeFolder(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [folderId, parentId] = fieldsOf<quint32, quint32>(request);
    const auto texts = requiredPayload<NameComment>(request);
    const bool isMove = request.additionalData.isEmpty();
    beginFolderChange(request, connection, folderId);
    if (isMove)
        requireTargetFolder(connection, parentId);
    requiredFolder(connection, folderId);
    if (isMove) {
        if (folderId < kFirstOrdinaryFolder || // every fileset hangs in these
            dbFoldersGetFoldersWithParentRecursive(connection, {folderId}).contains(parentId))
            throw ZT::RequestFailure(kWrongParameter);
        dbFoldersChangeParentID(connection, folderId, parentId);
    } else {
        setFolderNameComment(connection, folderId, nameOf(texts), commentOf(texts));
    }
    dbRenewScriptPathsBelow(connection, folderId);
    queueRevisionChangePackets(
        request, dbFilesTouchAllFilesetRevisionsWithFolderTrees(connection, {folderId}));
    if (!isMove)
        setNameAndComment(request.changePacket, texts);
}

void batchDeleteFolders(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [folderId, parentId, revisionId] = fieldsOf<quint32, quint32, quint32>(request);
    if (parentId == 0)
        throw ZT::RequestFailure(kItemNotFound);
    beginContentChange(request, connection, {revisionKey(revisionId)});
    const bool isWhollyDeleted =
        dbBatchDeleteFolder(connection, {folderId}, revisionId, workCopiesOf(request, connection));
    request.reply.set_datafield1(isWhollyDeleted ? 0 : 1);
}

void adminMergeFolderToFolder(ZT::AdminRequestData& request,
                              const ZT::DatabaseConnectionPtr& connection)
{
    const auto [sourceFolder, targetFolder, sourceRevision, targetRevision, overwrite] =
        fieldsOf<quint32, quint32, quint32, quint32, bool>(request);
    const RevisionFolder source{sourceFolder, sourceRevision};
    const RevisionFolder target{targetFolder, targetRevision};
    logMessage(kLogInfo,
               "%1() -- originalFolder = %2, targetFolder = %3, originalFileset = %4, "
               "targetFileset = %5, REPLACE = %6",
               __func__, source.folderId, target.folderId, source.revisionId, target.revisionId,
               int(overwrite));
    beginContentChange(request, connection,
                       {revisionKey(source.revisionId), revisionKey(target.revisionId)});
    requireTargetFolder(connection, target.folderId);
    if (!dbFoldersExist(connection, {source.folderId}))
        throw ZT::RequestFailure(kItemNotFound);

    const MergeResult result = mergeFolderIntoFolder(connection, source, target, overwrite,
                                                     workCopiesOf(request, connection));
    if (result == MergeResult::IntoItself)
        throw ZT::RequestFailure(kWrongParameter);
    quint32 parentId = 0;
    if (result == MergeResult::Conflict) {
        request.reply.set_result(kNameClash); // nothing has changed: the console asks what to do
    } else if (DBFolderGetter(connection).getParentID(target.folderId, parentId) == 0 ||
               target.folderId < kFirstOrdinaryFolder) {
        gpb_server::ChangePacket deletion = request.makeChangePacket(gpb_server::ZTS_DELETE_FOLDER);
        setObjectID(deletion, {KeyType::Folder, source.folderId});
        request.addChangePacket(std::move(deletion));
        request.setChangedObjects(KeyType::Folder, target.folderId, parentId, target.revisionId);
    }
    queueRevisionChangePackets(request, {source.revisionId, target.revisionId});
}

void setFolderAttributes(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    DB_Folder folder;
    bool touchesFilesets = false;
    std::tie(folder.id, folder.unix_owner_id, folder.unix_group_id, folder.unix_mode,
             touchesFilesets, folder.folder_flags) =
        fieldsOf<quint32, qint32, qint32, quint32, bool, quint32>(request);
    folder.sd = request.additionalData;
    beginFolderChange(request, connection, folder.id);
    setChangePacketPreviousPayload(request.changePacket, requiredFolder(connection, folder.id));
    dbSetFolderAttributes(connection, folder);
    announceFolderChange(
        request, connection, folder.id,
        touchesFilesets ? dbFilesTouchAllFilesetRevisionsWithFolderTrees(connection, {folder.id})
                        : IDSet());
}

void setMultiFileMode(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [mode] = fieldsOf<Skip, quint32>(request);
    changeFolderTree(request, connection,
                     [&](quint32 folderId, quint32 revisionId, const IDSet& kept) {
                         return setFolderTreeMode(connection, folderId, mode, revisionId, kept);
                     });
}

void setMultiFileOwnership(ZT::AdminRequestData& request,
                           const ZT::DatabaseConnectionPtr& connection)
{
    const auto [owner, group] = fieldsOf<Skip, qint32, qint32>(request);
    changeFolderTree(
        request, connection, [&](quint32 folderId, quint32 revisionId, const IDSet& kept) {
            return setFolderTreeOwnership(connection, folderId, owner, group, revisionId, kept);
        });
}

void setMultiFileVerification(ZT::AdminRequestData& request,
                              const ZT::DatabaseConnectionPtr& connection)
{
    const auto [folderId, bits, revisionId] = fieldsOf<quint32, Skip, quint32, quint32>(request);
    beginContentChange(request, connection, {revisionKey(revisionId)});
    dbFilesSetTreeVerification(connection, folderId, bits, revisionId);
    request.setChangeUserData(qint32(bits));
}
