/*
 * Makes the filesets, folder trees, messages and files that tests work with, and reads back what
 * was stored. Rows are written and read with SQL through TestDatabase, past the code under test.
 * As its read() gives a single value, lists come as one text with a name or id per line, which
 * sortedLines() takes apart. TestTree describes a tree with provisional ids, and storedIds()
 * translates them once the real ones are known.
 */
#include "support/filesets.h"

#include "filesets/store/fileset_paths.h"
#include "proto/messages.h"
#include "runtime/names/object_key.h"
#include "runtime/paths.h"
#include "runtime/text.h"
#include "support/database.h"
#include "ztconsole/transfers.h"

#include <QFileInfo>

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

namespace {

// Goes in front of a statement and gives each folder below folder 99 its path with a slash at the
// end, such as "Applications/Utilities/". Folders that can't be reached from 99 are missing, so
// users of it join with LEFT JOIN and show "?/".
constexpr char kPaths[] =
    "WITH RECURSIVE paths AS (SELECT 99::bigint AS id, '' AS path UNION ALL "
    "SELECT f.id, p.path || f.name || '/' FROM admin.folder f JOIN paths p ON f.parent_id = p.id) ";

// No rows read as an empty text, which gives an empty list. Sorting makes results independent of
// the order in which the database returns them.
QStringList sortedLines(const QString& text)
{
    QStringList lines = text.split('\n', Qt::SkipEmptyParts);
    lines.sort();
    return lines;
}

} // namespace

// One statement makes the fileset and its default revision, which takes over the fileset's id: the
// number returned stands for both. Its modified flag is 0, so takeModified() doesn't report it.
// Names may contain apostrophes, but not "$$", which ends the quoting.
quint32 makeFileset(TestDatabase& database, const QString& name, quint32 group, int subType)
{
    return database
        .read(fillText("WITH made AS (INSERT INTO admin.fileset (name, parent_id, sub_type) "
                       "VALUES ($$%1$$, %2, %3) RETURNING id) INSERT INTO admin.fileset_revision "
                       "(id, fileset_id, name, is_default, modified_flag) "
                       "SELECT id, id, 'first', true, 0 FROM made RETURNING id",
                       name, group, subType))
        .toUInt();
}

// Unlike the first revision, this one gets an id from the database, and is_default is left to the
// column's default.
quint32 makeRevision(TestDatabase& database, quint32 filesetId, const QString& name)
{
    return database
        .read(fillText("INSERT INTO admin.fileset_revision (fileset_id, name, modified_flag) "
                       "VALUES (%1, $$%2$$, 0) RETURNING id",
                       filesetId, name))
        .toUInt();
}

quint32 makeFilesetGroup(TestDatabase& database, const QString& name, quint32 parent)
{
    return database
        .read(fillText("INSERT INTO admin.fileset_clone_group (name, parent_id) "
                       "VALUES ($$%1$$, %2) RETURNING id",
                       name, parent))
        .toUInt();
}

// Walks down each path and makes a folder record for every part not met before, and a file record
// for the last. "a/b" and "a/c" give folder a the first id, b the second and c the third. Parents
// are described before what they contain. List each file once, as a repeated path adds a record
// but no entry to ids.
TestTree::TestTree(const QStringList& filePaths)
{
    for (const QString& path : filePaths) {
        const QStringList names = path.split('/');
        quint32 parentId = kRootFolder;
        for (qsizetype depth = 1; depth <= names.size(); ++depth) {
            const QString own = names.first(depth).join('/');
            const auto describe = [&](auto& row) {
                // Counts from the paths known so far, so the insert has to come after it. Files
                // and folders share the numbering.
                row.id = kFirstOrdinaryFolder + quint32(ids.size());
                row.parent_id = parentId;
                row.name = names[depth - 1];
                ids.insert(own, row.id);
            };
            if (depth == names.size())
                describe(records.files.emplace_back());
            else if (!ids.contains(own))
                describe(records.folders.emplace_back());
            parentId = ids[own];
        }
    }
}

// The path must be that of a file in the tree: the search result is used without a check, and a
// folder's path isn't found here.
DB_File& TestTree::file(const QString& path)
{
    return *std::ranges::find(records.files, ids.value(path), &DB_File::id);
}

DB_Folder& TestTree::folder(const QString& path)
{
    return *std::ranges::find(records.folders, ids.value(path), &DB_Folder::id);
}

// The pairs lead from provisional to stored ids. A path whose id has no pair gets 0, so a test can
// see what wasn't stored.
QMap<QString, quint32> TestTree::storedIds(const QByteArray& pairs) const
{
    const QMap<quint32, quint32> stored = idPairsIn(pairs);
    QMap<QString, quint32> byPath = ids;
    for (quint32& id : byPath)
        id = stored.value(id);
    return byPath;
}

QStringList filesOf(TestDatabase& database, quint32 revisionId)
{
    return sortedLines(database.read(
        kPaths + fillText("SELECT string_agg(coalesce(path, '?/') || name, E'\\n') FROM admin.file "
                          "LEFT JOIN paths ON paths.id = parent_id WHERE fileset_revision_id = %1",
                          revisionId)));
}

