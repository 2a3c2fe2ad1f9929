// Filesets for tests: what the web application creates, and words for what consoles put into them.
#pragma once

#include "filesets/formats/plist.h"
#include "filesets/properties/scripts.h"
#include "filesets/store/container.h"

#include <QMap>

class TestDatabase;

// Complete, with a first revision that has the same id. Nothing is marked modified.
quint32 makeFileset(TestDatabase& database, const QString& name, quint32 group = 99,
                    int subType = 17);
quint32 makeRevision(TestDatabase& database, quint32 filesetId, const QString& name = "later");
quint32 makeFilesetGroup(TestDatabase& database, const QString& name, quint32 parent = 99);

// The records for files such as "App/bin/tool", with the folders that they need.
struct TestTree {
    TestTree(const QStringList& filePaths);

    ContainerRecords records;
    QMap<QString, quint32> ids; // in the records, by the path of a file or folder

    DB_File& file(const QString& path);
    DB_Folder& folder(const QString& path);
    // The ids in the database, from the data of code 71's answer.
    QMap<QString, quint32> storedIds(const QByteArray& pairs) const;
};

// The sorted paths of a revision's files; "?/name" for one whose folders don't lead to the root.
QStringList filesOf(TestDatabase& database, quint32 revisionId);
// The same for all folders that can be deleted.
QStringList allFolders(TestDatabase& database);
// Whether `count` and `size` of every revision equal a recount.
bool revisionsAddUp(TestDatabase& database);
// The revisions that are marked modified, ascending. Takes the marks off, as publishing does.
QList<quint32> takeModified(TestDatabase& database);

// Serialised payloads.
QByteArray nameComment(const QString& name, const QString& comment = {});
QByteArray idList(const QList<quint32>& ids);
QByteArray keyList(const QList<quint32>& fileIds, const QList<quint32>& folderIds = {});
QByteArray propertiesWithScripts(const QMap<ScriptKind, QList<quint32>>& scripts,
                                 const QVariantMap& others = {});

QList<quint32> scriptsIn(const PropertyMap& properties, ScriptKind kind);
// An access-control list with one entry.
QByteArray someAcl(const QByteArray& name = "anna");

// These need the server's paths: initServerPaths.
void writeFork(const QString& path, const QByteArray& content);
QStringList workFolderNames();
