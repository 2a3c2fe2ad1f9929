#include "manifests.h"

#include "admindb/associations/associations.h"
#include "admindb/clients/items.h"
#include "admindb/content/dependencies.h"
#include "admindb/content/filesets.h"
#include "filesets/formats/manifest_blob.h"
#include "filesets/formats/variant_maps.h"
#include "filesets/store/fileset_paths.h"
#include "runtime/db/query.h"
#include "runtime/host/files.h"
#include "runtime/paths.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <deque>

namespace {

constexpr qint64 kLargestPolicy = 1 << 20;

// The tree of clients, groups and clones.
class Tree {
public:
    struct Item {
        int type = 0;
        std::string name;
        ucgid_t parent = 0;
        bool isSmart = false;
        std::vector<ucgid_t> clones;
    };

    explicit Tree(const ZT::DatabaseConnectionPtr& connection)
    {
        ZT::DatabaseQuery rows(connection, "SELECT id, type, name, parent_id, original_id, flags, "
                                           "id IN (SELECT ucg_id FROM admin.smart_filter) "
                                           "FROM admin.user_clone_group");
        while (rows.next()) {
            const ucgid_t id = rows.valueULongLong(0);
            Item& item = m_items[id];
            item.type = rows.valueInt(1);
            item.name = rows.valueStdString(2);
            item.parent = rows.valueULongLong(3);
            item.isSmart = rows.valueBool(6) || (item.type == ItemType::Group &&
                                                 (rows.valueUInt(5) & FLAG_AUTOMATIC_MEMBERSHIP));
            if (isCloneType(item.type))
                m_items[rows.valueULongLong(4)].clones.push_back(id);
        }
    }

    const std::map<ucgid_t, Item>& items() const { return m_items; }

    // The items whose associations count for `start`, with the number of levels up to each. A clone
    // is as near as its original. What a smart group gets comes with that group's own manifest.
    std::map<ucgid_t, quint32> reachedFrom(ucgid_t start, quint32 firstDistance) const
    {
        std::map<ucgid_t, quint32> reached;
        std::deque<std::pair<ucgid_t, quint32>> next{{start, firstDistance}}; // nearest first
        while (!next.empty()) {
            const auto [id, distance] = next.front();
            next.pop_front();
            const auto item = m_items.find(id);
            if (id == 0 || item == m_items.end() || !reached.emplace(id, distance).second)
                continue;
            next.emplace_back(item->second.parent, distance + 1);
            for (const ucgid_t clone : item->second.clones) {
                if (!isSmart(m_items.at(clone).parent))
                    next.emplace_front(clone, distance);
            }
        }
        std::erase_if(reached,
                      [&](const auto& it) { return it.first != start && isSmart(it.first); });
        return reached;
    }

private:
    bool isSmart(ucgid_t id) const
    {
        const auto item = m_items.find(id);
        return item != m_items.end() && item->second.isSmart;
    }

    std::map<ucgid_t, Item> m_items;
};

// One fileset of an association, at distance 0.
struct Offer {
    gpb_client::UserManifestFileset entry;
    bool isImaging = false;
    std::optional<QStringList> bundles; // of a policy
};

// Turns associations into offers.
class Catalogue {
public:
    explicit Catalogue(const ZT::DatabaseConnectionPtr& connection)
        : m_connection(connection), m_dependencies(dbFilesetsGetAllFilesetDependencies(connection))
    {
        ZT::DatabaseQuery rows(connection,
                               "SELECT r.id, fileset_id, version, is_default, "
                               "(SELECT f.id FROM admin.file f WHERE r.count = 1 "
                               " AND fileset_revision_id = r.id AND data_fork_size <= ? LIMIT 1) "
                               "FROM admin.fileset_revision r");
        rows.addBindValue(kLargestPolicy);
        while (rows.next()) {
            m_revisions[rows.valueUInt(0)] = {rows.valueUInt(1), rows.valueUInt(2),
                                              policyBundles(rows.valueUInt(4))};
            if (rows.valueBool(3))
                m_defaults[rows.valueUInt(1)] = rows.valueUInt(0);
            else
                m_defaults.try_emplace(rows.valueUInt(1), 0);
        }
    }

