#include "adminserver/handlers/filesets.h"

#include "admindb/content/content_removal.h"
#include "admindb/content/content_tree.h"
#include "admindb/content/dependencies.h"
#include "admindb/content/file_info.h"
#include "admindb/content/fileset_changes.h"
#include "admindb/content/fileset_tree.h"
#include "admindb/content/filesets.h"
#include "admindb/content/revision_scripts.h"
#include "adminserver/handlers/content_requests.h"
#include "runtime/names/fileset_keys.h"

#include <QJsonDocument>
#include <QJsonObject>

#include <set>

using namespace admin_result;

namespace {

constexpr int kProfileIdentifierTaken = 150;

// For each of the topmost folders that lose something, the last item that it loses.
std::map<quint32, ObjectKey> topmostLosses(const ZT::DatabaseConnectionPtr& connection,
                                           const gpb_server::ObjectKeyList& keys,
                                           const IDSet& fileIds, const IDSet& folderIds,
                                           quint32 revisionId)
{
    const auto files = dbFilesGetItems(connection, fileIds);
    IDSet starts = folderIds;
    for (const auto& [id, file] : files)
        starts.insert(file.parent_id);
    FolderMap folders;
    dbFilesGetFoldersRecursive(connection, folders, starts);

    std::map<quint32, ObjectKey> losses;
    for (const gpb_server::ObjectKey& key : keys.objectkeys()) {
        const auto file = files.find(quint32(key.objectid()));
        const auto folder = folders.find(quint32(key.objectid()));
        if (key.objecttype() == KeyType::File && file != files.end() &&
            file->second.fileset_revision_id == revisionId)
            losses[file->second.parent_id] = objectKeyOf(key);
        else if (key.objecttype() == KeyType::Folder && folder != folders.end())
            losses[folder->second.parent_id] = objectKeyOf(key);
    }
    const auto hasLossAbove = [&](quint32 id) {
        for (IDSet visited{id}; folders.contains(id);) {
            id = folders.at(id).parent_id;
            if (!visited.insert(id).second)
                break;
            if (losses.contains(id))
                return true;
        }
        return false;
    };
    std::map<quint32, ObjectKey> topmost;
    std::copy_if(losses.begin(), losses.end(), std::inserter(topmost, topmost.end()),
                 [&](const auto& loss) { return !hasLossAbove(loss.first); });
    return topmost;
}

// What the stored lists name already may stay, also when it is hidden or gone.
void requireUsableScripts(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                          const PropertyMap& wanted)
{
    const std::vector<quint32> stored =
        scriptFilesOf(dbFilesetReturnProperties(connection, revisionId));
    const IDSet present(stored.begin(), stored.end());
    IDSet added;
    std::vector<ObjectKey> keys;
    for (const quint32 fileId : scriptFilesOf(wanted)) {
        if (!present.contains(fileId) && added.insert(fileId).second)
            keys.push_back(fileKey(fileId));
    }
    // A save gives scripts new ids. Whoever still has the old ones would take the scripts out.
    if (dbFilesGetFilesetIDs(connection, added).size() != added.size())
        throw ZT::RequestFailure(kItemNotFound);
    // Scripts may lie in other filesets, and their contents go into the properties.
    request.requireLevel(connection, keys, AdminPermissionLevel::Read);
}

} // namespace

void getAllFilesetsAndGroups(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection)
{
    request.setReplyData(dbFilesetsGetAllFilesetsAndGroups(connection, request.session.userIds));
}

