#include "admindb/clients/client_copies.h"

#include "admindb/associations/association_changes.h"
#include "admindb/clients/client_lookups.h"
#include "admindb/clients/console_items.h"
#include "admindb/clients/items.h"
#include "admindb/clients/new_clients.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"

namespace {

quint8 platformOfClient(const ZT::DatabaseConnectionPtr& connection, ucgid_t id)
{
    ZT::DatabaseQuery query(connection, "SELECT platform FROM admin.user WHERE ucg_id = ?");
    query.addBindValue(id);
    return query.next() ? platformFromColumn(query.valueString(0)) : 0;
}

// Makes a new client or clone like its model.
int takeOver(const ZT::DatabaseConnectionPtr& connection, ucgid_t model, ucgid_t copy,
             Duplication& made)
{
    dbUserInheritParentAdminPermissions(connection, copy, model);
    fillUcgDataForId(connection, copy, made.items.add_userdata());
    return createAssociationsFromTemplate(connection, model, copy, made.associations);
}

int duplicateClonesWithAssociations(ClientContext& context, ucgid_t original, ucgid_t duplicate,
                                    const AdminIds& admins, Duplication& made)
{
    const ZT::DatabaseConnectionPtr& connection = context.connection();
    std::vector<DB_UserCloneGroupItem> clones;
    dbObjectsGetAllItemsVector(connection, ItemType::Clone, {}, original, clones);
    QSet<ucgid_t> allowed;
    for (const DB_UserCloneGroupItem& clone : clones)
        allowed.insert(clone.id);
    made.blocked = dbGetBlockedClonesByPermission(connection, allowed, admins);
    for (const auto& [reason, ids] : made.blocked)
        allowed -= ids;

    for (const DB_UserCloneGroupItem& clone : clones) {
        if (!allowed.contains(clone.id))
            continue;
        const ucgid_t copy = context.newCloneOf(duplicate, clone.parent_id);
        if (copy == 0)
            logMessage(kLogFatal, "UCG %1 cannot be duplicated.", clone.id);
        else if (const int refusal = takeOver(connection, clone.id, copy, made))
            return refusal;
    }
    return 0;
}

} // namespace

QString getDatabaseObjectNameForDuplicate(const ZT::DatabaseConnectionPtr& connection,
                                          const QString& name)
{
    const QString prefix = name + QLatin1Char('.');
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection,
                "SELECT DISTINCT rest::bigint FROM ("
                "  SELECT substr(name, length(:prefix) + 1) AS rest FROM ("
                "    SELECT name FROM admin.user_clone_group UNION ALL"
                "    SELECT name::text FROM admin.user WHERE unique_machine_id <> '') names"
                "  WHERE starts_with(lower(name), lower(:prefix))) rests "
                "WHERE rest ~ '^[0-9]{1,18}$' ORDER BY 1");
            query.bindValue(":prefix", prefix);
            qint64 free = 1;
            while (query.next() && query.valueLongLong(0) <= free)
                free = query.valueLongLong(0) + 1;
            return prefix + QString::number(free);
        },
        "%1: unable to get duplicated user_clone_group name of %2, reason = %3", __func__, name);
}

Duplication duplicateUserRecord(ClientContext& context, ucgid_t original,
                                const DuplicationOptions& options)
{
    const ZT::DatabaseConnectionPtr& connection = context.connection();
    NewClient client{.state = options.state};
    gpb_server::NameComment texts;
    if (const int refusal = describeObjectForAudit(connection, original, &texts, &client.parent,
                                                   &client.flags, &client.type))
        return {.result = refusal};
    Duplication made{.blocked =
                         dbGetBlockedClonesByPermission(connection, {original}, options.admins)};
    if (!made.blocked.empty())
        return made;

    client.name = getDatabaseObjectNameForDuplicate(connection, toText(texts.name()));
    client.comment = toText(texts.comment());
    client.platform = platformOfClient(connection, original);
    client.flags &= ~quint32(FLAG_REMOTE_WIPE | FLAG_ARCHIVED);

    ZT::DatabaseTransaction savepoint(fillText("duplicate %1", original), connection);
    const CreatedClient duplicate = createClient(context, client);
    int refusal = duplicate.result;
    if (refusal == 0)
        refusal = takeOver(connection, original, duplicate.id, made);
    if (refusal == 0 && options.withClones)
        refusal =
            duplicateClonesWithAssociations(context, original, duplicate.id, options.admins, made);
    if (refusal != 0) {
        context.removeClient(duplicate.id);
        return {.result = refusal, .blocked = made.blocked};
    }
    savepoint.commit();
    return made;
}

gpb_server::CloneItemResponse dbObjectsCloneItems(const ZT::DatabaseConnectionPtr& connection,
                                                  const gpb_server::CloneItemResponse& request)
{
    ClientContext context(connection, false);
    gpb_server::CloneItemResponse made;
    for (const gpb_server::CloneItem& wanted : request.items()) {
        if (const ucgid_t id = context.newCloneOf(wanted.original_id(), wanted.parent_id()))
            (*made.add_items() = wanted).set_id(id);
    }
    return made;
}
