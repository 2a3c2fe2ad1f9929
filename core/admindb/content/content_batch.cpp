#include "admindb/content/content_batch.h"

#include "admindb/content/content_changes.h"
#include "admindb/content/content_tree.h"
#include "admindb/content/fileset_changes.h"
#include "admindb/content/filesets.h"
#include "admindb/content/id_columns.h"
#include "admindb/content/revision_scripts.h"
#include "admindb/refusal.h"
#include "admindb/result_codes.h"
#include "runtime/db/fast_copy.h"
#include "runtime/text/text_forms.h"

#include <QHash>

#include <map>
#include <ranges>

namespace {

// Two names are the same when they are stored alike.
QByteArray storedName(const QString& name)
{
    QByteArray bytes = name.toUtf8();
    if (const qsizetype zero = bytes.indexOf('\0'); zero >= 0)
        bytes.truncate(zero);
    return bytes;
}

// Ascending.
std::vector<quint32> drawIds(const ZT::DatabaseConnectionPtr& connection, size_t count)
{
    if (count == 0)
        return {};
    return selectIds(connection,
                     "SELECT nextval('admin.object_id_seq') FROM generate_series(1, ?::bigint)",
                     count);
}

void copyIn(const ZT::DatabaseConnectionPtr& connection, const QString& table,
            const ZT::CopyRows& rows)
{
    if (!rows.text().isEmpty())
        databaseFastCopy(connection, table, {rows.text()});
}

constexpr char kDescriptorTable[] = "admin.security_descriptor (object_id, sd)";

// Decides first which folders are new, and then writes them all at once.
class BatchFolderCreator {
public:
    // The id of a row, or -1, -2 … for the folders that are still to be written.
    using Handle = qint64;

    explicit BatchFolderCreator(const ZT::DatabaseConnectionPtr& connection)
        : m_connection(connection)
    {}

    // To be called for a parent before createFolder.
    void readChildren(const std::vector<Handle>& parents)
    {
        std::vector<quint32> unread;
        for (const Handle parent : parents) {
            if (parent >= 0 && m_readParents.insert(quint32(parent)).second)
                unread.push_back(quint32(parent));
        }
        if (unread.empty())
            return;
        ZT::DatabaseQuery query(m_connection, "SELECT parent_id, name, id FROM admin.folder WHERE "
                                              "parent_id = ANY(?::bigint[]) ORDER BY id DESC");
        query.addBindValue(ZT::idArray(unread));
        while (query.next())
            m_byName.insert({query.valueUInt(0), query.valueByteArray(1)}, query.valueUInt(2));
    }

    Handle createFolder(const DB_Folder& folder, Handle parent)
    {
        Handle& handle = m_byName[{parent, storedName(folder.name)}];
        if (handle == 0) {
            m_new.emplace_back(&folder, parent);
            handle = -Handle(m_new.size());
        }
        return handle;
    }

    void write()
    {
        m_newIds = drawIds(m_connection, m_new.size());
        ZT::CopyRows rows;
        ZT::CopyRows descriptors;
        for (size_t i = 0; i < m_new.size(); ++i) {
            const DB_Folder& folder = *m_new[i].first;
            rows.add(m_newIds[i], idOf(m_new[i].second), folder.name, folder.comment,
                     folder.unix_owner_id, folder.unix_group_id, folder.unix_mode,
                     folder.date_created, folder.date_modified, folder.folder_flags);
            if (!folder.sd.isEmpty())
                descriptors.add(m_newIds[i], folder.sd);
        }
        copyIn(m_connection,
               "admin.folder (id, parent_id, name, comment, unix_owner_id, unix_group_id, "
               "unix_mode, date_created, date_modified, folder_flags)",
               rows);
        copyIn(m_connection, kDescriptorTable, descriptors);
    }