// Folders with ids below 200 are left out; one that has lost its way to the root still shows, as
// "?/name".
QStringList allFolders(TestDatabase& database)
{
    return sortedLines(database.read(
        kPaths +
        QString("SELECT string_agg(coalesce(path, '?/') || name, E'\\n') FROM "
                "admin.folder f LEFT JOIN paths ON paths.id = parent_id WHERE f.id >= 200")));
}

// Compares the count and size kept in each revision of the database with its files, both forks
// included. The coalesce makes the sum of a revision without files 0 rather than NULL.
bool revisionsAddUp(TestDatabase& database)
{
    return database.read("SELECT count(*) FROM admin.fileset_revision r WHERE (r.count, r.size) <> "
                         "(SELECT count(*), coalesce(sum(data_fork_size + resource_fork_size), 0) "
                         "FROM admin.file WHERE fileset_revision_id = r.id)") == "0";
}

// Reads and clears the flags in one statement, so none that is set in between gets lost. A second
// call gives nothing until a revision is flagged again.
QList<quint32> takeModified(TestDatabase& database)
{
    QList<quint32> ids;
    for (const QString& id : sortedLines(database.read(
             "WITH taken AS (UPDATE admin.fileset_revision SET modified_flag = 0 WHERE "
             "modified_flag = 1 RETURNING id) SELECT string_agg(id::text, E'\\n') FROM taken")))
        ids.append(id.toUInt());
    // The lines were sorted as text, where "1000" comes before "999".
    std::ranges::sort(ids);
    return ids;
}

QByteArray nameComment(const QString& name, const QString& comment)
{
    gpb_server::NameComment texts;
    texts.set_name(name.toStdString());
    // A null comment leaves the field unset, while an empty one is sent as an empty text.
    if (!comment.isNull())
        texts.set_comment(comment.toStdString());
    return serializeToByteArray(texts);
}

QByteArray idList(const QList<quint32>& ids)
{
    gpb_server::IDList list;
    list.mutable_ids()->Add(ids.begin(), ids.end());
    return serializeToByteArray(list);
}

QByteArray keyList(const QList<quint32>& fileIds, const QList<quint32>& folderIds)
{
    gpb_server::ObjectKeyList list;
    for (const quint32 id : fileIds + folderIds) {
        gpb_server::ObjectKey& key = *list.add_objectkeys();
        // The ids come with files first, and the size already includes the key just added: with
        // two files and a folder, sizes 1 and 2 are files and 3 is the folder.
        key.set_objecttype(list.objectkeys_size() <= fileIds.size() ? KeyType::File
                                                                    : KeyType::Folder);
        key.set_objectid(id);
    }
    return serializeToByteArray(list);
}

QByteArray propertiesWithScripts(const QMap<ScriptKind, QList<quint32>>& scripts,
                                 const QVariantMap& others)
{
    PropertyMap properties{others};
    // Goes through all kinds, not just those in `scripts`; one that isn't there gets an empty
    // list. Activation scripts are written in their legacy form as well.
    for (const ScriptKind kind : allExecutionTypes()) {
        gpb_client::FileToExecuteArray list;
        for (const quint32 id : scripts.value(kind))
            list.add_filestoexecute()->set_id(id);
        setScriptsInProperties(kind, properties, list);
        if (kind == ScriptKind::Activation)
            setLegacyScripts(list, properties);
    }
    return variantToPlistXml(properties);
}

QList<quint32> scriptsIn(const PropertyMap& properties, ScriptKind kind)
{
    gpb_client::FileToExecuteArray list;
    getScriptsOfKind(properties, list, kind);
    QList<quint32> ids;
    for (const gpb_client::FileToExecute& script : list.filestoexecute())
        ids.append(script.id());
    return ids;
}

// Only the name varies, so ACLs made with different names differ in that alone. The single entry
// has its Read bit set.
QByteArray someAcl(const QByteArray& name)
{
    FileAcl acl{kAclCapturedOnLinux, QByteArray(4, 1), QByteArray(4, 2), {}};
    acl.entries.resize(1);
    acl.entries[0][FileAclEntry::Read] = 1;
    acl.entries[0].name = name;
    return aclToByteArray(acl);
}

// Makes missing folders first, since opening a file doesn't, and replaces what the file held. A
// failure throws, so that no test goes on without its file.
void writeFork(const QString& path, const QByteArray& content)
{
    QFile file(path);
    if (!QDir().mkpath(QFileInfo(path).path()) || !file.open(QIODevice::WriteOnly) ||
        file.write(content) != content.size())
        throw std::runtime_error("cannot write " + path.toStdString());
}

QStringList workFolderNames()
{
    // Lists files only, in order of name; a folder that doesn't exist gives an empty list.
    return QDir(adminWorkFolderPath(serverPaths().dataFolder)).entryList(QDir::Files, QDir::Name);
}
