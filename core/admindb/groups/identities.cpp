#include "admindb/groups/identities.h"

#include "runtime/db/attempt.h"

#include <QSet>

namespace {

using List = DB_UserIdentity::List;
using ByClient = std::map<ucgid_t, List>;

// As the database will hold it.
QString storedForm(const QString& text)
{
    return text.left(text.indexOf(QChar(0)));
}

List changesOf(const List& reported, const List& stored)
{
    QHash<QString, QString> domains;
    for (const DB_UserIdentityRecord& identity : stored)
        domains.insert(identity.short_name, identity.domain_name);
    QSet<QString> seen;
    List changes;
    size_t count = stored.size();
    for (const DB_UserIdentityRecord& identity : reported) {
        const QString name = storedForm(identity.short_name);
        const QString domain = storedForm(identity.domain_name);
        if (seen.contains(name))
            continue;
        seen.insert(name);
        const auto known = domains.constFind(name);
        if (known == domains.cend() ? ++count <= DB_UserIdentity::kMostOfOneClient
                                    : *known != domain)
            changes.push_back({name, domain});
    }
    return changes;
}

void write(const ZT::DatabaseConnectionPtr& connection, const ByClient& identities)
{
    std::vector<ucgid_t> clients;
    QStringList names, domains;
    for (const auto& [client, list] : identities) {
        for (const DB_UserIdentityRecord& identity : list) {
            clients.push_back(client);
            names.append(identity.short_name);
            domains.append(identity.domain_name);
        }
    }
    ZT::DatabaseQuery query(
        connection,
        "INSERT INTO admin.user_identity (ucg_id, short_name, domain_name, last_updated) "
        "SELECT *, extract(epoch from now()) FROM unnest(?::bigint[], ?::text[], ?::text[]) "
        "ON CONFLICT (ucg_id, short_name) DO UPDATE "
        "SET domain_name = EXCLUDED.domain_name, last_updated = EXCLUDED.last_updated");
    query.bindValues(ZT::idArray(clients), ZT::textArray(names), ZT::textArray(domains));
    query.exec();
}

// The reason when the database refuses them; empty when they are written.
QString tryToWrite(const ZT::DatabaseConnectionPtr& connection, const ByClient& identities)
{
    try {
        ZT::DatabaseTransaction savepoint(QStringLiteral("DB_UserIdentity"), connection);
        write(connection, identities);
        savepoint.commit();
        return {};
    } catch (const ZT::DatabaseSQLException& exception) {
        if (!connection->isOpen())
            throw;
        return QString::fromUtf8(exception.what());
    }
}

void insertIdentitiesForUcgID(const ZT::DatabaseConnectionPtr& connection, ucgid_t client,
                              const List& identities)
{
    const QString refusal = tryToWrite(connection, {{client, identities}});
    if (!refusal.isEmpty())
        logMessage(kLogInfo, "Could not create identity record for ucgID %1, count %2, reason: %3",
                   client, identities.size(), refusal);
}

void updateIdentitiesForUcgID(const ZT::DatabaseConnectionPtr& connection, ucgid_t client,
                              const List& identities, const List& stored)
{
    for (const DB_UserIdentityRecord& identity : identities) {
        const QString refusal = tryToWrite(connection, {{client, {identity}}});
        if (refusal.isEmpty())
            continue;
        if (std::ranges::count(stored, identity.short_name, &DB_UserIdentityRecord::short_name))
            logMessage(kLogFatal, "[%1]: unable to update identity record for ucgID %2, reason: %3",
                       __func__, client, refusal);
        else
            logMessage(kLogInfo, "Could not create identity record for ucgID %1, reason: %2",
                       client, refusal);
    }
}

} // namespace

std::unordered_map<ucgid_t, List>
DB_UserIdentity::getAllIdentities(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection, "SELECT ucg_id, short_name, domain_name FROM admin.user_identity");
            std::unordered_map<ucgid_t, List> identities;
            while (query.next())
                identities[query.valueULongLong(0)].push_back(
                    {query.valueString(1), query.valueString(2)});
            return identities;
        },
        "[%1]: unable to fetch all identities, reason: %2", __func__);
}

void DB_UserIdentity::storeIdentities(const ZT::DatabaseConnectionPtr& connection,
                                      const ByClient& reported)
{
    auto stored = getAllIdentities(connection);
    ByClient changes;
    for (const auto& [client, identities] : reported) {
        if (List changed = changesOf(identities, stored[client]); !changed.empty())
            changes.emplace(client, std::move(changed));
    }
    if (changes.empty() || tryToWrite(connection, changes).isEmpty())
        return;
    for (const auto& [client, identities] : changes) {
        if (stored[client].empty())
            insertIdentitiesForUcgID(connection, client, identities);
        else
            updateIdentitiesForUcgID(connection, client, identities, stored[client]);
    }
}
