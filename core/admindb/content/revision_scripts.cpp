#include "admindb/content/revision_scripts.h"

#include "admindb/content/content_changes.h"
#include "admindb/content/content_tree.h"
#include "filesets/properties/scripts.h"
#include "filesets/store/store_files.h"
#include "filesets/store/work_copies.h"
#include "runtime/log.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <QFileInfo>

#include <stdexcept>

namespace {

// Of one revision. Its properties go through memory several times over, in every request that saves
// them, and a list can name an installer of gigabytes.
constexpr qint64 kMostEmbeddedBytes = 64 << 20;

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

std::optional<gpb_client::EmbeddedScript> readScript(const ZT::DatabaseConnectionPtr& connection,
                                                     quint32 fileId, qint64 maxSize)
{
    DB_File file;
    if (DBFileGetter(connection, fileId, file) != 0)
        return std::nullopt;
    const std::optional<QString> path = pathOf(connection, file);
    const char fork = file.data_fork_size == 0 && file.resource_fork_size != 0 ? 'R' : 'D';
    const QString source = latestForkPath(fileId, fork);
    QByteArray contents;
    if (!path || QFileInfo(source).size() > maxSize || readWholeFile(contents, source) != 0)
        return std::nullopt;
    gpb_client::EmbeddedScript script;
    script.set_path(path->toStdString());
    script.set_contents(contents.toStdString());
    return script;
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

void dbWriteRequirementScriptsIntoProperties(const ZT::DatabaseConnectionPtr& connection,
                                             quint32 revisionId, PropertyMap& properties)
{
    EmbeddedScriptMap embedded;
    qint64 room = kMostEmbeddedBytes;
    for (const ScriptKind kind : {ScriptKind::Requirements, ScriptKind::Preflight}) {
        for (const quint32 fileId : scriptIds(kind, properties)) {
            if (const auto script = readScript(connection, fileId, room)) {
                room -= qint64(script->contents().size());
                embedded.insert(fileId, *script);
            } else {
                logMessage(kLogFatal, "[%1]: could not embed the file %2", __func__, fileId);
            }
        }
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
