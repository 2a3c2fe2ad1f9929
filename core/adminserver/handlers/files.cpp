#include "adminserver/handlers/files.h"

#include "admindb/content/content_changes.h"
#include "admindb/content/content_removal.h"
#include "admindb/content/content_tree.h"
#include "admindb/content/file_info.h"
#include "admindb/content/fileset_changes.h"
#include "admindb/content/filesets.h"
#include "admindb/content/revision_scripts.h"
#include "admindb/content/tree_settings.h"
#include "adminserver/handlers/content_requests.h"
#include "filesets/properties/scripts.h"

using namespace admin_result;
using gpb_server::NameComment;

namespace {

gpb_server::ChangePacket packetAbout(const ZT::AdminRequestData& request,
                                     gpb_server::AdminRequestType type, quint32 filesetId)
{
    gpb_server::ChangePacket packet = request.makeChangePacket(type);
    setFilesetID(packet, {KeyType::Fileset, filesetId});
    return packet;
}

// A revision, and the id by which packets name it.
struct Side {
    quint32 revisionId;
    quint32 announcedId;
};

// For files that have gone into another revision: their scripts follow, and consoles hear of a
// deletion and a creation. The target's properties are stored when a script has moved, or always.
void followMovedFiles(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection,
                      const std::vector<quint32>& fileIds, Side from, Side to,
                      bool alwaysSavesTarget)
{
    request.suppressOwnPacket();
    for (const gpb_server::ChangePacket& packet :
         {packetAbout(request, gpb_server::ZTS_DELETE_FILE, from.announcedId),
          packetAbout(request, gpb_server::ZTS_NEW_FILE, to.announcedId)}) {
        request.addChangePacket(packet);
        request.addAuditRecord(packet);
    }

    PropertyMap fromProperties = dbFilesetReturnProperties(connection, from.revisionId);
    PropertyMap toProperties = dbFilesetReturnProperties(connection, to.revisionId);
    bool hasMovedScript = false;
    for (const quint32 fileId : fileIds)
        hasMovedScript |= moveScriptsOfFile(fileId, fromProperties, toProperties);

    WorkCopies& copies = workCopiesOf(request, connection);
    const auto save = [&](Side side, PropertyMap& properties) {
        dbFilesetSetProperties(connection, side.revisionId, properties, copies);
        request.addChangePacket(
            packetAbout(request, gpb_server::ZTS_SET_FILESET_PROPERTIES, side.announcedId));
    };
    if (hasMovedScript)
        save(from, fromProperties);
    if (hasMovedScript || alwaysSavesTarget)
        save(to, toProperties);
}

void setFileAsPayload(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection,
                      quint32 fileId)
{
    if (gpb_server::FileFolderInfo info; getFileInfo(connection, fileId, info) == 0)
        setChangePacketPayload(request.changePacket, info);
}

} // namespace

void listAllFiles(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [folderId, revisionId] = fieldsOf<quint32, quint32>(request);
    request.setReplyData(
        idListPayload(dbFilesGetWithParentAndFilesetRevision(connection, folderId, revisionId)));
}

void listAllFilesWithName(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection)
{
    const auto [matchesParts] = fieldsOf<bool>(request);
    request.setReplyData(dbFilesGetAllFilesWithName(
        connection, nameOf(requiredPayload<NameComment>(request)), matchesParts,
        dbHiddenFromAdmins(connection, KeyType::Fileset, request.session.userIds)));
}

void findFileByName(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [folderId, revisionId] = fieldsOf<quint32, quint32>(request);
    DB_File file;
    const bool isFound =
        dbFilesGetItemByNameParentFileset(connection, nameOf(requiredPayload<NameComment>(request)),
                                          folderId, revisionId, file) == 0;
    request.reply.set_datafield1(file.id); // or 0
    if (!isFound)
        throw ZT::RequestFailure(kItemNotFound);
}

void getFileInfoMulti(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    gpb_server::FileFolderInfoData infos;
    request.reply.set_result(collectFileInfos(connection, requiredRecordIds(request), infos));
    request.setReplyMessage(infos);
}

void newFile(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    if (request.additionalData.isEmpty())
        throw ZT::RequestFailure(kWrongParameter);
    const auto texts = requiredPayload<NameComment>(request);
    DB_File file;
    file.name = nameOf(texts);
    file.comment = QString::fromStdString(texts.comment());
    std::tie(file.parent_id, file.creation_date, file.modification_date, file.mac_file_type,
             file.mac_creator, file.file_flags, file.fileset_revision_id) =
        fieldsOf<quint32, quint64, quint64, quint32, quint32, quint32, Skip, quint32>(request);

    beginContentChange(request, connection, {revisionKey(file.fileset_revision_id)});
    requireTargetFolder(connection, file.parent_id);
    dbFilesNewItem(connection, file);
    dbFilesetRevisionSetIsModified(connection, {file.fileset_revision_id});
    request.reply.set_datafield1(file.id);
    request.setChangedObjects(KeyType::File, file.id);
    setNameAndComment(request.changePacket, texts);
}

