/*
 * Makes new clients like an existing one, and further clones of items. For a duplicate, its name,
 * parent, flags and platform are gathered first, createClient writes the rows, and takeOver copies
 * levels and associations; the same copying then follows for each clone that may be duplicated.
 * All writing for one duplicate sits in a nested transaction, so a refusal undoes it without
 * ending the caller's. DuplicateNames remembers the numbers it has given, so one object has to
 * serve all duplicates of a request.
 */
#include "admindb/clients/client_copies.h"

#include "admindb/associations/association_changes.h"
#include "admindb/clients/client_lookups.h"
#include "admindb/clients/console_items.h"
#include "admindb/clients/items.h"
#include "admindb/clients/new_clients.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "runtime/text/text_forms.h"

namespace {

// Gives 0 when the client has no row or its platform column is empty.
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
    // The model stands in the parent's place here, so the copy gets the model's own levels.
    dbUserInheritParentAdminPermissions(connection, copy, model);
    fillUcgDataForId(connection, copy, made.items.add_userdata());
    return createAssociationsFromTemplate(connection, model, copy, made.associations);
}

// Each clone gets a counterpart under the same parent: if the original has clones in groups 8 and
// 9, the duplicate gets one in 8 and one in 9. The first refusal ends the work, and undoing the
// earlier clones is left to the caller.
int duplicateClonesWithAssociations(ClientContext& context, ucgid_t original, ucgid_t duplicate,
                                    const AdminIds& admins, Duplication& made)
{
    const ZT::DatabaseConnectionPtr& connection = context.connection();
    std::vector<DB_UserCloneGroupItem> clones;
    dbObjectsGetAllItemsVector(connection, ItemType::Clone, {}, original, clones);
    QSet<ucgid_t> allowed;
    for (const DB_UserCloneGroupItem& clone : clones)
        allowed.insert(clone.id);
    // Replaces a list that is empty by now, since duplicateUserRecord goes on only when the
    // original itself isn't blocked.
    made.blocked = dbGetBlockedClonesByPermission(connection, allowed, admins);
    for (const auto& [reason, ids] : made.blocked)
        allowed -= ids;

    for (const DB_UserCloneGroupItem& clone : clones) {
        if (!allowed.contains(clone.id))
            continue;
        // A 0 doesn't refuse the whole duplicate: that clone is passed over, while a nonzero
        // result of takeOver ends the loop.
        const ucgid_t copy = context.newCloneOf(duplicate, clone.parent_id);
        if (copy == 0)
            logMessage(kLogFatal, "UCG %1 cannot be duplicated.", clone.id);
        else if (const int refusal = takeOver(connection, clone.id, copy, made))
            return refusal;
    }
    return 0;
}

} // namespace

DuplicateNames::DuplicateNames(const ZT::DatabaseConnectionPtr& connection,
                               const std::vector<ucgid_t>& originals)
{
    ZT::logFailure(
        [&] {
            // Trailing digits are trimmed before the comparison, so one scan finds the numbered
            // names of all originals, whatever their case.
            ZT::DatabaseQuery query(
                connection,
                "SELECT name FROM ("
                "  SELECT name FROM admin.user_clone_group UNION ALL"
                "  SELECT name::text FROM admin.user WHERE unique_machine_id <> '') names "
                "WHERE rtrim(lower(name), '0123456789') IN (SELECT lower(name) || '.' "
                "  FROM admin.user_clone_group WHERE id = ANY(?::bigint[]))");
            query.addBindValue(ZT::idArray(originals));
            while (query.next()) {
                const QString name = query.valueString(0);
                // "Lab.12" is split behind its last dot into "lab." and 12. An original may have a
                // dot itself: "a.1.3" is number 3 of "a.1".
                const qsizetype number = name.lastIndexOf(u'.') + 1;
                // No number, or one that is too large, becomes 0, which no duplicate gets.
                m_taken[name.first(number).toLower()].insert(name.sliced(number).toLongLong());
            }
        },
        "%1: unable to get duplicated user_clone_group name of %2, reason = %3", __func__,
        joinNumbers(originals, ", "));
}

// Counts up from 1 until a number can be inserted, which also reserves it: with 1, 2 and 4 taken,
// two calls give 3 and 5. Only the lookup is in lower case; the result keeps the original's
// spelling. The number stays used even if the duplication is refused later.
QString DuplicateNames::take(const QString& original)
{
    const QString prefix = original + u'.';
    std::unordered_set<qint64>& taken = m_taken[prefix.toLower()];
    qint64 number = 1;
    while (!taken.insert(number).second)
        ++number;
    return prefix + QString::number(number);
}

Duplication duplicateUserRecord(ClientContext& context, ucgid_t original, DuplicateNames& names,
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
    // The result is still 0 here, so a caller has to look at `blocked` to learn that nothing was
    // made.
    if (!made.blocked.empty())
        return made;

    client.name = names.take(toText(texts.name()));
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
        // Undoing the transaction covers only the rows. The collected client lives in the context,
        // and would otherwise be announced to the services without having any rows.
        context.removeClient(duplicate.id);
        // A fresh value leaves out the items and associations gathered so far, which name ids that
        // are being rolled back.
        return {.result = refusal, .blocked = made.blocked};
    }
    savepoint.commit();
    return made;
}

gpb_server::CloneItemResponse dbObjectsCloneItems(const ZT::DatabaseConnectionPtr& connection,
                                                  const gpb_server::CloneItemResponse& request)
{
    std::vector<ClientContext::CloneWish> wishes;
    for (const gpb_server::CloneItem& wanted : request.items())
        wishes.push_back({wanted.original_id(), wanted.parent_id()});
    // The ids come in the order of the wishes, with 0 for a refused one, so position i links each
    // id to its requested item.
    const std::vector<ucgid_t> ids = ClientContext(connection, false).newClonesOf(wishes);
    gpb_server::CloneItemResponse made;
    for (int i = 0; i < request.items_size(); ++i) {
        if (ids[size_t(i)] != 0)
            (*made.add_items() = request.items(i)).set_id(ids[size_t(i)]);
    }
    return made;
}
