/*
 * Builds the protobuf messages that show filesets and groups, either as a whole tree or as a
 * single item. For the tree, the levels are read first; the groups that stay visible then decide
 * which filesets are added, and these decide which revisions are attached. Filesets are written
 * straight into the response and found again through a map of pointers, so the response has to
 * outlive that map. A single item takes a shorter path that reports its level without filtering by
 * it.
 */
#include "admindb/content/fileset_tree.h"

#include "admindb/content/dependencies.h"
#include "admindb/content/filesets.h"
#include "admindb/refusal.h"
#include "admindb/result_codes.h"
#include "proto/messages.h"
#include "runtime/db/query.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <ranges>

using gpb_server::FilesetData;
using gpb_server::FilesetDataResponse;

namespace {

// fillItem reads columns 0 to 3 alike for both kinds, so the two lists have to start the same. %1
// takes a WHERE or an ORDER BY.
constexpr char kSelectGroups[] =
    "SELECT id, parent_id, name, comment, flags FROM admin.fileset_clone_group %1";
constexpr char kSelectFilesets[] =
    "SELECT id, parent_id, name, comment, partial_flag, sub_type FROM admin.fileset %1";
// addRevision reads columns 3 to 12 by position; its callers take what they need of 0 to 2. The
// order by id is fixed here, so %1 can hold a WHERE or nothing.
constexpr char kSelectRevisions[] =
    "SELECT fileset_id, properties_xml, priority, id, name, modified_flag, is_default, version, "
    "size, count, comment, ios_enterprise_app_id, ios_hosted_media_id "
    "FROM admin.fileset_revision %1 ORDER BY id";

void fillItem(FilesetData& item, const ZT::DatabaseQuery& row, ItemType::Value type, int level)
{
    item.set_itemid(row.valueUInt(0));
    item.set_parentid(row.valueUInt(1));
    item.set_name(row.valueStdString(2));
    item.set_comment(row.valueStdString(3));
    item.set_itemtype(type);
    item.set_itempermissions(level);
    // Column 4 holds the flags of a group but the partial_flag of a fileset, hence the 0 here and
    // the branch below.
    item.set_itemflags(type == ItemType::FilesetGroup ? row.valueUInt(4) : 0);
    if (type == ItemType::Fileset) {
        item.set_itemispartial(row.valueUInt(4));
        item.set_filesetsubtype(row.valueUInt(5));
    }
}

void appendLinks(google::protobuf::RepeatedPtrField<gpb_server::FilesetAndRevisionId>& list,
                 const FilesetDependencyInfo::Links& links, quint32 revisionId)
{
    for (auto [link, end] = links.equal_range(revisionId); link != end; ++link) {
        gpb_server::FilesetAndRevisionId& other = *list.Add();
        other.set_filesetid(link->second.first);
        other.set_revisionid(link->second.second);
    }
}

void addRevision(FilesetData& fileset, const ZT::DatabaseQuery& row, std::string properties,
                 const FilesetDependencyInfo& info)
{
    gpb_server::FilesetRevisionInfo& revision = *fileset.add_revisions();
    revision.set_propertiesxml(std::move(properties));
    revision.set_id(row.valueUInt(3));
    revision.set_name(row.valueStdString(4));
    revision.set_modified(row.valueInt(5) != 0);
    revision.set_is_default(row.valueBool(6));
    revision.set_version(row.valueUInt(7));
    revision.set_size(row.valueULongLong(8));
    revision.set_filenumber(row.valueUInt(9));
    revision.set_comment(row.valueStdString(10));
    revision.set_iosenterpriseapp(row.valueUInt(11));
    revision.set_ioshostedmedia(row.valueUInt(12));
    appendLinks(*revision.mutable_dependent(), info.dependents, revision.id());
    appendLinks(*revision.mutable_dependencies(), info.dependencies, revision.id());
}

// Without parsing, which thousands of lists would take too long for. A list that has a priority
// gets a second one, and the later counts.
std::string withPriority(std::string list, int priority)
{
    // The entry carries the closing tags itself, since it takes the place of the ending that held
    // them. With priority 5, a list that holds a=1 ends up with a=1 and priority=5 in the same
    // dictionary.
    const std::string entry =
        "<key>priority</key><integer>" + std::to_string(priority) + "</integer></dict></plist>";
    constexpr std::string_view kEnd = "</dict></plist>";
    constexpr std::string_view kEmptyEnd = "<dict/></plist>";
    // Searched from the back, where the outer dictionary ends. An empty dictionary is one
    // self-closing tag, so it needs an opening one too. Both endings match only without whitespace
    // between the tags; a text with neither is returned as it came.
    if (const size_t end = list.rfind(kEnd); end != list.npos)
        list.replace(end, kEnd.size(), entry);
    else if (const size_t empty = list.rfind(kEmptyEnd); empty != list.npos)
        list.replace(empty, kEmptyEnd.size(), "<dict>" + entry);
    return list;
}

// An item without an entry has the full level. Groups and filesets are looked up in the same map
// by id.
int levelIn(const LevelsById& levels, quint32 id)
{
    const auto found = levels.find(id);
    return found == levels.end() ? AdminPermissionLevel::Full : found->second;
}

// Adds the groups that aren't hidden, nor below a hidden one, and gives their ids.
IDSet dbGetAvailableGroups(const ZT::DatabaseConnectionPtr& connection, const LevelsById& levels,
                           FilesetDataResponse& response)
{
    ZT::DatabaseQuery row(connection, fillText(kSelectGroups, "ORDER BY name"));
    // The groups are kept back until the whole table is read: sorted by name, a child can come
    // before the hidden parent that removes it.
    std::vector<FilesetData> groups;
    std::unordered_multimap<quint32, quint32> children;
    std::vector<quint32> pending;
    while (row.next()) {
        const quint32 id = row.valueUInt(0);
        fillItem(groups.emplace_back(), row, ItemType::FilesetGroup, levelIn(levels, id));
        children.emplace(groups.back().parentid(), id);
        if (groups.back().itempermissions() == AdminPermissionLevel::Hidden) {
            logMessage(kLogTrace, "[%1] Adding %2 to pendings", __func__, id);
            pending.push_back(id);
        }
    }
    IDSet hidden;
    // Walks down from the hidden groups. If 5 is hidden, 6 lies in 5 and 7 in 6, pending grows
    // from 5 to 5, 6, 7, and all three end up in hidden. An index is used because push_back may
    // move the elements and invalidate an iterator.
    for (size_t next = 0; next < pending.size(); ++next) {
        // A group that is hidden itself and also lies below a hidden one is queued twice. Skipping
        // the second time also ends the walk if parents form a circle.
        if (!hidden.insert(pending[next]).second)
            continue;
        logMessage(kLogTrace, "[%1] Processing %2", __func__, pending[next]);
        for (auto [child, end] = children.equal_range(pending[next]); child != end; ++child)
            pending.push_back(child->second);
    }
    IDSet available;
    for (const FilesetData& group : groups) {
        if (!hidden.contains(group.itemid())) {
            available.insert(group.itemid());
            *response.add_fileset_data() = group;
        }
    }
    return available;
}

using FilesetsById = std::unordered_map<quint32, FilesetData*>;

constexpr qint64 kMostAnswerBytes = std::numeric_limits<qint32>::max();

// Ends the request (-200) when the properties alone are more than an answer can hold: before they
// are read, which takes minutes and all memory.
void requireRoomForProperties(const ZT::DatabaseConnectionPtr& connection,
                              const FilesetsById& filesets)
{
    ZT::DatabaseQuery all(connection, // also the hidden ones, but it takes no time
                          "SELECT sum(octet_length(properties_xml)) FROM admin.fileset_revision");
    // The sum over the whole table is at least that of the listed filesets, so when it fits, the
    // query per revision isn't needed.
    if (all.next() && all.valueLongLong(0) <= kMostAnswerBytes)
        return;
    // The window sum is worked out before LIMIT cuts the rows, so each row carries the total of
    // all matching revisions. With seven lists of 400000000 bytes, five are named but the total
    // reads 2800000000, which is too much.
    ZT::DatabaseQuery row(connection,
                          "SELECT id, octet_length(properties_xml), "
                          "sum(octet_length(properties_xml)) OVER () FROM admin.fileset_revision "
                          "WHERE fileset_id = ANY(?::bigint[]) AND properties_xml IS NOT NULL "
                          "ORDER BY 2 DESC LIMIT 5");
    row.addBindValue(ZT::idArray(std::views::keys(filesets)));
    QStringList largest;
    qint64 total = 0;
    while (row.next()) {
        largest.append(fillText("%1 (%2 bytes)", row.valueUInt(0), row.valueLongLong(1)));
        total = row.valueLongLong(2);
    }
    // The large lists may belong to filesets that were left out, and then the request can go on.
    // Without a matching row the total is still 0.
    if (total <= kMostAnswerBytes)
        return;
    logMessage(kLogFatal,
               "The filesets can't be listed: their properties have %1 bytes. The revisions with "
               "the largest ones: %2",
               total, largest.join(", "));
    throw Refusal(admin_result::kDatabaseError);
}

FilesetsById dbGetAvailableFilesets(const ZT::DatabaseConnectionPtr& connection,
                                    const LevelsById& levels, const IDSet& parents,
                                    FilesetDataResponse& response)
{
    ZT::DatabaseQuery row(connection, fillText(kSelectFilesets, "ORDER BY parent_id, name"));
    ZT::logFailure([&] { row.exec(); }, "[%1]: unable to fetch filesets reason = %2", __func__);
    FilesetsById filesets;
    while (row.next()) {
        const int level = levelIn(levels, row.valueUInt(0));
        // The parents hold no group that lies below a hidden one, so looking at the direct parent
        // is enough.
        if (level == AdminPermissionLevel::Hidden || !parents.contains(row.valueUInt(1)))
            continue;
        FilesetData* fileset = response.add_fileset_data();
        fillItem(*fileset, row, ItemType::Fileset, level);
        // RepeatedPtrField doesn't move its messages when it grows, so the pointer stays good
        // while more filesets are added.
        filesets.emplace(fileset->itemid(), fileset);
    }
    return filesets;
}

// Reads the links and revisions of the whole table at once and matches them to their owners in
// memory, instead of asking per fileset. Rows whose fileset isn't in the map are passed over.
void dbGetAllRevisions(const ZT::DatabaseConnectionPtr& connection, const FilesetsById& filesets)
{
    const FilesetDependencyInfo info = dbGetAllDependencyInfo(connection);
    ZT::DatabaseQuery row(connection, fillText(kSelectRevisions, ""));
    ZT::logFailure([&] { row.exec(); }, "[%1]: unable to fetch revisions, reason = %2", __func__);
    while (row.next()) {
        if (const auto fileset = filesets.find(row.valueUInt(0)); fileset != filesets.end())
            addRevision(*fileset->second, row, withPriority(row.valueStdString(1), row.valueInt(2)),
                        info);
    }
}

// The item's id must be set already, as it selects both the links and the rows. For one fileset
// the lists are parsed, so a stored priority is replaced here rather than followed by a second
// entry.
void dbGetAllRevisionsForFilesetID(const ZT::DatabaseConnectionPtr& connection,
                                   FilesetData& fileset)
{
    const FilesetDependencyInfo info = dbGetFilesetDependencyInfo(connection, fileset.itemid());
    ZT::DatabaseQuery row(connection, fillText(kSelectRevisions, "WHERE fileset_id = ?"));
    row.addBindValue(fileset.itemid());
    ZT::logFailure([&] { row.exec(); },
                   "[%1]: unable to fetch revisions for filesetID = %2, reason = %3", __func__,
                   fileset.itemid());
    while (row.next()) {
        const PropertyMap properties = revisionProperties(row.valueByteArray(1), row.valueInt(2));
        addRevision(fileset, row, variantToPlistXml(properties).toStdString(), info);
    }
}

int readItem(const ZT::DatabaseConnectionPtr& connection, ItemType::Value type, quint32 id,
             const AdminIds& admins, FilesetData& data)
{
    const bool isFileset = type == ItemType::Fileset;
    ZT::DatabaseQuery row(connection,
                          fillText(isFileset ? kSelectFilesets : kSelectGroups, "WHERE id = ?"));
    row.addBindValue(id);
    if (!row.next())
        return -1;
    // Asks for the level of this one object instead of loading the map; a hidden level is put into
    // the item like any other.
    const ObjectKey key{isFileset ? KeyType::Fileset : KeyType::FilesetGroup, id};
    fillItem(data, row, type, dbObjectsGetAdminItemPermissions(connection, key, admins));
    if (isFileset)
        dbGetAllRevisionsForFilesetID(connection, data);
    return 0;
}

} // namespace

