/*
 * Fills protobuf messages from file and folder records, for one item or many, and answers two
 * searches over the stored files. The lookups fetch records and hand them to one of two functions
 * that copy the fields. The search by name runs in the database and builds its response piece by
 * piece. The check of a profile identifier has to open the stored .mobileconfig files one after
 * another, since it compares what they contain.
 */
#include "admindb/content/file_info.h"

#include "admindb/content/content_tree.h"
#include "admindb/content/mobile_profiles.h"
#include "filesets/properties/profiles.h"
#include "filesets/store/work_copies.h"
#include "proto/list_writer.h"
#include "runtime/db/query.h"
#include "runtime/names/object_types.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

namespace {

// Of the profiles that the system installs by itself.
constexpr const char* kReservedIdentifiers[] = {
    "com.zephtor.appportal.webclip1",
    "com.zephtor.appportal",
    "com.zephtor.profile",
    "com.zephtor.enrollment_webclip",
    "com.zephtor.ac.enrollment_profile",
};

// Repeated ids become one, which the count in dbGetFolderInfoMulti relies on.
IDSet idsOf(const gpb_server::IDList& list)
{
    return IDSet(list.ids().begin(), list.ids().end());
}

} // namespace

void fileFolderInfoFromFile(const DB_File& file, gpb_server::FileFolderInfo& info)
{
    info.set_type(ItemType::File);
    info.set_id(file.id);
    info.set_parent_id(file.parent_id);
    info.set_fileset_id(file.fileset_id);
    info.set_fileset_revision(file.fileset_revision_id);
    info.set_name(file.name.toStdString());
    info.set_comment(file.comment.toStdString());
    info.set_zephtor_flags(file.zephtor_bits);
    info.set_creation_date(qint64(file.creation_date));
    info.set_modification_date(qint64(file.modification_date));
    info.set_data_size(file.data_fork_size);
    info.set_resource_size(file.resource_fork_size);
    // The cast wraps a negative id around: -2 becomes 4294967294.
    info.set_unix_owner(quint32(file.unix_owner_id));
    info.set_unix_group(quint32(file.unix_group_id));
    info.set_unix_mode(file.unix_mode);
    info.set_finder_flags(file.file_flags);
    info.set_mac_file_type(file.mac_file_type);
    info.set_mac_creator(file.mac_creator);
    info.set_data_crc(file.crc_data_fork);
    info.set_resource_crc(file.crc_resource_fork);
    info.set_security_descriptor(file.sd.toStdString());
}

// Sets neither a fileset nor fork sizes, checksums and Mac types. The message has to be a new one,
// or values of a file that it held before would remain.
void fileRecordToInfo(const DB_Folder& folder, gpb_server::FileFolderInfo& info)
{
    info.set_type(ItemType::Folder);
    info.set_id(folder.id);
    info.set_parent_id(folder.parent_id);
    info.set_name(folder.name.toStdString());
    info.set_comment(folder.comment.toStdString());
    info.set_creation_date(folder.date_created);
    info.set_modification_date(folder.date_modified);
    info.set_unix_owner(quint32(folder.unix_owner_id));
    info.set_unix_group(quint32(folder.unix_group_id));
    info.set_unix_mode(folder.unix_mode);
    info.set_finder_flags(folder.folder_flags);
    info.set_security_descriptor(folder.sd.toStdString());
}

// The message is filled only after the record has been found, so it is untouched when the result
// is -1.
int getFileInfo(const ZT::DatabaseConnectionPtr& connection, quint32 fileId,
                gpb_server::FileFolderInfo& info)
{
    DB_File file;
    if (DBFileGetter(connection, fileId, file) != 0)
        return -1;
    fileFolderInfoFromFile(file, info);
    return 0;
}

int getFolderInfo(const ZT::DatabaseConnectionPtr& connection, quint32 folderId,
                  gpb_server::FileFolderInfo& info)
{
    DB_Folder folder;
    if (DBFolderGetter(connection).getFolder(folderId, folder) != 0)
        return -1;
    fileRecordToInfo(folder, info);
    return 0;
}

// For the ids 7, 3, 7, 9, where 9 doesn't exist, the list gets 7 and 3 and the result is -1. What
// was added before the gap stays there, so a caller has to look at the result before using the
// list.
int collectFileInfos(const ZT::DatabaseConnectionPtr& connection, const gpb_server::IDList& ids,
                     gpb_server::FileFolderInfoData& infos)
{
    // All records are fetched at once; the loop then goes by the caller's list, because the order
    // of the ids is to be kept.
    const auto files = dbFilesGetItems(connection, idsOf(ids));
    IDSet told;
    for (const auto id : ids.ids()) {
        const auto file = files.find(quint32(id));
        if (file == files.end())
            return -1;
        if (told.insert(file->first).second)
            fileFolderInfoFromFile(file->second, *infos.add_info());
    }
    return 0;
}

