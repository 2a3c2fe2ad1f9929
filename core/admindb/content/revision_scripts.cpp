#include "admindb/content/revision_scripts.h"

#include "admindb/content/content_changes.h"
#include "admindb/content/content_tree.h"
#include "admindb/content/filesets.h"
#include "admindb/content/id_columns.h"
#include "admindb/refusal.h"
#include "admindb/result_codes.h"
#include "filesets/properties/scripts.h"
#include "filesets/store/work_copies.h"
#include "runtime/errors.h"
#include "runtime/log.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <stdexcept>

namespace {

constexpr qint64 kMostEmbeddedBytes = 8 << 20; // of one revision

std::vector<quint32> scriptIds(ScriptKind kind, const PropertyMap& properties)
{
    gpb_client::FileToExecuteArray scripts;
    std::vector<quint32> ids;
    if (getScriptsFromProperties(kind, properties, scripts)) {
        for (const gpb_client::FileToExecute& script : scripts.filestoexecute())
            ids.push_back(script.id());
    }
    return ids;
}

// Nothing when the folders above the file don't lead to the root.
std::optional<QString> pathOf(const ZT::DatabaseConnectionPtr& connection, const DB_File& file)
{
    FolderMap folders;
    dbFilesGetFoldersRecursive(connection, folders, {file.parent_id});
    QString path = u'/' + file.name;
    for (quint32 id = file.parent_id; id != kRootFolder;) {
        const auto folder = folders.extract(id); // so that a cycle ends the walk
        if (!folder)
            return std::nullopt;
        path.prepend(u'/' + folder.mapped().name);
        id = folder.mapped().parent_id;
    }
    return path;
}

struct Script {
    quint32 fileId;
    QString path;                  // where devices will find it
    std::unique_ptr<QFile> source; // the latest content
};

// For one that is there. A lack of descriptors or a failing disk mustn't pass for a script without
// contents: devices would run half of it, or install what it is to keep from them.
std::runtime_error unreadable(const QFile& script)
{
    return runtimeError("The script %1 can't be read: %2", script.fileName(), script.errorString());
}

std::optional<Script> openScript(const ZT::DatabaseConnectionPtr& connection, quint32 fileId)
{
    DB_File file;
    if (DBFileGetter(connection, fileId, file) != 0)
        return std::nullopt;
    const char fork = file.data_fork_size == 0 && file.resource_fork_size != 0 ? 'R' : 'D';
    auto source = std::make_unique<QFile>();
    const bool isOpen = openLatestFork(*source, fileId, fork);
    if (!isOpen && source->exists())
        throw unreadable(*source);
    const std::optional<QString> path = isOpen ? pathOf(connection, file) : std::nullopt;
    return path ? std::optional<Script>({fileId, *path, std::move(source)}) : std::nullopt;
}

qint64 sizeOf(const std::vector<Script>& scripts)
{
    qint64 size = 0;
    for (const Script& script : scripts)
        size += script.source->size();
    return size;
}

// The place of the first id that is higher than a later one; the size when they ascend.
size_t firstOutOfOrder(const std::vector<quint32>& ids)
{
    size_t first = ids.size();
    quint32 lowestLater = std::numeric_limits<quint32>::max();
    for (size_t place = ids.size(); place-- > 0;) {
        if (ids[place] > lowestLater)
            first = place;
        lowestLater = std::min(lowestLater, ids[place]);
    }
    return first;
}

IDSet embeddedFilesOf(const PropertyMap& properties)
{
    IDSet files;
    for (const ScriptKind kind : {ScriptKind::Requirements, ScriptKind::Preflight})
        std::ranges::copy(scriptIds(kind, properties), std::inserter(files, files.end()));
    return files;
}

qint64 embeddedBytes(const PropertyMap& properties)
{
    EmbeddedScriptMap scripts;
    getEmbeddedScripts(properties, scripts);
    qint64 bytes = 0;
    for (const gpb_client::EmbeddedScript& script : scripts)
        bytes += qint64(script.contents().size());
    return bytes;
}

} // namespace

std::vector<quint32> scriptFilesOf(const PropertyMap& properties)
{
    std::vector<quint32> ids;
    for (const ScriptKind kind : allExecutionTypes())
        std::ranges::copy(scriptIds(kind, properties), std::back_inserter(ids));
    std::ranges::copy(readScriptMap(properties).keys(), std::back_inserter(ids));
    return ids;
}

bool passScriptsOn(const Replacements& replacements, PropertyMap& properties)
{
    const std::vector<quint32> listed = scriptFilesOf(properties);
    IDSet scripts(listed.begin(), listed.end());
    Replacements passed;
    IDSet dropped;
    for (const quint32 id : listed) {
        const auto successor = replacements.find(id);
        if (successor == replacements.end() || passed.contains(id))
            continue;
        if (scripts.insert(*successor).second)
            passed.insert(id, *successor);
        else
            dropped.insert(id);
    }
    if (passed.isEmpty() && dropped.empty())
        return false;
    removeScriptsOfFiles(dropped, properties);
    renumberScriptFiles(passed, properties, false);
    return true;
}