QByteArray dbFilesetsGetAllFilesetsAndGroups(const ZT::DatabaseConnectionPtr& connection,
                                             const AdminIds& admins)
{
    return ZT::logFailure(
        [&] {
            const LevelsById levels =
                dbObjectsGetPermissionsMapForAdmins(connection, admins, KeyType::Fileset);
            FilesetDataResponse response;
            IDSet parents = dbGetAvailableGroups(connection, levels, response);
            // The top group has no row, so dbGetAvailableGroups can't give its id. Without it, the
            // filesets directly below the top would be dropped.
            parents.insert(kTopFilesetGroup);
            const FilesetsById filesets =
                dbGetAvailableFilesets(connection, levels, parents, response);
            requireRoomForProperties(connection, filesets);
            dbGetAllRevisions(connection, filesets);
            const QByteArray bytes = serializeToByteArray(response);
            // A response without items serialises to no bytes, which is a valid answer; with
            // items, no bytes counts as a failure. The size limit can still be passed here, as the
            // check above counts the properties but not names, comments or links.
            if (bytes.isEmpty() && response.fileset_data_size() > 0)
                throw Refusal(admin_result::kDatabaseError);
            return bytes;
        },
        "[%1] unable to fetch fileset_clone_group items, reason = %2", __func__);
}

