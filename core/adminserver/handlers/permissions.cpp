#include "adminserver/handlers/permissions.h"

#include "adminserver/handlers/toolkit.h"

namespace {

bool isOfFilesetTree(quint64 keyType)
{
    return keyType == KeyType::Fileset || keyType == KeyType::FilesetGroup;
}

} // namespace

// No level is asked for here: an administrator who has locked everybody out can undo it.
void adminSetAdminItemPermissions(ZT::AdminRequestData& request,
                                  const ZT::DatabaseConnectionPtr& connection)
{
    const auto [adminId, objectId, level, reachesBelow, keyType] =
        fieldsOf<quint32, quint64, qint32, bool, quint64>(request);
    request.setChangeUserData(level);
    // Each tree has keys of its own.
    const bool isForItems =
        request.code() == gpb_server::ZTS_USERADMIN_SET_CLIENTS_GROUP_PERMISSION;
    if (isForItems ? keyType != KeyType::Device : !isOfFilesetTree(keyType))
        return request.reply.set_result(admin_result::kWrongParameter); // audited with the object

    const std::vector<NamedObject> written = dbObjectsSetAdminPermissions(
        connection, {quint32(keyType), objectId}, adminId, level, reachesBelow);
    request.reply.set_result(admin_result::kDone);
    request.suppressOwnPacket();
    request.queueObjectChangePackets(written, {KeyType::AdminUniqueId, adminId}, level);
    request.addAuditRecord(request.makeChangePacket());
}

void batchGetItemPermissions(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection)
{
    const auto [adminId, keyType] = fieldsOf<quint32, Skip, quint64>(request);
    if (keyType != KeyType::Device && !isOfFilesetTree(keyType))
        throw ZT::RequestFailure(admin_result::kWrongParameter);
    gpb_server::IDList asked;
    if (!request.parseRequestMessage(asked))
        return;

    constexpr qint64 kPerId = 200;
    request.takeMemory(kPerId * asked.ids_size());
    const LevelsById levels = dbObjectsGetAdminItemPermissions(
        connection, quint32(keyType), {asked.ids().begin(), asked.ids().end()}, {adminId});
    gpb_server::PermissionsItemResponse answer;
    for (const quint64 id : asked.ids()) {
        const auto found = levels.find(id);
        gpb_server::PermissionsItem& item = *answer.add_items();
        item.set_id(id);
        item.set_perms(found == levels.end() ? int(AdminPermissionLevel::Full) : found->second);
    }
    request.setReplyMessage(answer);
}
