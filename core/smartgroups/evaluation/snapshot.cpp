/*
 * Gathers what one evaluation pass works on: the filters with their parsed rules, and a record for
 * each client that these are held against. getTheData reads both in one transaction, filters
 * first, so that no clients are read when no group is left. Where the clients come from depends on
 * the scope, but either way they are collected in a map by id and then moved into a vector.
 * readDirectory comes afterwards on the same object, since the groups found decide what it has to
 * read.
 */
#include "smartgroups/evaluation/snapshot.h"

#include "admindb/clients/client_rows.h"
#include "admindb/clients/items.h"
#include "admindb/clients/mobile_devices.h"
#include "admindb/clients/user_names.h"
#include "admindb/groups/smart_filter.h"
#include "admindb/settings/model_info.h"
#include "runtime/db/transaction.h"
#include "runtime/log.h"
#include "smartgroups/rules/definition.h"

#include <algorithm>

namespace {

using Data = ZT::SmartFilterMembershipData;
using Clients = std::map<ucgid_t, PerUserExpressionData>;

bool asksFor(const Data::Group& group, ExpressionField::Type field)
{
    return std::ranges::any_of(collectExpressionRules(group.rule.get()),
                               [field](const auto* rule) { return rule->field().type == field; });
}

// Of several filters of one group the last one counts.
std::map<ucgid_t, Data::Group> readDefinitions(const std::vector<DB_SmartFilter>& filters)
{
    std::map<ucgid_t, Data::Group> groups;
    for (const DB_SmartFilter& filter : filters) {
        const RulePtr rule = deserializeSmartGroupDefinition(filter.filter_data);
        groups[filter.ucg_id] = {filter.id, rule, filter.fast_evaluation, filter.filter_data};
        // An empty definition doesn't count as a reading error: its group stays in the map and is
        // evaluated.
        if (filter.filter_data.isEmpty() || isWhole(rule.get()))
            continue;
        logMessage(kLogWarn, "Smart Filter: filter %1 can't be read, group %2 keeps its members",
                   filter.id, filter.ucg_id);
        // The whole group goes, not just this filter. If group 40 has filter 5, which is readable,
        // and then filter 9, which isn't, 9 has already replaced 5, and the group is left out
        // rather than evaluated by the older rule. A readable filter after these would bring it
        // back.
        groups.erase(filter.ucg_id);
    }
    return groups;
}

// Keeps the wanted groups, and others that can be evaluated from the same reports. If the wanted
// ones ask for queries A and B, a normal group that needs A stays, while one that needs A and C
// goes, since nobody asks for C in this pass.
void keepFastGroups(std::map<ucgid_t, Data::Group>& groups,
                    const std::unordered_set<ucgid_t>& others)
{
    const auto isWanted = [&](const auto& entry) {
        return entry.second.isFast || others.contains(entry.first);
    };
    UniqueJsonQueries asked;
    for (const auto& entry : groups) {
        if (isWanted(entry))
            asked.merge(inventoryQueriesOf(entry.second.rule.get()));
    }
    std::erase_if(groups, [&](const auto& entry) {
        const UniqueJsonQueries queries = inventoryQueriesOf(entry.second.rule.get());
        const auto isAsked = [&](const auto& query) { return asked.contains(query); };
        // The test for no queries is needed because all_of is true for an empty range: without it,
        // each normal group that asks the inventory nothing would join the fast pass.
        return !isWanted(entry) && (queries.empty() || !std::ranges::all_of(queries, isAsked));
    });
}

std::map<ucgid_t, Data::Group> loadSmartFilters(const ZT::DatabaseConnectionPtr& connection,
                                                Data::Scope scope,
                                                const std::unordered_set<ucgid_t>& others)
{
    const auto filters = DB_SmartFilter::getAll(connection, scope != Data::Administered);
    if (scope != Data::PublishedFast)
        return readDefinitions(filters);
    // Spares the parsing of all definitions when nothing is fast. With `others` given they must be
    // parsed even then, as these groups are wanted whatever their mark.
    if (others.empty() && std::ranges::none_of(filters, &DB_SmartFilter::fast_evaluation))
        return {};
    auto groups = readDefinitions(filters);
    keepFastGroups(groups, others);
    return groups;
}

// Finds or creates the record of this id. In one that exists, name and comment are replaced and
// the remaining fields stay. The reference stays valid while more clients are added, because a
// std::map doesn't move its elements.
PerUserExpressionData& add(Clients& clients, ucgid_t id, const QString& name,
                           const QString& comment)
{
    PerUserExpressionData& client = clients[id];
    client.ucgId = id;
    client.name = name;
    client.comment = comment;
    return client;
}

// The user name isn't taken from the row but looked up by the machine id. It is put in lower case
// like those of the mobile devices, so that rules meet one form whatever the source.
void lookupAuthUsername(PerUserExpressionData& client, const DB_User& row, const UserCache& names)
{
    client.platform = row.platform;
    client.setAddress(row.ip_address);
    client.authUsername = names.lookup(row.unique_machine_id).toLower();
}

Clients publishedClients(const ZT::DatabaseConnectionPtr& connection, const ClientRecords& rows,
                         const UserCache& names)
{
    Clients clients;
    for (const auto& [id, row] : rows)
        lookupAuthUsername(add(clients, id, row.name, row.comment), row, names);
    // Mobile devices come after the general rows, so for an id found in both, their name, comment
    // and user name win, while platform and address are kept.
    for (const DB_User& row : dbUsersGetAll(connection, ItemType::IosClient)) {
        PerUserExpressionData& client = add(clients, row.ucg_id, row.name, row.comment);
        client.iosDeviceType = row.device_type;
        client.authUsername = row.auth_username.toLower();
    }
    for (const DB_User& row : dbUsersGetAll(connection, ItemType::EmmClient))
        add(clients, row.ucg_id, row.name, row.comment).authUsername =
            names.lookup(row.unique_machine_id).toLower();
    return clients;
}

// Here the items of the tree decide which desktop clients exist, and the rows merely add to them.
// A row whose id is not among the items adds no client.
Clients administeredClients(const ZT::DatabaseConnectionPtr& connection, const ClientRecords& rows,
                            const UserCache& names)
{
    Clients clients;
    std::unordered_map<ucgid_t, MobileData> devices;
    getMobileData(connection, devices, [&](const QString& udid) { return names.lookup(udid); });
    for (const auto& [id, device] : devices) {
        PerUserExpressionData& client = add(clients, id, device.name, device.comment);
        client.iosDeviceType = device.device_type;
        client.authUsername = device.auth_username.toLower();
    }
    std::vector<DB_UserCloneGroupItem> items;
    dbObjectsGetAllItemsVector(connection, ItemType::Client, std::nullopt, std::nullopt, items);
    logMessage(kLogDebug, "[%1] found %2 clients in dbObjects", "getTheData", items.size());
    for (const DB_UserCloneGroupItem& item : items) {
        PerUserExpressionData& client = add(clients, item.id, item.name, item.comment);
        // A client without a row is still evaluated, with name and comment but no platform,
        // address or user name from this source.
        if (const auto row = rows.find(item.id); row != rows.end())
            lookupAuthUsername(client, row->second, names);
    }
    return clients;
}

Data readGroupsAndClients(const ZT::DatabaseConnectionPtr& connection, Data::Scope scope,
                          const UserCache& userNames, const std::unordered_set<ucgid_t>& others)
{
    Data data;
    data.isFastOnly = scope == Data::PublishedFast;
    data.modelNumber = quint32(loadModelInfo(connection));
    data.groups = loadSmartFilters(connection, scope, others);
    if (!userNames.isLoaded()) {
        // Groups that ask for directory computers but not for users stay, since they don't depend
        // on the looked-up names.
        const size_t leftOut = std::erase_if(data.groups, [](const auto& entry) {
            return asksFor(entry.second, ExpressionField::LdapUser);
        });
        if (leftOut > 0)
            logMessage(kLogWarn,
                       "Smart Filter: the user names have not been loaded yet, %1 groups with "
                       "directory users keep their members",
                       leftOut);
    }
    // The model number has been set by now, so the caller gets it even when there is nothing to
    // evaluate.
    if (data.groups.empty())
        return data;

    const ClientRecords rows = dbUsersGetForCache(connection, false);
    logMessage(kLogDebug, "[%1] found %2 clients in dbUsers", "getTheData", rows.size());
    Clients clients = scope == Data::Administered ? administeredClients(connection, rows, userNames)
                                                  : publishedClients(connection, rows, userNames);
    clients.erase(0); // rows without an item
    data.perUser.reserve(clients.size());
    // Walking the map yields the ascending ids that perUser is declared to have; an unordered
    // container would break this.
    for (auto& [id, client] : clients)
        data.perUser.push_back(std::move(client));
    return data;
}

} // namespace