int dbGetFolderInfoMulti(const ZT::DatabaseConnectionPtr& connection, const gpb_server::IDList& ids,
                         gpb_server::FileFolderInfoData& infos)
{
    const IDSet wanted = idsOf(ids);
    size_t found = 0;
    DBFolderGetter(connection).getFolderBatch(wanted, [&](const DB_Folder& folder) {
        fileRecordToInfo(folder, *infos.add_info());
        ++found;
    });
    // Compares with the distinct ids: for 4, 4, 6, where 6 doesn't exist, one of two is found and
    // the result is -1, with folder 4 in the list all the same.
    return found == wanted.size() ? 0 : -1;
}

// Without `contains` the whole name has to match, including its case. With it, case doesn't
// matter, and a percent sign or an underscore in the name still works as a wildcard.
QByteArray dbFilesGetAllFilesWithName(const ZT::DatabaseConnectionPtr& connection,
                                      const QString& name, bool contains,
                                      const std::unordered_set<quint64>& hiddenFilesets)
{
    // A backslash is part of a name, not the escape ILIKE takes it for.
    const QString pattern =
        contains ? u'%' + QString(name).replace(u'\\', QLatin1String("\\\\")) + u'%' : name;
    ListWriter writer;
    gpb_server::FileSearchDataResponse list;
    // The list keeps this single entry, which every row overwrites before the list is appended.
    // Protobuf messages put one after another parse as one message with their repeated fields
    // joined, so the pieces form the full response without all hits being held as objects.
    gpb_server::FileSearchData& hit = *list.add_filesearchdata();
    hit.set_type(ItemType::File);
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection, fillText("SELECT f.id, r.id, r.fileset_id, f.name FROM admin.file f "
                                     "JOIN admin.fileset_revision r "
                                     "ON f.fileset_revision_id = r.id WHERE f.name %1 ?",
                                     contains ? "ILIKE" : "="));
            query.addBindValue(pattern);
            while (query.next()) {
                // Hidden filesets are left out here rather than in the query, so they still cost a
                // row to fetch.
                if (hiddenFilesets.contains(query.valueUInt(2)))
                    continue;
                hit.set_fileid(query.valueUInt(0));
                hit.set_filesetrevisionid(query.valueUInt(1));
                hit.set_filesetid(query.valueUInt(2));
                hit.set_filename(query.valueStdString(3));
                writer.append(list);
            }
        },
        "%1: unable to fetch file rows where name = %2 reason = %3", __func__, name);
    return writer.bytes();
}

// The cheap answers come first: an empty or reserved identifier is settled without touching the
// database or the store. After that the time taken grows with the number of profiles, as each is
// read and parsed until one matches.
ProfileIdentifierUse dbCheckPayloadIdentifierValidity(const ZT::DatabaseConnectionPtr& connection,
                                                      const QString& identifier)
{
    logMessage(kLogTrace, "%1(%2)", __func__, identifier);
    if (identifier.isEmpty() ||
        std::ranges::any_of(kReservedIdentifiers, [&](auto own) { return identifier == own; }))
        return {ProfileIdentifierUse::Reserved};
    // The order by id makes the first match the oldest one, so the search can stop there.
    ZT::DatabaseQuery files(connection, "SELECT id, fileset_revision_id FROM admin.file "
                                        "WHERE name LIKE '%.mobileconfig' ORDER BY id");
    ZT::logFailure([&] { files.exec(); }, "dbFilesetGetFilesetsWithSubType: unable to get "
                                          "mobileconfig file ids, reason = %1");
    logMessage(kLogTrace, "%1() found %2 mobile profile files", __func__, files.size());
    while (files.next()) {
        const quint32 fileId = files.valueUInt(0);
        QFile file;
        // A failure to open isn't acted on at once, because the path is still needed for the log.
        const bool isOpen = openPublishedFork(file, fileId, 'D');
        const QString path = file.fileName();
        // Checked before the contents are read, so that a huge file with the right ending isn't
        // loaded into memory.
        if (file.size() > kLargestProfile) {
            logMessage(kLogInfo, "%1() file %2 is too large for a profile, path %3", __func__,
                       fileId, path);
            continue;
        }
        // A file that can't be opened and one without an identifier both end up with an empty
        // string, and so share the log line below. Neither ends the search, as a later file may
        // still carry the identifier.
        const QString carried =
            isOpen ? getPayloadIdentifier(parseSignedPlist(file.readAll()).values) : QString();
        if (carried.isEmpty()) {
            logMessage(kLogFatal,
                       "%1() Failed to open the .mobileconfig data file for file %2, path %3",
                       __func__, fileId, path);
            continue;
        }
        logMessage(kLogTrace, "%1() checking file id: %2 has profile identifier: %3, data file %4",
                   __func__, fileId, carried, path);
        // The comparison heeds case: identifiers that differ only in it count as different.
        if (carried == identifier)
            return {ProfileIdentifierUse::Taken, files.valueUInt(1), fileId};
    }
    // The default values: free, with 0 for both ids.
    return {};
}