    void addOffers(const DB_Association& association, std::vector<Offer>& offers)
    {
        for (const quint32 fileset : filesetsOf(association.fileset_or_group_id)) {
            const auto pinned =
                std::ranges::find_if(association.pinned_fileset_revisions, [&](quint32 id) {
                    return m_revisions.at(id).fileset == fileset;
                });
            const bool byDefault = pinned == association.pinned_fileset_revisions.end();
            const quint32 revision = byDefault ? m_defaults[fileset] : *pinned;
            if (revision != 0)
                offers.push_back({entryFor(association, revision, byDefault),
                                  association.is_imaging, m_revisions.at(revision).bundles});
        }
    }

private:
    struct Revision {
        quint32 fileset = 0;
        quint32 version = 0;
        std::optional<QStringList> bundles;
    };

    // Nothing unless the file is a policy.
    static std::optional<QStringList> policyBundles(quint32 fileId)
    {
        if (fileId == 0)
            return std::nullopt;
        const QVariantMap policy =
            parsePlist(
                readFileContents(filesetRevisionZtdPath(serverPaths().dataFolder, fileId, 'D')))
                .values;
        if (!policy.contains("payloads"))
            return std::nullopt;
        QStringList bundles;
        for (const QVariant& payload : elementsOf(policy["payloads"]))
            bundles.append(payload.toMap().value("bundle_id").toString());
        bundles.removeAll(QString());
        bundles.removeDuplicates();
        return bundles;
    }

    const std::vector<quint32>& filesetsOf(quint32 target)
    {
        const auto [found, isNew] = m_targets.try_emplace(target);
        if (isNew)
            found->second = m_defaults.contains(target)
                                ? std::vector{target}
                                : dbFilesetsBelowGroup(m_connection, target);
        return found->second;
    }

    gpb_client::UserManifestFileset entryFor(const DB_Association& association, quint32 revision,
                                             bool byDefault)
    {
        gpb_client::UserManifestFileset entry;
        entry.set_id(m_revisions.at(revision).fileset);
        entry.set_revision_id(revision);
        entry.set_version(m_revisions.at(revision).version);
        entry.set_revision_selected_by_default(byDefault);
        entry.set_association_id(association.id);
        entry.set_kiosk(association.is_kiosk);
        entry.set_download_time(association.download_date_time);
        entry.set_activate_time(association.activate_date_time);
        entry.set_passive_time(association.inactive_date_time);
        entry.set_delete_time(association.deletion_date_time);
        entry.set_reboot_deadline_time(quint32(association.reboot_deadline_date_time));
        if (association.allowed_timeslot_id != 0)
            entry.set_allowed_timeslot_id(association.allowed_timeslot_id);
        if (gpb_server::LicenseAssignmentType_IsValid(int(association.license_assignment)))
            entry.set_license_assignment(
                gpb_server::LicenseAssignmentType(association.license_assignment));
        IDSet known{revision}; // they may form a circle
        addDependencies(entry, revision, known);
        return entry;
    }

    // Each once, after its own.
    void addDependencies(gpb_client::UserManifestFileset& entry, quint32 revision, IDSet& known)
    {
        for (const FilesetDependencyRow& row : m_dependencies[revision]) {
            const auto neededRevision = quint32(row.resolvedRevisionId);
            if (!known.insert(neededRevision).second)
                continue;
            addDependencies(entry, neededRevision, known);
            gpb_client::UserFilesetDependency& needed = *entry.add_dependencies();
            needed.set_fileset_id(quint32(row.dependencyFilesetId));
            needed.set_fileset_revision_id(neededRevision);
            needed.set_version(m_revisions.at(neededRevision).version);
            needed.set_revision_selected_by_default(row.followsDefault);
        }
    }