Data Data::getTheData(const DatabaseConnectionPtr& connection, Scope scope,
                      const UserCache& userNames, const std::unordered_set<ucgid_t>& others)
{
    const bool isInside = connection->hasTransaction();
    DatabaseTransaction transaction(QStringLiteral("Smart Filter: data collection"), connection);
    // The level has to be set before the first query of a transaction, so this stands ahead of all
    // reading, and is left out when the caller's transaction may already have run some.
    if (!isInside) // groups and clients of one model, without waiting for an update
        connection->execute(QStringLiteral("SET TRANSACTION ISOLATION LEVEL REPEATABLE READ"));
    Data data = readGroupsAndClients(connection, scope, userNames, others);
    transaction.commit();
    return data;
}

bool Data::Group::asksForDirectory() const
{
    return asksFor(*this, ExpressionField::LdapUser) ||
           asksFor(*this, ExpressionField::LdapComputer);
}

bool Data::asksForDirectory() const
{
    return std::ranges::any_of(groups,
                               [](const auto& entry) { return entry.second.asksForDirectory(); });
}

// Needs the groups from getTheData. It reads outside that transaction, so the directory may be
// newer than the groups and clients.
void Data::readDirectory(const DatabaseConnectionPtr& connection)
{
    if (!asksForDirectory())
        return;
    directory = DB_LDAPExtract::getAllInformation(connection);
    // Groups that ask just for directory computers need the extract but no identities, which then
    // stay empty.
    if (std::ranges::any_of(groups, [](const auto& entry) {
            return asksFor(entry.second, ExpressionField::LdapUser);
        }))
        identities = DB_UserIdentity::getAllIdentities(connection);
}