void getFilesetGroupInfo(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [id, kind] = fieldsOf<quint32, quint64>(request);
    if (kind != ItemType::Fileset && kind != ItemType::FilesetGroup)
        return;
    gpb_server::FilesetData data;
    const auto read = kind == ItemType::Fileset ? dbFilesetGetFilesetDataForID
                                                : dbFilesetGetFilesetGroupDataForID;
    request.reply.set_result(read(connection, id, request.session.userIds, data));
    if (request.reply.result() != kDone)
        return;
    // Consoles ask about whatever others change, also when it is hidden from them.
    if (dbHighestAdminLevel(connection, {{KeyType::Fileset, id}}, request.session.userIds) >
        AdminPermissionLevel::Read) {
        for (gpb_server::FilesetRevisionInfo& revision : *data.mutable_revisions())
            revision.set_propertiesxml(""); // they hold its scripts
    }
    request.setReplyMessage(data);
}

void getFilesetProperties(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection)
{
    const auto [revisionId] = fieldsOf<Skip, quint32>(request);
    request.requireLevel(connection, {revisionKey(revisionId)}, AdminPermissionLevel::Read);
    request.setReplyData(dbFilesetReturnPropertiesXml(connection, revisionId));
}

void answerWindowsDriverRootFolder(ZT::AdminRequestData& request,
                                   const ZT::DatabaseConnectionPtr& connection)
{
    const auto [filesetId] = fieldsOf<quint32>(request);
    request.setReplyData(
        idListPayload({dbFilesGetRootFolderForWindowsDriverFileset(connection, filesetId)}));
}

void checkProfileValidity(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection)
{
    const ProfileIdentifierUse use = dbCheckPayloadIdentifierValidity(
        connection, nameOf(requiredPayload<gpb_server::NameComment>(request)));
    if (use.state == ProfileIdentifierUse::Taken)
        request.reply.set_result(kProfileIdentifierTaken);
    else if (use.state == ProfileIdentifierUse::Reserved)
        request.reply.set_result(kWrongParameter);
    request.reply.set_datafield1(use.revisionId);
    request.reply.set_datafield2(use.fileId);
}

void setFilesetProperties(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection)
{
    const auto [revisionId] = fieldsOf<Skip, quint32>(request);
    // Texts double while they are read, and an element takes more than its few characters. The
    // binary form has a limit of its own.
    const QByteArray& bytes = request.additionalData;
    request.takeMemory(3 * qint64{bytes.size()} + 64 * qint64{bytes.count('<')});
    std::optional<PropertyMap> properties = tryParsePlist(bytes);
    if (!properties || bytes.isEmpty())
        throw ZT::RequestFailure(kInvalidParameter);
    beginContentChange(request, connection, {revisionKey(revisionId)});
    requireUsableScripts(request, connection, revisionId, *properties);
    request.changePacket.set_previous_payload(
        dbFilesetReturnPropertiesXml(connection, revisionId).toStdString());
    dbFilesetSetProperties(connection, revisionId, *properties, workCopiesOf(request, connection));
    request.changePacket.set_payload(
        dbFilesetReturnPropertiesXml(connection, revisionId).toStdString());
}

void setFilesetDependencies(ZT::AdminRequestData& request,
                            const ZT::DatabaseConnectionPtr& connection)
{
    const auto wanted = requiredPayload<gpb_server::FilesetDependencies>(request);
    const quint32 revisionId = wanted.filesetandrevisionid().revisionid();
    beginContentChange(request, connection, {revisionKey(revisionId)});

    gpb_server::FilesetDependencies stored;
    stored.mutable_filesetandrevisionid()->set_revisionid(revisionId);
    stored.mutable_filesetandrevisionid()->set_filesetid(
        dbFilesetGetFilesetIdByRevisionId(connection, revisionId));
    dbFilesetGetRevisionDependencies(connection, stored);
    setChangePacketPreviousPayload(request.changePacket, stored);

    // What is needed already may stay, also when it is hidden.
    std::set<std::pair<quint32, quint32>> present;
    for (const gpb_server::FilesetAndRevisionId& needed : stored.dependencies())
        present.insert({needed.filesetid(), needed.revisionid()});
    std::vector<ObjectKey> added;
    for (const gpb_server::FilesetAndRevisionId& needed : wanted.dependencies()) {
        if (!present.contains({needed.filesetid(), needed.revisionid()}))
            added.insert(added.end(), {{KeyType::Fileset, needed.filesetid()},
                                       revisionKey(needed.revisionid())});
    }
    request.requireLevel(connection, added, AdminPermissionLevel::Read);

    dbFilesetSetRevisionDependencies(connection, wanted);
    dbFilesetRevisionSetIsModified(connection, {revisionId});
    dbFilesetGetRevisionDependencies(connection, stored);
    setChangePacketPayload(request.changePacket, stored);
}

