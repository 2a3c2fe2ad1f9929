#include "admindb/content/revision_scripts.h"

#include "admindb/content/content_changes.h"
#include "admindb/content/content_tree.h"
#include "admindb/content/filesets.h"
#include "admindb/content/id_columns.h"
#include "admindb/refusal.h"
#include "admindb/result_codes.h"
#include "filesets/properties/scripts.h"
#include "filesets/store/work_copies.h"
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

qint64 embeddedBytes(const PropertyMap& properties)
{
    EmbeddedScriptMap scripts;
    getEmbeddedScripts(properties, scripts);
    qint64 bytes = 0;
    for (const gpb_client::EmbeddedScript& script : scripts)
        bytes += qint64(script.contents().size());
    return bytes;
}

// Where devices will find the file, whose latest content it opens.
std::optional<QString> openScript(const ZT::DatabaseConnectionPtr& connection, quint32 fileId,
                                  QFile& source)
{
    DB_File file;
    if (DBFileGetter(connection, fileId, file) != 0)
        return std::nullopt;
    const char fork = file.data_fork_size == 0 && file.resource_fork_size != 0 ? 'R' : 'D';
    return openLatestFork(source, fileId, fork) ? pathOf(connection, file) : std::nullopt;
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

void dbRenewEmbeddedScripts(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                            const IDSet& fileIds)
{
    PropertyMap properties = dbFilesetReturnProperties(connection, revisionId);
    const IDSet embedded = embeddedFilesOf(properties);
    if (std::ranges::none_of(fileIds, [&](quint32 id) { return embedded.contains(id); }))
        return;
    dbWriteRequirementScriptsIntoProperties(connection, revisionId, properties);
    dbStoreProperties(connection, revisionId, properties);
}

void dbWriteRequirementScriptsIntoProperties(const ZT::DatabaseConnectionPtr& connection,
                                             quint32 revisionId, PropertyMap& properties)
{
    EmbeddedScriptMap embedded;
    qint64 size = 0;
    qint64 most = kMostEmbeddedBytes;
    for (const quint32 fileId : embeddedFilesOf(properties)) {
        QFile source;
        const std::optional<QString> path = openScript(connection, fileId, source);
        if (!path) {
            logMessage(kLogFatal, "[%1]: could not embed the file %2", __func__, fileId);
            continue;
        }
        size += source.size();
        if (size > most)
            most = std::max(most, embeddedBytes(dbFilesetReturnProperties(connection, revisionId)));
        if (size > most) {
            logMessage(kLogFatal,
                       "[%1]: the requirement and preflight scripts of fileset %2 have more than "
                       "the %3 bytes that can be embedded",
                       __func__, revisionId, most);
            throw Refusal(admin_result::kWrongParameter);
        }
        gpb_client::EmbeddedScript& script = embedded[fileId];
        script.set_path(path->toStdString());
        script.set_contents(source.readAll().toStdString());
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
