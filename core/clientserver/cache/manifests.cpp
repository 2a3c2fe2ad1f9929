/*
 * Keeps the manifests of the current model ready for devices and imaging servers. readModel parses
 * the stored ones after a change of the model and publishes a new Manifests with the cycle;
 * exchange follows in every cycle and renews what the inventory knows about the clients to be
 * imaged. It starts from what readModel has just left in m_newImaging, or else from what is
 * published. A Manifests is filled by its constructor and only read afterwards.
 */
#include "clientserver/cache/manifests.h"

#include "admindb/associations/associations.h"
#include "admindb/content/filesets.h"
#include "admindb/settings/name_value_pair.h"
#include "admindb/settings/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "runtime/db/query.h"
#include "runtime/names/platforms.h"

// Shared between an original and its duplicates, which differ only in id and name. The bytes are
// for sending, the message for those who need its fields.
struct Manifests::Content {
    gpb_client::UserManifest message;
    QByteArray bytes;
};

namespace {

constexpr int kSameAnswerMs = 1000;

TextsById toTexts(const std::unordered_map<quint32, QString>& texts)
{
    return TextsById(texts.begin(), texts.end());
}

// Also those that no device has logged on as yet.
std::unordered_set<ucgid_t> clientItems(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseQuery query(connection,
                            "SELECT id FROM admin.user_clone_group WHERE type NOT IN (?, ?, ?)");
    query.bindValues(int(ItemType::Group), int(ItemType::Clone), int(ItemType::GroupClone));
    std::unordered_set<ucgid_t> ids;
    while (query.next())
        ids.insert(query.valueULongLong(0));
    return ids;
}

} // namespace

Manifests::Manifests(gpb_client::UserManifestResponse&& stored, Texts texts,
                     const std::unordered_set<ucgid_t>& clients, bool desktopsJoin)
    : m_texts(std::move(texts)), m_desktopsJoin(desktopsJoin)
{
    m_entries.reserve(size_t(stored.manifests_size()) + size_t(stored.duplicatemanifests_size()));
    int unusable = 0;
    QString firstUnusable;
    bool isOwnerUnknown = false;
    // Takes both kinds of message. If the owner is known, it gets an entry without content, which
    // keeps find from falling back to a default manifest that isn't meant for this client.
    const auto leaveOut = [&](const auto& manifest) {
        const ucgid_t id = manifest.user_id();
        if (unusable++ == 0)
            firstUnusable = fillText("that of %1, lacks %2", id,
                                     QString::fromStdString(manifest.InitializationErrorString()));
        if (manifest.has_user_id())
            m_entries[id] = {.isClient = clients.contains(id)};
        else
            isOwnerUnknown = true;
    };
    for (gpb_client::UserManifest& manifest : *stored.mutable_manifests()) {
        if (!manifest.IsInitialized()) {
            leaveOut(manifest);
            continue;
        }
        const ucgid_t id = manifest.user_id();
        auto content = std::make_shared<Content>();
        // Built before the message is moved from below.
        content->bytes =
            buildUserManifest(manifest, m_texts.filesetNames, m_texts.revisionNames, false);
        content->bytes.squeeze();
        content->message = std::move(manifest);
        m_entries[id] = {std::move(content), std::nullopt, clients.contains(id)};
    }
    // Only after the originals, because a duplicate borrows the content of an entry that must
    // already be there. If that entry was left out as unusable, the duplicate has no content
    // either.
    for (const gpb_client::UserManifestDuplicate& duplicate : stored.duplicatemanifests()) {
        if (!duplicate.IsInitialized()) {
            leaveOut(duplicate);
            continue;
        }
        const ucgid_t id = duplicate.user_id();
        const auto source = m_entries.find(duplicate.duplicated_user_id());
        if (source == m_entries.end())
            logMessage(kLogFatal, "Error finding original manifest %1 for user id %2. Skipping.",
                       duplicate.duplicated_user_id(), id);
        m_entries[id] = {source == m_entries.end() ? nullptr : source->second.content,
                         duplicate.client_name(), clients.contains(id)};
    }
    // The unusable manifest may belong to any client that has no entry. With clients 4, 5 and 6
    // and entries for 4 and 5, client 6 gets an empty one and so no default manifest; the existing
    // entries stay as they are.
    if (isOwnerUnknown) {
        for (const ucgid_t id : clients)
            m_entries.try_emplace(id, Entry{.isClient = true});
    }
    if (unusable > 0)
        logMessage(kLogFatal,
                   "%1 of the stored manifests are no use, and their clients get none. "
                   "The first, %2",
                   unusable, firstUnusable);
}

bool Manifests::hasOwnManifest(ucgid_t id) const
{
    // The two shared manifests have entries too but belong to nobody. An entry without content
    // still counts as the client's own.
    return id != kDefaultManifestId && id != kAutoAddManifestId && m_entries.contains(id);
}

