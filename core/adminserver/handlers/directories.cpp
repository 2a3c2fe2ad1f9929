#include "adminserver/handlers/directories.h"

#include "admindb/clients/console_items.h"
#include "admindb/directories/directory_extract.h"
#include "admindb/directories/directory_import.h"
#include "admindb/directories/directory_servers.h"
#include "admindb/groups/trigger_events.h"
#include "adminserver/follow_ups.h"
#include "adminserver/handlers/toolkit.h"
#include "adminserver/smart_groups.h"
#include "runtime/log.h"
#include "smartgroups/rules/definition.h"

using gpb_server::ChangePacket;

namespace {

gpb_server::AdminRequestType changeTypeOf(const ImportedItem& imported)
{
    if (isCloneType(imported.item.type))
        return imported.isNew ? gpb_server::ZTS_CLONE_BATCH_CREATE : gpb_server::ZTS_CHANGE_CLONE;
    return imported.isNew ? gpb_server::ZTS_NEW_GROUP : gpb_server::ZTS_CHANGE_GROUP;
}

ChangePacket packetFor(const ZT::AdminRequestData& request, const ImportedItem& imported)
{
    const DB_UserCloneGroupItem& item = imported.item;
    ChangePacket packet = request.makeChangePacket(changeTypeOf(imported));
    packet.set_name(item.name.toStdString());
    packet.set_comment(item.comment.toStdString());
    packet.set_serialormacstr(item.serial_or_mac.toStdString());
    setObjectID(packet, {KeyType::Device, item.id});
    setParentID(packet, {KeyType::Device, imported.isNew ? item.parent_id : 0});
    packet.set_user_data(item.flags);
    if (!isCloneType(item.type))
        return packet;
    packet.add_ucg_data()->set_id(item.id); // the whole item, which is read later
    if (imported.isNew) {
        gpb_server::UserClientGroupCloneData& link = *packet.add_ucg_data();
        link.set_id(item.id);
        link.set_parent_id(item.parent_id);
        link.set_original_id(item.original_id);
    }
    return packet;
}

void announce(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection,
              const std::vector<ImportedItem>& items)
{
    std::vector<ChangePacket> packets;
    for (const ImportedItem& imported : items)
        packets.push_back(packetFor(request, imported));
    std::unordered_map<ucgid_t, gpb_server::UserClientGroupCloneData*> clones;
    for (ChangePacket& packet : packets) {
        if (packet.ucg_data_size() > 0)
            clones[packet.ucg_data(0).id()] = packet.mutable_ucg_data(0);
    }
    bulkDBUserClientGroupData(connection, clones);
    for (ChangePacket& packet : packets)
        request.addChangePacket(std::move(packet));
}

// Never empty for one server: the audit file would speak of all of them.
QString nameForAudit(const ZT::DatabaseConnectionPtr& connection, qint64 serverId)
{
    if (serverId == 0)
        return {};
    const DB_LDAPServer server = DB_LDAPServer::getOne(connection, serverId);
    if (!server.display_name.isEmpty())
        return server.display_name;
    return server.host.isEmpty() ? QStringLiteral("?") : server.host;
}

} // namespace

void getLDAPExtract(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    request.setReplyData(DB_LDAPExtract::getAll(connection));
    request.reply.set_result(admin_result::kDone);
}

void scheduleLdapExtract(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [serverId] = fieldsOf<qint64>(request);
    dbLdapServersRequestExtraction(connection, serverId);
    request.addDeferredAction([&request, serverId = serverId,
                               name = nameForAudit(connection, serverId)] {
        ZT::AuditFileWriter::instance().auditLdapExtractionScheduled(request.audit, serverId, name);
    });
    request.reply.set_result(admin_result::kDone);
}

void adminImportLDAPAndRemoveTriggers(ZT::AdminRequestData& request,
                                      const ZT::DatabaseConnectionPtr& connection)
{
    if (isSmartGroupRebuildPending())
        return;
    const bool hasNewExtract = dbLdapExtractInsertEventExists(connection);
    if (hasNewExtract && dbLdapServersExist(connection)) {
        logMessage(kLogInfo, "There are ldap changes, updating the structure in ztxserver...");
        announce(request, connection, importLdapGroups(connection, directoryGroupDefinition));
        logMessage(kLogInfo, "LDAP import to ztxserver was successful.");
        dbLdapExtractSetFlags(connection);
    }
    const bool hasReadLoginServer = wasLDAPAuthServerExtracted(connection);
    if (hasReadLoginServer) {
        logMessage(
            kLogInfo,
            "[%1] LDAP Auth Server has been synchronized. Refreshing Inventory Custom Fields",
            __func__);
        request.addDeferredAction([tag = __func__] { scheduleCustomFieldLdapExtract(tag); });
    }
    // Last: the importer locks the extract first and its event second, and so must we.
    dbDeleteLdapExtractTriggerEvents(connection, hasNewExtract, hasReadLoginServer);
}