    quint32 idOf(Handle handle) const
    {
        return handle >= 0 ? quint32(handle) : m_newIds[size_t(-handle - 1)];
    }

private:
    const ZT::DatabaseConnectionPtr m_connection;
    IDSet m_readParents;
    QHash<std::pair<Handle, QByteArray>, Handle> m_byName;  // by parent and name
    std::vector<std::pair<const DB_Folder*, Handle>> m_new; // with their parents
    std::vector<quint32> m_newIds;
};

// Each id once, after its parent; of records with the same id the last. Nothing for a cycle.
std::optional<std::vector<DB_Folder*>> placeContainerFolders(std::vector<DB_Folder>& folders)
{
    enum State { Waiting, OnPath, Placed };
    struct Entry {
        DB_Folder* folder;
        State state;
    };
    std::unordered_map<quint32, Entry> entries;
    for (DB_Folder& folder : folders)
        entries[folder.id] = {&folder, Waiting};

    std::vector<DB_Folder*> ordered;
    for (const DB_Folder& start : folders) {
        std::vector<Entry*> path; // upwards
        auto above = entries.find(start.id);
        while (above != entries.end() && above->second.state == Waiting) {
            above->second.state = OnPath;
            path.push_back(&above->second);
            above = entries.find(above->second.folder->parent_id);
        }
        if (above == entries.end()) {
            logMessage(kLogDebug, "Top-level folder found with ID %1, parent ID %2",
                       path.back()->folder->id, path.back()->folder->parent_id);
        } else if (above->second.state == OnPath) {
            logMessage(kLogFatal, "Cycle found in fileset container!");
            path.push_back(&above->second);
            constexpr size_t kMostLines = 100; // a cycle can be as long as the payload allows
            for (size_t i = path.size() - std::min(path.size(), kMostLines); i < path.size(); ++i)
                logMessage(kLogFatal, "     Folder in cycle: ID %1", path[i]->folder->id);
            return std::nullopt;
        }
        for (auto entry = path.rbegin(); entry != path.rend(); ++entry) {
            (*entry)->state = Placed;
            ordered.push_back((*entry)->folder);
        }
    }
    return ordered;
}

// Filesets share folders: one that the console has seen may have gone with another fileset's.
void requireOuterFolders(const ZT::DatabaseConnectionPtr& connection,
                         const ContainerRecords& records)
{
    IDSet held;
    for (const DB_Folder& folder : records.folders)
        held.insert(folder.id);
    IDSet outer;
    const auto note = [&](quint32 parentId) {
        if (parentId >= kFirstOrdinaryFolder && !held.contains(parentId))
            outer.insert(parentId);
    };
    for (const DB_Folder& folder : records.folders)
        note(folder.parent_id);
    for (const DB_File& file : records.files)
        note(file.parent_id);
    if (!dbFoldersExist(connection, outer))
        throw Refusal(admin_result::kWrongParameter);
}

IdPairs createFolders(const ZT::DatabaseConnectionPtr& connection,
                      const std::vector<DB_Folder*>& ordered)
{
    std::vector<WantedFolder> wanted;
    std::unordered_map<quint32, size_t> places; // in `wanted`
    for (const DB_Folder* record : ordered) {
        if (record->id < kFirstOrdinaryFolder)
            continue;
        WantedFolder folder{*record, std::nullopt};
        folder.row.date_created = folder.row.date_modified = 0;
        folder.row.parent_id = std::max(record->parent_id, kRootFolder);
        if (const auto parent = places.find(record->parent_id); parent != places.end())
            folder.parent = parent->second;
        places.emplace(record->id, wanted.size());
        wanted.push_back(std::move(folder));
    }
    const std::vector<quint32> ids = dbFoldersFindOrCreate(connection, wanted);
    IdPairs pairs;
    for (const DB_Folder* record : ordered) {
        const auto place = places.find(record->id);
        pairs.emplace_back(record->id, place == places.end() ? record->id : ids[place->second]);
        logMessage(kLogTrace, "Batch Create FolderID: %1", record->id);
    }
    return pairs;
}

struct Room {
    std::vector<bool> getsRow;                    // for each of the files
    std::unordered_map<quint32, size_t> replaced; // deleted rows, and which file comes for each
};

Room makeRoom(const ZT::DatabaseConnectionPtr& connection, const std::vector<DB_File>& files,
              quint32 revisionId, ExistingFiles existing)
{
    Room room{std::vector<bool>(files.size(), true), {}};
    if (existing == ExistingFiles::AddBeside)
        return room;
    IDSet parents;
    QHash<FilePlace, size_t> takenBy;
    takenBy.reserve(qsizetype(files.size()));
    for (size_t i = 0; i < files.size(); ++i) {
        parents.insert(files[i].parent_id);
        const FilePlace place{files[i].parent_id, storedName(files[i].name)};
        const auto earlier = takenBy.find(place);
        if (earlier == takenBy.end())
            takenBy.insert(place, i);
        else
            room.getsRow[existing == ExistingFiles::Skip ? i : std::exchange(*earlier, i)] = false;
    }
    for (const PlacedFile& stored : dbFilesInFolders(connection, revisionId, parents)) {
        const auto newcomer = takenBy.constFind(stored.place);
        if (newcomer == takenBy.cend())
            continue;
        if (existing == ExistingFiles::Skip)
            room.getsRow[*newcomer] = false;
        else
            room.replaced.emplace(stored.id, *newcomer);
    }
    const auto ids = std::views::keys(room.replaced);
    dbFilesBatchDeleteItems(connection, IDSet(ids.begin(), ids.end()), revisionId);
    return room;
}

// The new files have no contents yet, and their ids must stay as they are answered: embedding and
// ordering the scripts is left to the saving that completes the batch.
void passStoredScriptsOn(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                         const Replacements& replacements)
{
    if (replacements.isEmpty())
        return;
    PropertyMap properties = dbFilesetReturnProperties(connection, revisionId);
    if (passScriptsOn(replacements, properties))
        dbStoreProperties(connection, revisionId, properties);
}

void createFiles(const ZT::DatabaseConnectionPtr& connection, const std::vector<DB_File>& files,
                 quint32 revisionId, ExistingFiles existing, IdPairs& pairs)
{
    const auto [getsRow, replaced] = makeRoom(connection, files, revisionId, existing);
    const size_t firstPair = pairs.size();
    const std::vector<quint32> ids =
        drawIds(connection, size_t(std::count(getsRow.begin(), getsRow.end(), true)));
    auto nextId = ids.begin();
    ZT::CopyRows rows;
    ZT::CopyRows descriptors;
    for (size_t i = 0; i < files.size(); ++i) {
        const DB_File& file = files[i];
        const quint32 id = getsRow[i] ? *nextId++ : 0;
        pairs.emplace_back(file.id, id);
        logMessage(kLogTrace, "Batch Create FileID: %1", file.id);
        if (id == 0)
            continue;
        rows.add(id, revisionId, file.parent_id, file.name, "", file.zephtor_bits,
                 file.creation_date, file.modification_date, file.mac_file_type, file.mac_creator,
                 file.unix_owner_id, file.unix_group_id, file.unix_mode, file.file_flags);
        if (!file.sd.isEmpty())
            descriptors.add(id, file.sd);
    }
    ZT::logFailure(
        [&] {
            copyIn(connection,
                   "admin.file (id, fileset_revision_id, parent_id, name, comment, zephtor_bits, "
                   "creation_date, modification_date, mac_file_type, mac_creator, unix_owner_id, "
                   "unix_group_id, unix_mode, file_flags)",
                   rows);
            copyIn(connection, kDescriptorTable, descriptors);
        },
        "[createFile] unable to create batch file, reason: %1");

    Replacements replacements;
    for (const auto& [id, place] : replaced)
        replacements.insert(id, pairs[firstPair + place].second);
    passStoredScriptsOn(connection, revisionId, replacements);
}

} // namespace

