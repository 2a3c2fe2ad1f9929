/*
 * Reads filesets, their revisions and their groups from the database into plain structures, ids or
 * names. Whole rows of filesets and revisions pass through filesetAt and revisionAt, which rely on
 * the column order of the two SELECT texts near the top. Wherever properties are read,
 * revisionProperties joins the stored list with the priority column, so callers get one map with
 * one priority. The queries run inside ZT::logFailure, with a text for the log that says what was
 * being read.
 */
#include "admindb/content/filesets.h"

#include "admindb/content/content_tree.h"
#include "admindb/content/id_columns.h"
#include "runtime/db/read_row.h"
#include "runtime/names/fileset_keys.h"

#include <stdexcept>

namespace {

NamesById readNames(const ZT::DatabaseConnectionPtr& connection, const char* select)
{
    ZT::DatabaseQuery query(connection, QLatin1String(select));
    query.exec();
    NamesById names;
    // The query has run by now, so its rows can be counted and the map sized before it is filled.
    names.reserve(size_t(query.size()));
    while (query.next())
        names.insert_or_assign(query.valueUInt(0), query.valueString(1));
    return names;
}

// Here %1 is the bare condition; for the revisions it is a whole clause, which may be empty. The
// columns are read by position below, so a change of order has to be made in both places.
constexpr char kSelectFilesets[] =
    "SELECT id, name, comment, partial_flag, parent_id, sub_type FROM admin.fileset WHERE %1";
constexpr char kSelectRevisions[] =
    "SELECT id, fileset_id, name, properties_xml, priority, is_default, modified_flag, version, "
    "size, count, comment, ios_enterprise_app_id, ios_hosted_media_id "
    "FROM admin.fileset_revision %1 ORDER BY id";

DB_Fileset filesetAt(const ZT::DatabaseQuery& row)
{
    DB_Fileset fileset;
    ZT::readRow(row, fileset.id, fileset.name, fileset.comment, fileset.partial, fileset.parentId,
                fileset.subType);
    return fileset;
}

DB_FilesetRevision revisionAt(const ZT::DatabaseQuery& row)
{
    DB_FilesetRevision revision;
    QByteArray properties;
    int priority = 0;
    ZT::readRow(row, revision.id, revision.filesetId, revision.name, properties, priority,
                revision.isDefault, revision.modified, revision.version, revision.size,
                revision.count, revision.comment, revision.iosEnterpriseAppId,
                revision.iosHostedMediaId);
    revision.properties = revisionProperties(properties, priority);
    return revision;
}

} // namespace

// The pointer leads into `revisions`, so it is good until that vector changes or the fileset goes.
const DB_FilesetRevision* DB_Fileset::revision(quint32 revisionId) const
{
    const auto found = std::ranges::find(revisions, revisionId, &DB_FilesetRevision::id);
    return found == revisions.end() ? nullptr : &*found;
}

// If several are marked, the first in the vector wins, which is the one with the lowest id.
const DB_FilesetRevision* DB_Fileset::defaultRevision() const
{
    const auto found = std::ranges::find(revisions, true, &DB_FilesetRevision::isDefault);
    return found == revisions.end() ? nullptr : &*found;
}

std::unordered_map<quint32, DB_Fileset>
dbFilesetsGetAllItems(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::logFailure(
        [&] {
            // Two queries read everything, and the revisions are handed to their filesets in
            // memory. Those of a partial fileset find no owner and are dropped. The order by id in
            // the second query makes each vector ascend.
            std::unordered_map<quint32, DB_Fileset> filesets;
            ZT::DatabaseQuery query(connection, fillText(kSelectFilesets, "partial_flag = 0"));
            while (query.next())
                filesets.emplace(query.valueUInt(0), filesetAt(query));
            query.setQuery(fillText(kSelectRevisions, ""));
            while (query.next()) {
                if (const auto owner = filesets.find(query.valueUInt(1)); owner != filesets.end())
                    owner->second.revisions.push_back(revisionAt(query));
            }
            return filesets;
        },
        "%1: unable to get all filesets, reason = %2", __func__);
}

int dbFilesetsGetItem(const ZT::DatabaseConnectionPtr& connection, quint32 filesetId,
                      DB_Fileset& fileset, bool withRevisions)
{
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(connection, fillText(kSelectFilesets, "id = ?"));
            query.addBindValue(filesetId);
            if (!query.next())
                return -1;
            // Replaces the whole structure, so revisions it held before are gone, and without
            // `withRevisions` the vector stays empty. An unknown id has already returned above,
            // before the output is touched.
            fileset = filesetAt(query);
            if (withRevisions) {
                query.setQuery(fillText(kSelectRevisions, "WHERE fileset_id = ?"));
                query.addBindValue(filesetId);
                while (query.next())
                    fileset.revisions.push_back(revisionAt(query));
            }
            return 0;
        },
        "[%1]: unable to get fileset with filesetID %2, reason = %3", __func__, filesetId);
}

int dbFilesetGroupGetItem(const ZT::DatabaseConnectionPtr& connection, quint32 groupId,
                          DB_FilesetGroup& group)
{
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(connection, "SELECT name, comment, parent_id, flags "
                                                "FROM admin.fileset_clone_group WHERE id = ?");
            query.addBindValue(groupId);
            if (!query.next())
                return -1;
            // Filled in the order of the fields; the id comes from the argument, as the query
            // doesn't select it. The top group has no row and so ends in the -1 above.
            group = {groupId, query.valueString(0), query.valueString(1), query.valueUInt(2),
                     query.valueUInt(3)};
            return 0;
        },
        "%1: unable to find fileset_clone_group with object id %2, reason = %3", __func__, groupId);
}

