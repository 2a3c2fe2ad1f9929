// Reads of filesets, their revisions and their groups. What answers an int gives 0 when it has
// found the thing and -1 when not, and then leaves its output alone.
//
// Properties always come with the revision's `priority` column under the key "priority", whatever
// the stored list says.
#pragma once

#include "filesets/formats/plist.h"
#include "runtime/db/connection.h"
#include "runtime/ids.h"
#include "runtime/names/object_types.h"

#include <unordered_map>
#include <vector>

// The top of the tree of filesets. It has no row.
constexpr quint32 kTopFilesetGroup = 99;

struct DB_FilesetRevision {
    quint32 id = 0;
    quint32 filesetId = 0;
    QString name;
    PropertyMap properties;
    bool isDefault = false;
    bool modified = false; // since the model was last updated
    qint32 version = 0;
    qint64 size = 0;   // bytes of both forks of all files
    quint32 count = 0; // files
    QString comment;
    quint32 iosEnterpriseAppId = 0;
    quint32 iosHostedMediaId = 0;
};

struct DB_Fileset {
    quint32 id = 0;
    QString name;
    QString comment;
    bool partial = false; // its content is still being uploaded
    quint32 parentId = 0;
    quint32 subType = ItemType::Fileset;
    std::vector<DB_FilesetRevision> revisions; // by ascending id

    // Null when there is none.
    const DB_FilesetRevision* revision(quint32 revisionId) const;
    const DB_FilesetRevision* defaultRevision() const;
};

struct DB_FilesetGroup {
    quint32 id = 0;
    QString name;
    QString comment;
    quint32 parentId = 0;
    quint32 flags = 0;
};

// Every fileset that isn't partial, with its revisions.
std::unordered_map<quint32, DB_Fileset>
dbFilesetsGetAllItems(const ZT::DatabaseConnectionPtr& connection);
int dbFilesetsGetItem(const ZT::DatabaseConnectionPtr& connection, quint32 filesetId,
                      DB_Fileset& fileset, bool withRevisions);
int dbFilesetGroupGetItem(const ZT::DatabaseConnectionPtr& connection, quint32 groupId,
                          DB_FilesetGroup& group);
// 0 when there is no such revision.
quint32 dbFilesetGetFilesetIdByRevisionId(const ZT::DatabaseConnectionPtr& connection,
                                          quint32 revisionId);

// An unknown revision has nothing but the priority 0.
PropertyMap dbFilesetReturnProperties(const ZT::DatabaseConnectionPtr& connection,
                                      quint32 revisionId);
QByteArray dbFilesetReturnPropertiesXml(const ZT::DatabaseConnectionPtr& connection,
                                        quint32 revisionId);
// The properties that the two columns of a revision's row stand for.
PropertyMap revisionProperties(const QByteArray& storedList, qint32 priority);

using NamesById = std::unordered_map<quint32, QString>;

NamesById dbFilesetsGetNameHash(const ZT::DatabaseConnectionPtr& connection);
NamesById dbFilesetsGetRevisionNameHash(const ZT::DatabaseConnectionPtr& connection);

// `kindName` is for the log.
IDSet dbGetFilesetsByType(const ZT::DatabaseConnectionPtr& connection, quint32 subType,
                          const QString& kindName);
IDSet dbGetMacOSUpdateFilesets(const ZT::DatabaseConnectionPtr& connection);

// What an association to the group stands for: the filesets in it and in all groups below it, by
// ascending id. The top group stands for none.
std::vector<quint32> dbFilesetsBelowGroup(const ZT::DatabaseConnectionPtr& connection,
                                          quint32 groupId);

// The folder of the fileset's name among the drivers; 0 when there is none. Throws
// std::invalid_argument for a fileset of another kind.
quint32 dbFilesGetRootFolderForWindowsDriverFileset(const ZT::DatabaseConnectionPtr& connection,
                                                    quint32 filesetId);

// For a pattern of LIKE that is bound: "%" and the backslash stand for themselves. An underscore
// still stands for any character.
QString escapeLikePattern(QString text);