void deleteFile(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [fileId] = fieldsOf<quint32>(request);
    beginContentChange(request, connection, {fileKey(fileId)});
    requireDone(dbFilesDeleteItemAndScripts(connection, fileId, workCopiesOf(request, connection)));
}

// Renames the file when texts come with the request, and else moves it: 0 for the folder or the
// revision keeps that one.
void changeFile(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [fileId, newParentId, newRevisionId] =
        fieldsOf<quint32, quint32, Skip, quint32>(request);
    const auto texts = requiredPayload<NameComment>(request);
    const bool isMove = request.additionalData.isEmpty();
    const quint32 parentId = isMove ? newParentId : 0;
    const quint32 revisionId = isMove ? newRevisionId : 0;
    beginContentChange(request, connection, {fileKey(fileId), revisionKey(revisionId)});
    DB_File file;
    if (DBFileGetter(connection, fileId, file) != 0 || (isMove && parentId == 0 && revisionId == 0))
        throw ZT::RequestFailure(kWrongParameter);
    request.setChangedFileset(file.fileset_id);
    const quint32 from = file.fileset_revision_id;
    const quint32 to = revisionId != 0 ? revisionId : from;
    dbFilesetRevisionSetIsModified(connection, {from, to});
    if (!isMove) {
        setFileNameComment(connection, fileId, nameOf(texts), commentOf(texts));
        dbRenewScriptPaths(connection, from);
        setNameAndComment(request.changePacket, texts);
        return;
    }

    if (parentId != 0)
        requireTargetFolder(connection, parentId);
    dbFilesChangeParentIDAndFilesetID(connection, {fileId},
                                      parentId != 0 ? parentId : file.parent_id, to);
    if (to != from) {
        followMovedFiles(request, connection, {fileId}, {from, file.fileset_id},
                         {to, dbFilesetGetFilesetIdByRevisionId(connection, to)}, true);
    } else {
        dbRenewScriptPaths(connection, from);
        request.addChangePacket(
            packetAbout(request, gpb_server::ZTS_SET_FILESET_PROPERTIES, file.fileset_id));
    }
}

void moveFiles(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [parentId, named] = fieldsOf<quint32, quint32>(request);
    const auto keys = requiredPayload<gpb_server::ObjectKeyList>(request, kWrongParameter);
    std::vector<quint32> fileIds;
    for (const gpb_server::ObjectKey& key : keys.objectkeys())
        fileIds.push_back(quint32(key.objectid()));
    const IDSet distinctIds(fileIds.begin(), fileIds.end());

    beginContentChange(request, connection);
    const auto revisions = dbFilesGetFilesetIDs(connection, distinctIds);
    if (fileIds.empty() || revisions.size() != fileIds.size())
        throw ZT::RequestFailure(kWrongParameter);
    const quint32 from = revisions.begin()->second;
    if (std::ranges::any_of(revisions, [&](const auto& file) { return file.second != from; }))
        throw ZT::RequestFailure(kWrongParameter);
    const quint32 to = named != 0 ? named : from;
    request.requireLevel(connection, {revisionKey(from), revisionKey(to)},
                         AdminPermissionLevel::Change);
    requireTargetFolder(connection, parentId);

    request.setChangedFileset(from);
    dbFilesChangeParentIDAndFilesetID(connection, distinctIds, parentId, to);
    dbFilesetRevisionSetIsModified(connection, {from, to});
    if (to != from)
        followMovedFiles(request, connection, fileIds, {from, from}, {to, to}, false);
    else
        dbRenewScriptPaths(connection, from);
}

void setFileAttributes(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    DB_File file;
    qint32 userData = 0;
    std::tie(file.id, file.zephtor_bits, file.unix_owner_id, file.unix_group_id, file.unix_mode,
             file.file_flags, userData) =
        fieldsOf<quint32, quint32, qint32, qint32, quint32, quint32, qint32>(request);
    file.sd = request.additionalData;
    request.setChangeUserData(userData);

    beginContentChange(request, connection, {fileKey(file.id)});
    gpb_server::FileFolderInfo before;
    getFileInfo(connection, file.id, before);
    requireDone(dbSetFileAttributes(connection, file));
    dbFilesetRevisionSetIsModified(connection, {before.fileset_revision()});
    setChangePacketPreviousPayload(request.changePacket, before);
    setFileAsPayload(request, connection, file.id);
}

void setFileVerification(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [fileId, bits] = fieldsOf<quint32, quint32>(request);
    beginContentChange(request, connection, {fileKey(fileId)});
    requireDone(dbSetFileVerification(connection, fileId, bits));
    setFileAsPayload(request, connection, fileId);
}
