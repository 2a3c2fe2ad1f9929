#include "clientserver/cache/manifests.h"

#include "admindb/associations/associations.h"
#include "admindb/settings/name_value_pair.h"
#include "clientserver/cache/server_db_cache.h"
#include "runtime/db/query.h"

struct Manifests::Content {
    gpb_client::UserManifest message;
    QByteArray bytes;
};

namespace {

TextsById toTexts(const std::unordered_map<quint32, QString>& texts)
{
    return TextsById(texts.begin(), texts.end());
}

// Also those that no device has logged on as yet.
std::unordered_set<ucgid_t> clientItems(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseQuery query(connection,
                            "SELECT id FROM admin.user_clone_group WHERE type NOT IN (?, ?)");
    query.bindValues(int(ItemType::Group), int(ItemType::GroupClone));
    std::unordered_set<ucgid_t> ids;
    while (query.next())
        ids.insert(query.valueULongLong(0));
    return ids;
}

} // namespace

Manifests::Manifests(gpb_client::UserManifestResponse&& stored, Texts texts,
                     const std::unordered_set<ucgid_t>& clients)
    : m_texts(std::move(texts))
{
    m_entries.reserve(size_t(stored.manifests_size()) + size_t(stored.duplicatemanifests_size()));
    for (gpb_client::UserManifest& manifest : *stored.mutable_manifests()) {
        const ucgid_t id = manifest.user_id();
        auto content = std::make_shared<Content>();
        content->bytes =
            buildUserManifest(manifest, m_texts.filesetNames, m_texts.revisionNames, false);
        content->bytes.squeeze();
        content->message = std::move(manifest);
        m_entries[id] = {std::move(content), std::nullopt, clients.contains(id)};
    }
    for (const gpb_client::UserManifestDuplicate& duplicate : stored.duplicatemanifests()) {
        const ucgid_t id = duplicate.user_id();
        if (const auto source = m_entries.find(duplicate.duplicated_user_id());
            source != m_entries.end())
            m_entries[id] = {source->second.content, duplicate.client_name(), clients.contains(id)};
        else
            logMessage(kLogFatal, "Error finding original manifest %1 for user id %2. Skipping.",
                       duplicate.duplicated_user_id(), id);
    }
}

bool Manifests::hasOwnManifest(ucgid_t id) const
{
    return id != kDefaultManifestId && id != kAutoAddManifestId && m_entries.contains(id);
}

bool Manifests::isOfClient(ucgid_t id) const
{
    return hasOwnManifest(id) && m_entries.at(id).isClient;
}

const Manifests::Entry* Manifests::find(const Wanted& wanted) const
{
    auto entry = m_entries.find(wanted.id);
    if (entry == m_entries.end() && wanted.isDefaultAllowed)
        entry = m_entries.find(desktopAutoAddApplies(wanted.platform) ? kAutoAddManifestId
                                                                      : kDefaultManifestId);
    return entry == m_entries.end() ? nullptr : &entry->second;
}

QByteArray Manifests::getUserManifestBytes(const Wanted& wanted) const
{
    const Entry* const entry = find(wanted);
    return entry ? withManifestUserId(entry->content->bytes, wanted.id) : QByteArray();
}

gpb_client::UserManifest Manifests::getUserManifest(const Wanted& wanted) const
{
    gpb_client::UserManifest manifest;
    if (const Entry* const entry = find(wanted)) {
        manifest = entry->content->message;
        manifest.set_user_id(wanted.id);
        if (entry->name)
            manifest.set_client_name(*entry->name);
        fillManifestFilesetNames(manifest, m_texts.filesetNames, m_texts.revisionNames);
        fillManifestTimeslots(manifest, m_texts.timeslots);
    }
    return manifest;
}

const gpb_client::UserManifest* Manifests::contentFor(const Wanted& wanted) const
{
    const Entry* const entry = find(wanted);
    return entry ? &entry->content->message : nullptr;
}

ManifestCache& ManifestCache::instance()
{
    static auto* const cache = new ManifestCache; // a thread may still ask at exit
    return *cache;
}

QByteArray ManifestCache::getImagingManifests() const
{
    logMessage(kLogDebug, "ServerDBCache::getImagingManifests - generate Imaging Manifest (we have "
                          "inventory data)");
    // The number first: it follows its manifests, so that these are never older.
    const qint32 modelNumber = ServerDBCache::instance().getModelNumber();
    return m_imaging.get()->toBytes(modelNumber);
}

bool ManifestCache::readModel(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle)
{
    gpb_client::UserManifestResponse stored;
    if (DB_NameValuePair pair; pair.getFromDB(connection, userManifestResponseCacheKey()) &&
                               !pair.parseValueInto(stored)) {
        logMessage(kLogFatal,
                   "The stored manifests can't be read; those of model %1 are served meanwhile",
                   ServerDBCache::instance().getModelNumber());
        return false;
    }
    logMessage(kLogDebug, "Refreshing manifest cache with %1 items.",
               stored.manifests_size() + stored.duplicatemanifests_size());
    const ServerDBCache& cache = ServerDBCache::instance();
    Manifests::Texts texts{toTexts(*cache.filesetNameHash()),
                           toTexts(*cache.filesetRevisionNameHash()),
                           toTexts(dbAssociationTimeslotGetAllICalData(connection))};

    cycle.onRollback([this] { m_newImaging.reset(); });
    m_newImaging.emplace();
    for (const gpb_client::UserManifest& manifest : stored.manifests())
        m_newImaging->add(manifest, texts.filesetNames, texts.revisionNames);
    m_newImaging->addRecordedHardware(connection);
    cycle.publish(m_manifests,
                  Manifests(std::move(stored), std::move(texts), clientItems(connection)));
    return true;
}

void ManifestCache::exchange(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle)
{
    ImagingManifests imaging = std::exchange(m_newImaging, std::nullopt).value_or(*m_imaging.get());
    imaging.getImagingInformationFromInventory(connection);
    cycle.publish(m_imaging, std::move(imaging));
}