    const ZT::DatabaseConnectionPtr m_connection;
    FilesetDependencyMap m_dependencies;
    std::unordered_map<quint32, Revision> m_revisions;
    std::unordered_map<quint32, quint32> m_defaults; // of every fileset; 0 when it has none
    std::unordered_map<quint32, std::vector<quint32>> m_targets;
};

using OffersByItem = std::unordered_map<ucgid_t, std::vector<Offer>>;

struct Candidate {
    const Offer* offer;
    quint32 distance;
};

// For each fileset the nearest offer, and of equally near ones the latest; by association.
std::vector<Candidate> winners(const OffersByItem& offers,
                               const std::map<ucgid_t, quint32>& reached)
{
    std::map<std::pair<bool, quint32>, Candidate> best;
    for (const auto& [item, distance] : reached) {
        const auto own = offers.find(item);
        if (own == offers.end())
            continue;
        for (const Offer& offer : own->second) {
            Candidate& kept =
                best.try_emplace({offer.isImaging, offer.entry.id()}, Candidate{&offer, distance})
                    .first->second;
            if (std::pair(distance, kept.offer->entry.association_id()) <
                std::pair(kept.distance, offer.entry.association_id()))
                kept = {&offer, distance};
        }
    }
    std::vector<Candidate> list;
    for (const auto& [fileset, candidate] : best)
        list.push_back(candidate);
    std::ranges::stable_sort(list, {},
                             [](const Candidate& it) { return it.offer->entry.association_id(); });
    return list;
}

void addTo(gpb_client::UserManifest& manifest, const Offer& offer, quint32 distance)
{
    if (offer.isImaging || !offer.bundles) {
        auto& entry = *(offer.isImaging ? manifest.add_imagingfilesets() : manifest.add_filesets());
        entry = offer.entry;
        entry.set_distance_to_target(distance);
        return;
    }
    for (const QString& bundle : *offer.bundles) {
        gpb_client::UserManifestRestriction& restriction = *manifest.add_restrictions();
        restriction.set_bundle_id(bundle.toStdString());
        restriction.set_fileset_id(offer.entry.id());
        restriction.set_fileset_revision_id(offer.entry.revision_id());
        restriction.set_fileset_version(offer.entry.version());
        restriction.set_distance_to_target(distance);
        restriction.set_association_id(offer.entry.association_id());
    }
}

} // namespace

gpb_client::UserManifestResponse makeManifests(const ZT::DatabaseConnectionPtr& connection,
                                               qint32 modelNumber)
{
    const Tree tree(connection);
    Catalogue catalogue(connection);
    OffersByItem offers;
    for (const auto& [id, association] : dbAssociationsGetAllItems(connection))
        catalogue.addOffers(association, offers[association.user_group_id]);

    gpb_client::UserManifestResponse response;
    std::unordered_map<std::string, ucgid_t> firstWithContent;
    const auto add = [&](ucgid_t id, const std::string& name, ucgid_t start, quint32 distance) {
        gpb_client::UserManifest manifest;
        for (const Candidate& winner : winners(offers, tree.reachedFrom(start, distance)))
            addTo(manifest, *winner.offer, winner.distance);
        if (manifest.imagingfilesets().empty()) {
            const auto [first, isNew] =
                firstWithContent.try_emplace(manifest.SerializePartialAsString(), id);
            if (!isNew) {
                gpb_client::UserManifestDuplicate& duplicate = *response.add_duplicatemanifests();
                duplicate.set_user_id(id);
                duplicate.set_client_name(name);
                duplicate.set_duplicated_user_id(first->second);
                return;
            }
        }
        manifest.set_model_number(modelNumber);
        manifest.set_user_id(id);
        manifest.set_client_name(name);
        *response.add_manifests() = std::move(manifest);
    };

    const ucgid_t autoAddGroup =
        ZT::DatabaseQuery(connection, "SELECT auto_add_new_clients FROM admin.preferences")
            .nextULongLong();
    add(kDefaultManifestId, {}, 0, 0);
    add(kAutoAddManifestId, {}, autoAddGroup, 1); // as for a client in that group
    for (const auto& [id, item] : tree.items()) {
        if (item.type == ItemType::Client || item.isSmart)
            add(id, item.name, id, item.isSmart ? 1 : 0); // as seen from a member
    }
    return response;
}
