#include "admindb/directories/directory_import.h"

#include "admindb/access/permissions.h"
#include "admindb/clients/client_context.h"
#include "admindb/clients/item_changes.h"
#include "admindb/directories/directory_extract.h"
#include "admindb/locks.h"
#include "runtime/db/fast_copy.h"

#include <QSet>

namespace {

constexpr char kTopGroupName[] = "LDAP Groups";

// The numbers of gpb_server::LDAPExtractType.
constexpr int kGroup = 1;
constexpr int kDomain = 5;
constexpr int kGroupClone = 6;

// A row of the extract, and the items that it has to do with. An item that is gone counts as none.
struct Entry {
    qint64 id = 0;
    int type = 0;
    bool isOrphan = false;
    QString dn;
    QString name;
    bool hasPlace = false; // there is something to put it in and, for a clone, to copy
    ucgid_t parent = 0;
    ucgid_t original = 0;
    DB_UserCloneGroupItem stored; // id, name, type, original and flags

    bool isClone() const { return type == kGroupClone; }
};

std::optional<ucgid_t> idOrNull(ucgid_t id)
{
    return id ? std::optional(id) : std::nullopt;
}

// Works on a whole level of the tree at a time, so that the number of statements doesn't grow with
// the directory.
class DirectoryImport {
public:
    DirectoryImport(const ZT::DatabaseConnectionPtr& connection, const DirectoryGroupRule& ruleOf)
        : m_connection(connection), m_ruleOf(ruleOf)
    {}

    std::vector<ImportedItem> run()
    {
        execute(kLockDirectoryImport);
        // Reading alone wouldn't keep the importer from changing the extract between two levels.
        execute("LOCK TABLE admin.ldap_extract IN ROW EXCLUSIVE MODE");
        findTopGroup();
        for (std::vector<qint64> level{0}; !level.empty();) {
            const std::vector<Entry> entries =
                read("e.type IN (?, ?) AND e.parent_id = ANY(?::bigint[])", kDomain, kGroup,
                     ZT::idArray(level));
            merge(entries);
            level.clear();
            for (const Entry& entry : entries)
                level.push_back(entry.id);
        }
        merge(read("e.type = ?", kGroupClone));
        return readReported();
    }

private:
    template <typename... Values>
    ZT::DatabaseQuery execute(const QString& statement, const Values&... values) const
    {
        ZT::DatabaseQuery query(m_connection, statement);
        query.bindValues(values...);
        query.exec();
        return query;
    }

    // Anybody can call a group so: then all who are in the directory would be in his.
    void findTopGroup()
    {
        m_topGroup = execute("SELECT id FROM admin.user_clone_group WHERE type = ? AND name = ? "
                             "ORDER BY flags & ? = 0, id LIMIT 1",
                             int(ItemType::Group), QString(kTopGroupName), quint32(FLAG_DIRECTORY))
                         .nextULongLong();
        if (m_topGroup != 0)
            return;
        m_topGroup =
            ClientContext(m_connection, false).newGroup(0, kTopGroupName, {}, FLAG_DIRECTORY);
        m_reported.emplace_back(m_topGroup, true);
    }

    template <typename... Values>
    std::vector<Entry> read(const char* condition, const Values&... values) const
    {
        ZT::DatabaseQuery rows = execute(
            fillText("SELECT e.id, e.type, e.flags, e.dn, coalesce(nullif(e.pretty_name, ''), "
                     "e.rdn), s.display_name, p.id IS NOT NULL, "
                     "(SELECT id FROM admin.user_clone_group WHERE id = p.ucg_id), "
                     "(SELECT id FROM admin.user_clone_group WHERE id = o.ucg_id), "
                     "i.id, i.name, i.type, i.original_id, i.flags FROM admin.ldap_extract e "
                     "JOIN admin.ldap_server s ON s.id = e.server_id "
                     "LEFT JOIN admin.ldap_extract p ON p.id = e.parent_id "
                     "LEFT JOIN admin.ldap_extract o ON o.id = e.original_id "
                     "LEFT JOIN admin.user_clone_group i ON i.id = e.ucg_id "
                     "WHERE (s.flags & 1) <> 0 AND %1 ORDER BY e.id",
                     condition),
            values...);
        std::vector<Entry> entries;
        while (rows.next()) {
            Entry& entry = entries.emplace_back();
            entry.id = rows.valueLongLong(0);
            entry.type = rows.valueInt(1);
            entry.isOrphan = rows.valueUInt(2) & ZT::LDAPExtractInformation::kOrphan;
            entry.dn = rows.valueString(3);
            const bool isDomain = entry.type == kDomain;
            const QString serverName = rows.valueString(5);
            entry.name = isDomain && !serverName.isEmpty() ? serverName : rows.valueString(4);
            entry.parent = isDomain || rows.isNull(7) ? m_topGroup : rows.valueULongLong(7);
            entry.original = entry.isClone() ? rows.valueULongLong(8) : 0;
            entry.hasPlace =
                isDomain || (rows.valueBool(6) && (!entry.isClone() || entry.original != 0));
            entry.stored.id = rows.valueULongLong(9);
            entry.stored.name = rows.valueString(10);
            entry.stored.type = rows.valueInt(11);
            entry.stored.original_id = rows.valueULongLong(12);
            entry.stored.flags = rows.valueUInt(13);
        }
        return entries;
    }

    void merge(const std::vector<Entry>& entries)
    {
        std::vector<const Entry*> known, unknown;
        for (const Entry& entry : entries) {
            if (entry.hasPlace && entry.stored.id != 0)
                known.push_back(&entry);
            else if (entry.hasPlace && !entry.isOrphan)
                unknown.push_back(&entry);
        }
        if (!known.empty())
            update(known);
        if (!unknown.empty())
            create(unknown);
    }