quint32 dbFilesetGetFilesetIdByRevisionId(const ZT::DatabaseConnectionPtr& connection,
                                          quint32 revisionId)
{
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(connection,
                                    "SELECT fileset_id FROM admin.fileset_revision WHERE id = ?");
            query.addBindValue(revisionId);
            return query.nextUInt();
        },
        "[%1]: unable to get filesetID of filesetRevisionID %2, reason = %3", __func__, revisionId);
}

PropertyMap dbFilesetReturnProperties(const ZT::DatabaseConnectionPtr& connection,
                                      quint32 revisionId)
{
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection,
                "SELECT properties_xml, priority FROM admin.fileset_revision WHERE id = ?");
            query.addBindValue(revisionId);
            // The outcome isn't tested: without a row the values read as an empty list and 0,
            // which gives the map with nothing but the priority.
            query.next();
            return revisionProperties(query.valueByteArray(0), query.valueInt(1));
        },
        "[%1]: unable to find properties for fileset revision %2, reason = %3", __func__,
        revisionId);
}

QByteArray dbFilesetReturnPropertiesXml(const ZT::DatabaseConnectionPtr& connection,
                                        quint32 revisionId)
{
    // Not the stored text: the list is parsed, gets the priority of the column and is written
    // anew.
    return variantToPlistXml(dbFilesetReturnProperties(connection, revisionId), false);
}

PropertyMap revisionProperties(const QByteArray& storedList, qint32 priority)
{
    // An empty column stands for a list without entries and isn't given to the parser. The insert
    // then overwrites: a stored priority of 3 with 7 in the column gives 7.
    PropertyMap properties = storedList.isEmpty() ? PropertyMap() : parsePlist(storedList);
    properties.values.insert(fileset_keys::kPriority, priority);
    return properties;
}

// Partial filesets are included, unlike in dbFilesetsGetAllItems.
NamesById dbFilesetsGetNameHash(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::logFailure(
        [&] { return readNames(connection, "SELECT id, name FROM admin.fileset"); },
        "%1: unable to get all fileset hash[id] = name , reason = %2", __func__);
}

NamesById dbFilesetsGetRevisionNameHash(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::logFailure(
        [&] { return readNames(connection, "SELECT id, name FROM admin.fileset_revision"); },
        "%1: unable to get all fileset revision hash[id] = name , reason = %2", __func__);
}

IDSet dbGetFilesetsByType(const ZT::DatabaseConnectionPtr& connection, quint32 subType,
                          const QString& kindName)
{
    return ZT::logFailure(
        [&] {
            return selectIds<IDSet>(connection, "SELECT id FROM admin.fileset WHERE sub_type = ?",
                                    subType);
        },
        "[%1]: unable to get the list of %2 filesets = %3", __func__, kindName);
}

IDSet dbGetMacOSUpdateFilesets(const ZT::DatabaseConnectionPtr& connection)
{
    return dbGetFilesetsByType(connection, ItemType::MacOsMdmUpdateFileset, "Mac MDM OS Update");
}

std::vector<quint32> dbFilesetsBelowGroup(const ZT::DatabaseConnectionPtr& connection,
                                          quint32 groupId)
{
    // The recursion below starts from the bound id and not from a row, so with 99 it would find
    // the filesets of the whole tree. Returning early is what makes the top stand for none.
    if (groupId == kTopFilesetGroup)
        return {};
    return ZT::logFailure(
        [&] {
            // Collects the group and those below it, then the filesets whose parent is among them:
            // with 6 inside 5, asking for 5 gives the filesets of both. UNION, unlike UNION ALL,
            // drops ids already found, so the recursion ends even if parents form a circle.
            return selectIds(connection,
                             "WITH RECURSIVE below(id) AS (SELECT ?::bigint UNION SELECT g.id "
                             "FROM admin.fileset_clone_group g JOIN below ON g.parent_id = below.id"
                             ") SELECT f.id FROM admin.fileset f JOIN below "
                             "ON f.parent_id = below.id ORDER BY f.id",
                             groupId);
        },
        "dbAssociationsGetAllItems: unable to get filesets in the associated fileset group, "
        "reason = %1");
}

quint32 dbFilesGetRootFolderForWindowsDriverFileset(const ZT::DatabaseConnectionPtr& connection,
                                                    quint32 filesetId)
{
    return ZT::logFailure(
        [&] {
            DB_Fileset fileset;
            if (dbFilesetsGetItem(connection, filesetId, fileset, false) == 0 &&
                fileset.subType != ItemType::WinDriverFileset)
                throw std::invalid_argument("Given fileset is not a Windows-Driver-Image Fileset.");
            // The name is what links the two: the folder is looked up by it under
            // kWindowsDriversFolder, so a fileset that is renamed alone no longer leads to its
            // folder.
            DB_Folder folder;
            dbFoldersGetItemByNameParent(connection, fileset.name, kWindowsDriversFolder, folder);
            return folder.id;
        },
        "%1: unable to select root folder in fileset %2, reason = %3", __func__, filesetId);
}

QString escapeLikePattern(QString text)
{
    // Backslashes have to be doubled first, or those put before a percent sign would be doubled
    // too. The text a\b% becomes a\\b% and then a\\b\%; the other way round it would end in \\%,
    // where the percent sign is a wildcard again.
    return text.replace(u'\\', QLatin1String("\\\\")).replace(u'%', QLatin1String("\\%"));
}