int dbFilesetGetFilesetDataForID(const ZT::DatabaseConnectionPtr& connection, quint32 filesetId,
                                 const AdminIds& admins, FilesetData& data)
{
    return ZT::logFailure(
        [&] { return readItem(connection, ItemType::Fileset, filesetId, admins, data); },
        "[%1]: unable to fetch fileset data for %2, reason = %3", __func__, filesetId);
}

int dbFilesetGetFilesetGroupDataForID(const ZT::DatabaseConnectionPtr& connection, quint32 groupId,
                                      const AdminIds& admins, FilesetData& data)
{
    return ZT::logFailure(
        [&] { return readItem(connection, ItemType::FilesetGroup, groupId, admins, data); },
        "%1: unable to fetch fileset data for %2, reason = %3", __func__, groupId);
}

void dbObjectsPurgeAdminPermissions(const ZT::DatabaseConnectionPtr& connection)
{
    // The id column can name a fileset or a group, so a level goes when its id is in neither
    // table. A missing administrator is enough by itself: a level of administrator 3 for group 12
    // goes once 3 is gone, even if 12 still exists.
    ZT::DatabaseQuery query(
        connection,
        "DELETE FROM admin.admin_fileset_permissions p WHERE "
        "(NOT EXISTS (SELECT FROM admin.fileset WHERE id = p.fileset_or_group_id) AND "
        "NOT EXISTS (SELECT FROM admin.fileset_clone_group WHERE id = p.fileset_or_group_id)) OR "
        "NOT EXISTS (SELECT FROM public.ztauth_user WHERE id = p.admin_id)");
    ZT::logFailure([&] { query.exec(); }, "[%1] can't delete admin_fileset_permissions = %2",
                   __func__);
}