// The third field is 0 or 1, the fileset's partial flag, and then the default revision is meant; or
// it is the revision that is complete now.
void setFilesetCompleteStatus(ZT::AdminRequestData& request,
                              const ZT::DatabaseConnectionPtr& connection)
{
    const auto [filesetId, droppedFileId, flagOrRevision] =
        fieldsOf<quint32, quint32, quint32>(request);
    beginContentChange(request, connection,
                       {{KeyType::Fileset, filesetId}, fileKey(droppedFileId)});
    DB_Fileset fileset;
    const bool exists = dbFilesetsGetItem(connection, filesetId, fileset, true) == 0;
    const bool isFlag = flagOrRevision <= 1;
    const DB_FilesetRevision* revision =
        isFlag ? fileset.defaultRevision() : fileset.revision(flagOrRevision);
    if (!isFlag && !revision)
        throw ZT::RequestFailure(kWrongParameter);
    if (!exists)
        throw ZT::RequestFailure(kItemNotFound);

    WorkCopies& copies = workCopiesOf(request, connection);
    if (droppedFileId != 0) // also when it has gone already: then the result tells
        request.reply.set_result(dbFilesDeleteItemAndScripts(connection, droppedFileId, copies));
    dbFilesetSetCompleteStatus(connection, filesetId, revision ? revision->id : 0,
                               flagOrRevision != 1, copies);
}

void deleteFilesetObjects(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection)
{
    const auto keys = requiredPayload<gpb_server::ObjectKeyList>(request, kIllegalRequest);
    const auto [revisionId] = fieldsOf<Skip, quint32>(request);
    beginContentChange(request, connection, {revisionKey(revisionId)});
    IDSet fileIds;
    IDSet folderIds;
    for (const gpb_server::ObjectKey& key : keys.objectkeys()) {
        if (key.objecttype() == KeyType::File)
            fileIds.insert(quint32(key.objectid()));
        else if (key.objecttype() == KeyType::Folder)
            folderIds.insert(quint32(key.objectid()));
    }
    const auto losses = topmostLosses(connection, keys, fileIds, folderIds, revisionId);

    WorkCopies& copies = workCopiesOf(request, connection);
    dbBatchDeleteFiles(connection, fileIds, revisionId, copies);
    dbBatchDeleteFolder(connection, folderIds, revisionId, copies);

    for (const auto& [folderId, item] : losses) {
        gpb_server::ChangePacket packet = request.makeChangePacket(gpb_server::ZTS_CHANGE_FOLDER);
        setObjectID(packet, item);
        setParentID(packet, {KeyType::Folder, folderId});
        request.addChangePacket(std::move(packet));
    }
}

void deleteFilesetRevision(ZT::AdminRequestData& request,
                           const ZT::DatabaseConnectionPtr& connection)
{
    const auto [revisionId] = fieldsOf<Skip, quint32>(request);
    if (revisionId == 0)
        throw ZT::RequestFailure(kIllegalRequest);
    const qint64 successorId = QJsonDocument::fromJson(request.additionalData)
                                   .object()
                                   .value(fileset_keys::kPreviousDefaultRevisionId)
                                   .toInteger();
    beginContentChange(request, connection);
    request.requireLevel(connection, {revisionKey(revisionId)}, AdminPermissionLevel::Full);
    if (!dbFilesetRevisionDelete(connection, revisionId, successorId))
        throw ZT::RequestFailure(kWrongParameter);
}