void dbStoreProperties(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                       const PropertyMap& properties)
{
    changeRows(connection, "UPDATE admin.fileset_revision SET properties_xml = ? WHERE id = ?",
               QString::fromUtf8(variantToPlistXml(properties)), revisionId);
}

void dbRenewScriptPaths(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId)
{
    PropertyMap properties = dbFilesetReturnProperties(connection, revisionId);
    EmbeddedScriptMap scripts;
    getEmbeddedScripts(properties, scripts);
    bool isChanged = false;
    for (auto script = scripts.begin(); script != scripts.end(); ++script) {
        DB_File file;
        if (DBFileGetter(connection, script.key(), file) != 0)
            continue;
        const std::optional<QString> path = pathOf(connection, file);
        if (!path || path->toStdString() == script->path())
            continue;
        script->set_path(path->toStdString());
        isChanged = true;
    }
    if (!isChanged)
        return;
    setEmbeddedScripts(properties, scripts);
    dbStoreProperties(connection, revisionId, properties);
}

void dbRenewScriptPathsBelow(const ZT::DatabaseConnectionPtr& connection, quint32 folderId)
{
    // Thousands of revisions can have files there, and few of them such scripts. Most have the key
    // without any: reading these would take the time.
    const IDSet revisions = selectIds<IDSet>(
        connection,
        "SELECT id FROM admin.fileset_revision WHERE id IN "
        "(SELECT fileset_revision_id FROM admin.file WHERE parent_id = ANY(?::bigint[])) "
        "AND properties_xml LIKE '%<key>embeddedScripts</key>%' "
        "AND properties_xml NOT LIKE '%<key>embeddedScripts</key><dict/>%'",
        ZT::idArray(dbFoldersGetFoldersWithParentRecursive(connection, {folderId})));
    for (const quint32 revisionId : revisions)
        dbRenewScriptPaths(connection, revisionId);
}

void dbEmbedUploadedScript(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                           quint32 fileId)
{
    PropertyMap properties = dbFilesetReturnProperties(connection, revisionId);
    if (!embeddedFilesOf(properties).contains(fileId))
        return;
    dbWriteRequirementScriptsIntoProperties(connection, revisionId, properties);
    dbStoreProperties(connection, revisionId, properties);
}

void dbWriteRequirementScriptsIntoProperties(const ZT::DatabaseConnectionPtr& connection,
                                             quint32 revisionId, PropertyMap& properties)
{
    std::vector<Script> scripts;
    for (const quint32 fileId : embeddedFilesOf(properties)) {
        if (std::optional<Script> script = openScript(connection, fileId))
            scripts.push_back(std::move(*script));
        else
            logMessage(kLogFatal, "[%1]: could not embed the file %2", __func__, fileId);
    }
    if (const qint64 size = sizeOf(scripts);
        size > kMostEmbeddedBytes &&
        size > embeddedBytes(dbFilesetReturnProperties(connection, revisionId))) {
        logMessage(kLogFatal,
                   "The requirement and preflight scripts of fileset %1 have %2 bytes: more than "
                   "the %3 that can be embedded",
                   revisionId, size, kMostEmbeddedBytes);
        throw Refusal(admin_result::kWrongParameter);
    }
    EmbeddedScriptMap embedded;
    for (const Script& script : scripts) {
        const QByteArray contents = script.source->readAll();
        if (contents.size() != script.source->size())
            throw unreadable(*script.source);
        embedded[script.fileId].set_path(script.path.toStdString());
        embedded[script.fileId].set_contents(contents.toStdString());
    }
    logMessage(kLogTrace,
               "[%1]: writing the contents of requirement scripts of fileset %2 into its "
               "properties.",
               __func__, revisionId);
    setEmbeddedScripts(properties, embedded);
}

void dbReorderScriptIDs(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                        PropertyMap& properties, WorkCopies& copies)
{
    const std::vector<quint32> ids = scriptIds(ScriptKind::Activation, properties);
    const size_t first = firstOutOfOrder(ids);
    if (first < ids.size())
        logMessage(kLogDebug, "%1: reordering script IDs in fileset revision %2", __func__,
                   revisionId);
    for (size_t place = first; place < ids.size(); ++place) {
        DB_File file;
        // The list of a duplicate still names the files of its source.
        if (DBFileGetter(connection, ids[place], file) != 0 ||
            file.fileset_revision_id != revisionId)
            logMessage(kLogFatal, "%1: file %2 not found", __func__, ids[place]);
        else if (dbChangeFileId(connection, file, properties, copies) != 0)
            throw std::runtime_error(
                fillText("failed to change the id of file %1", file.id).toStdString());
    }
    if (!copies.finish())
        throw std::runtime_error("failed to store the work copies of scripts");
}