std::optional<IdPairs> batchCreateFilesFolders(const ZT::DatabaseConnectionPtr& connection,
                                               ContainerRecords records, quint32 revisionId,
                                               ExistingFiles existing)
{
    const auto ordered = placeContainerFolders(records.folders);
    if (!ordered)
        return std::nullopt;
    requireOuterFolders(connection, records);
    return ZT::logFailure(
        [&] {
            logMessage(kLogDebug, "Batch Create: %1 folders", ordered->size());
            IdPairs pairs = createFolders(connection, *ordered);

            logMessage(kLogDebug, "Batch Create: %1 files", records.files.size());
            const std::unordered_map<quint32, quint32> folderIds(pairs.begin(), pairs.end());
            for (DB_File& file : records.files) {
                const auto parent = folderIds.find(file.parent_id);
                file.parent_id = std::max(
                    parent == folderIds.end() ? file.parent_id : parent->second, kRootFolder);
            }
            createFiles(connection, records.files, revisionId, existing, pairs);
            dbFilesetRevisionSetIsModified(connection, {revisionId});
            return pairs;
        },
        "[%1] Exception caught: %2", __func__);
}

std::vector<quint32> dbFoldersFindOrCreate(const ZT::DatabaseConnectionPtr& connection,
                                           const std::vector<WantedFolder>& folders)
{
    std::vector<size_t> depths;
    std::map<size_t, std::vector<size_t>> levels;
    for (const WantedFolder& folder : folders) {
        depths.push_back(folder.parent ? depths[*folder.parent] + 1 : 0);
        levels[depths.back()].push_back(depths.size() - 1);
    }

    BatchFolderCreator creator(connection);
    std::vector<BatchFolderCreator::Handle> handles(folders.size());
    ZT::logFailure(
        [&] {
            for (const auto& [depth, places] : levels) {
                std::vector<BatchFolderCreator::Handle> parents;
                for (const size_t place : places) {
                    const WantedFolder& folder = folders[place];
                    parents.push_back(folder.parent ? handles[*folder.parent]
                                                    : folder.row.parent_id);
                }
                creator.readChildren(parents);
                for (size_t i = 0; i < places.size(); ++i)
                    handles[places[i]] = creator.createFolder(folders[places[i]].row, parents[i]);
            }
            creator.write();
        },
        "[createFolder] Error creating folder in batch, reason: %1");

    std::vector<quint32> ids;
    for (const BatchFolderCreator::Handle handle : handles)
        ids.push_back(creator.idOf(handle));
    return ids;
}

std::vector<PlacedFile> dbFilesInFolders(const ZT::DatabaseConnectionPtr& connection,
                                         quint32 revisionId, const IDSet& folderIds)
{
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(connection,
                                    "SELECT id, parent_id, name FROM admin.file WHERE "
                                    "fileset_revision_id = ? AND parent_id = ANY(?::bigint[])");
            query.bindValues(revisionId, ZT::idArray(folderIds));
            std::vector<PlacedFile> files;
            while (query.next())
                files.push_back(
                    {query.valueUInt(0), {query.valueUInt(1), query.valueByteArray(2)}});
            return files;
        },
        "dbFilesGetAllFilesWithParentInFileset: unable to fetch file rows where parent = %1 and "
        "fileset revision = %2 reason = %3",
        joinNumbers(folderIds, ", "), revisionId);
}