    void update(const std::vector<const Entry*>& entries)
    {
        std::vector<ucgid_t> present, vanished;
        std::vector<const Entry*> smartGroups;
        for (const Entry* entry : entries) {
            const DB_UserCloneGroupItem& item = entry->stored;
            (entry->isOrphan ? vanished : present).push_back(item.id);
            if (entry->isClone()) {
                const bool hasMoved = item.original_id != entry->original;
                if (hasMoved)
                    dbObjectsChangeItemOriginalID(m_connection, item.id, entry->original);
                if (hasMoved || entry->isOrphan || (item.flags & FLAG_ORPHANED))
                    m_reported.emplace_back(item.id, false);
                continue;
            }
            if (item.name != entry->name || item.type != ItemType::Group)
                dbObjectsChangeNameAndType(m_connection, item.id, entry->name, ItemType::Group);
            if (item.flags & FLAG_AUTOMATIC_MEMBERSHIP)
                smartGroups.push_back(entry);
            m_reported.emplace_back(item.id, false);
        }
        dbObjectsAddFlags(m_connection, vanished, FLAG_DIRECTORY | FLAG_ORPHANED);
        dbObjectsAddFlags(m_connection, present, FLAG_DIRECTORY);
        dbObjectsClearFlags(m_connection, present, FLAG_ORPHANED);
        if (!smartGroups.empty())
            replaceFilters(smartGroups);
    }

    void replaceFilters(const std::vector<const Entry*>& groups) const
    {
        std::vector<ucgid_t> ids;
        QStringList rules;
        for (const Entry* group : groups) {
            ids.push_back(group->stored.id);
            rules.append(QString::fromLatin1(m_ruleOf(group->dn, group->name).toHex()));
        }
        ZT::DatabaseQuery replaced =
            execute("UPDATE admin.smart_filter f SET filter_data = decode(r.rule, 'hex') "
                    "FROM unnest(?::bigint[], ?::text[]) r (id, rule) WHERE f.ucg_id = r.id "
                    "RETURNING f.ucg_id",
                    ZT::idArray(ids), ZT::textArray(rules));
        QSet<ucgid_t> haveOne;
        while (replaced.next())
            haveOne.insert(replaced.valueULongLong(0));
        ZT::CopyRows missing;
        for (const Entry* group : groups) {
            if (!haveOne.contains(group->stored.id))
                missing.add(group->stored.id, m_ruleOf(group->dn, group->name));
        }
        addFilters(missing);
    }

    void addFilters(const ZT::CopyRows& filters) const
    {
        if (!filters.text().isEmpty())
            databaseFastCopy(m_connection, "admin.smart_filter (ucg_id, filter_data)",
                             {filters.text()});
    }

    void create(const std::vector<const Entry*>& entries)
    {
        ZT::DatabaseQuery newIds = execute(
            "SELECT nextval('admin.user_clone_group_id_seq') FROM generate_series(1, ?::int)",
            int(entries.size()));
        const qint64 now = QDateTime::currentSecsSinceEpoch();
        ZT::CopyRows items, filters;
        std::vector<ucgid_t> itemIds;
        std::vector<qint64> entryIds;
        for (const Entry* entry : entries) {
            const ucgid_t id = itemIds.emplace_back(newIds.nextULongLong());
            entryIds.push_back(entry->id);
            quint32 flags = FLAG_DIRECTORY;
            if (entry->type != kDomain)
                flags |= FLAG_AUTOMATIC_MEMBERSHIP;
            // A clone shows the texts of its original.
            const auto own = [&](const QString& text) {
                return entry->isClone() ? std::nullopt : std::optional(text);
            };
            items.add(id, int(entry->isClone() ? ItemType::GroupClone : ItemType::Group),
                      own(entry->name), own({}), entry->parent, idOrNull(entry->original), now, now,
                      flags);
            if (entry->type == kGroup)
                filters.add(id, m_ruleOf(entry->dn, entry->name));
            m_reported.emplace_back(id, true);
        }
        databaseFastCopy(m_connection,
                         "admin.user_clone_group (id, type, name, comment, parent_id, original_id, "
                         "date_created, date_modified, flags)",
                         {items.text()});
        dbUsersInheritParentAdminPermissions(m_connection, itemIds);
        addFilters(filters);
        execute("UPDATE admin.ldap_extract e SET ucg_id = n.item "
                "FROM unnest(?::bigint[], ?::bigint[]) n (entry, item) WHERE e.id = n.entry",
                ZT::idArray(entryIds), ZT::idArray(itemIds));
    }

    std::vector<ImportedItem> readReported() const
    {
        std::vector<ucgid_t> ids;
        for (const auto& [id, isNew] : m_reported)
            ids.push_back(id);
        const ItemsById items = dbObjectsGetItems(m_connection, ids);
        std::vector<ImportedItem> reported;
        for (const auto& [id, isNew] : m_reported) {
            if (const auto item = items.find(id); item != items.end())
                reported.push_back({item->second, isNew});
        }
        return reported;
    }

    const ZT::DatabaseConnectionPtr& m_connection;
    const DirectoryGroupRule& m_ruleOf;
    ucgid_t m_topGroup = 0;
    std::vector<std::pair<ucgid_t, bool>> m_reported; // and whether it is new
};

} // namespace

std::vector<ImportedItem> importLdapGroups(const ZT::DatabaseConnectionPtr& connection,
                                           const DirectoryGroupRule& ruleOf)
{
    return ZT::logFailure([&] { return DirectoryImport(connection, ruleOf).run(); },
                          "merge of ldap_extract data into user_clone_group failed, reason: %1");
}