bool Manifests::isOfClient(ucgid_t id) const
{
    return hasOwnManifest(id) && m_entries.at(id).isClient;
}

const Manifests::Entry* Manifests::find(const Wanted& wanted) const
{
    // The default is considered only where there is no entry at all, not where one lacks content.
    // If desktops join, a Windows computer without an entry gets the manifest for
    // kAutoAddManifestId and an Android device that for kDefaultManifestId; if not, both get the
    // latter.
    auto entry = m_entries.find(wanted.id);
    if (entry == m_entries.end() && wanted.isDefaultAllowed)
        entry = m_entries.find(m_desktopsJoin && isDesktopPlatform(wanted.platform)
                                   ? kAutoAddManifestId
                                   : kDefaultManifestId);
    return entry == m_entries.end() || !entry->second.content ? nullptr : &entry->second;
}

QByteArray Manifests::getUserManifestBytes(const Wanted& wanted) const
{
    const Entry* const entry = find(wanted);
    // The bytes may be those of an original or a default, so the id asked for is put into what is
    // returned.
    return entry ? withManifestUserId(entry->content->bytes, wanted.id) : QByteArray();
}

gpb_client::UserManifest Manifests::getUserManifest(const Wanted& wanted) const
{
    gpb_client::UserManifest manifest;
    if (const Entry* const entry = find(wanted)) {
        // Works on a copy, because the content also serves others: id, name and texts are filled
        // in for this one answer. Without an entry the result is an empty message.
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
    // The message belongs to this object, so the caller has to keep the object while using it. It
    // still carries the id and name of the original, unlike the answers above.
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
    // Held while the bytes are made, so that servers asking at the same moment wait for one answer
    // and share it.
    const std::lock_guard lock(m_sentMutex);
    // The same model isn't reason enough to keep an answer: locks and inventory data change
    // without a new number. One made at 0 ms serves until 1000 ms and is then made again.
    if (m_sentModel != modelNumber || m_sentUntil.hasExpired()) {
        m_sent = m_imaging.get()->toBytes(modelNumber);
        m_sentModel = modelNumber;
        m_sentUntil = QDeadlineTimer(kSameAnswerMs);
    }
    return m_sent;
}

bool ManifestCache::readModel(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle)
{
    gpb_client::UserManifestResponse stored;
    DB_NameValuePair pair;
    pair.getFromDB(connection, userManifestResponseCacheKey()); // none before the first update
    // The partial form accepts manifests that lack required fields, so that one of them doesn't
    // cost all the others; they are sorted out one by one later. An empty value parses as a
    // response without manifests.
    if (const QByteArray bytes = pair.decryptedValue();
        !stored.ParsePartialFromArray(bytes.constData(), int(bytes.size()))) {
        logMessage(kLogFatal,
                   "The stored manifests can't be read; those of model %1 are served meanwhile",
                   ServerDBCache::instance().getModelNumber());
        return false;
    }
    logMessage(kLogDebug, "Refreshing manifest cache with %1 items.",
               stored.manifests_size() + stored.duplicatemanifests_size());
    Manifests::Texts texts{toTexts(dbFilesetsGetNameHash(connection)),
                           toTexts(dbFilesetsGetRevisionNameHash(connection)),
                           toTexts(dbAssociationTimeslotGetAllICalData(connection))};
    // Not as the process knows them: these may be from before the model.
    const gpb_server::Preferences preferences = DB_Preferences::getPreferences(connection, false);

    // Noted before anything is filled in. Otherwise a cycle that fails would leave its imaging
    // manifests behind, and the exchange of the next one would take them for new.
    cycle.onRollback([this] { m_newImaging.reset(); });
    m_newImaging.emplace();
    for (const gpb_client::UserManifest& manifest : stored.manifests()) {
        if (manifest.IsInitialized())
            m_newImaging->add(manifest, texts.filesetNames, texts.revisionNames);
    }
    m_newImaging->addRecordedHardware(connection);
    // Comes last, since it moves from stored and texts, which the loop above still reads.
    cycle.publish(m_manifests,
                  Manifests(std::move(stored), std::move(texts), clientItems(connection),
                            preferences.has_committed_auto_add_new_desktop_clients()));
    return true;
}

void ManifestCache::exchange(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle)
{
    // Leaves m_newImaging empty for the next cycle. Without new manifests a copy of the published
    // ones is renewed, so readers keep a complete set until the commit.
    ImagingManifests imaging = std::exchange(m_newImaging, std::nullopt).value_or(*m_imaging.get());
    imaging.getImagingInformationFromInventory(connection);
    cycle.publish(m_imaging, std::move(imaging));
}
