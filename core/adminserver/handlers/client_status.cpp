#include "adminserver/handlers/client_status.h"

#include "admindb/associations/associations.h"
#include "admindb/clients/console_items.h"
#include "admindb/clients/mobile_devices.h"
#include "admindb/clients/user_names.h"
#include "admindb/content/filesets.h"
#include "admindb/content/mobile_profiles.h"
#include "admindb/statuses/user_status.h"
#include "adminserver/handlers/toolkit.h"
#include "adminserver/imaging_serials.h"
#include "filesets/properties/properties.h"

#include <QCoreApplication>

#include <algorithm>

using gpb_server::FilesetInfo;
using gpb_server::FilesetStatusData;

namespace {

using AppKey = quint32 (*)(const DB_FilesetRevision&);

// The numbers of apps and media in the web application.
constexpr std::pair<FilesetInfo::Type, AppKey> kAppKeys[] = {
    {FilesetInfo::ITUNES_APP,
     [](const DB_FilesetRevision& r) {
         return fileset_properties::iosApplicationId(r.properties);
     }},
    {FilesetInfo::ENTERPRISE_APP, [](const DB_FilesetRevision& r) { return r.iosEnterpriseAppId; }},
    {FilesetInfo::HOSTED_MEDIA, [](const DB_FilesetRevision& r) { return r.iosHostedMediaId; }},
};

struct MasterImage {
    quint32 id;
    const char* name;
    const char* logText;
};

constexpr MasterImage kMasterImages[] = {
    {kMasterImageId, QT_TRANSLATE_NOOP("QObject", "Master image"),
     "Client %1 has Master Image associated, assoc: %2"},
    {kMasterCloudImageId, QT_TRANSLATE_NOOP("QObject", "Master Cloud image"),
     "Client %1 has Master Cloud Image associated, assoc: %2"},
};

// `info` has the revision's type, if that is one for mobile devices.
void fillFilesetInfo(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                     FilesetInfo& info)
{
    info.set_fileset_id(revisionId);
    if (!info.has_fs_type())
        return;
    if (info.fs_type() == FilesetInfo::PROFILE) {
        MobileProfile profile;
        if (dbFilesetRevisionsGetMobileProfileIDAndData(connection, revisionId, profile))
            info.set_profile_id(profile.identifier.toStdString());
        else
            info.clear_fs_type();
        return;
    }
    const auto appKey =
        std::ranges::find(kAppKeys, info.fs_type(), &std::pair<FilesetInfo::Type, AppKey>::first);
    if (appKey == std::end(kAppKeys))
        return;
    DB_Fileset fileset;
    dbFilesetsGetItem(connection, dbFilesetGetFilesetIdByRevisionId(connection, revisionId),
                      fileset, true);
    if (const DB_FilesetRevision* revision = fileset.revision(revisionId))
        info.set_app_pk(appKey->second(*revision));
}

// What the client has reported, and the images that it is to become the master of.
std::map<quint32, FilesetStatusData> filesetStatuses(const ZT::DatabaseConnectionPtr& connection,
                                                     ucgid_t client)
{
    StatusesByRevision reported = selectUserScriptStatuses(connection, client);
    std::map<quint32, FilesetStatusData> statuses(std::move_iterator(reported.begin()),
                                                  std::move_iterator(reported.end()));
    for (const MasterImage& image : kMasterImages) {
        const quint32 association = dbAssociationsFindItemId(connection, client, image.id);
        if (association == 0)
            continue;
        logMessage(kLogInfo, image.logText, client, association);
        FilesetStatusData& status = statuses[image.id];
        status.set_fs_revision_id(image.id);
        status.set_name(QCoreApplication::translate("QObject", image.name).toStdString());
        status.set_user_id(client);
        status.set_status(kStatusFilesetAssociated);
        status.set_version(1);
        status.set_is_selected_by_default(true);
    }
    return statuses;
}

} // namespace

void getAllClientStats(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto hidden = dbHiddenFromAdmins(connection, KeyType::Device, request.session.userIds);
    const UserCache& enrolledAs = AuthUsernamesCache::instance();
    const UserCache& directoryUsers = LDAPUsersCache::instance();
    const ImagingSerialsCache& serials = ImagingSerialsCache::instance();
    const auto complete = [&](gpb_server::UserStatusData& status) {
        if (hidden.contains(status.ucgid()))
            return false;
        const QString device = QString::fromStdString(status.uniquemachineid());
        status.set_authusername(enrolledAs.lookup(device).toStdString());
        status.set_ldapuser(directoryUsers.lookup(device).toStdString());
        const ImagingInformation machine = serials.serialInfo(status.ucgid());
        if (!machine.serial.isEmpty())
            status.set_serialormac(machine.serial.toStdString());
        else if (!machine.macAddresses.isEmpty())
            status.set_serialormac(machine.macAddresses.join(QLatin1String(" - ")).toStdString());
        return true;
    };
    request.setReplyData(dbUsersGetAllClientsStatus(connection, complete));
}

void getUserStats(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [client] = fieldsOf<ucgid_t>(request);
    request.requireLevel(connection, {{KeyType::Device, client}}, AdminPermissionLevel::Read);
    gpb_server::UserStatusData answer;
    const bool isMobile = bulkDBUsersTableGetUserStatus(connection, client, &answer) != 0;
    if (isMobile && dbMobileUsersTableGetUserData(connection, client, answer) != 0)
        throw ZT::RequestFailure(admin_result::kIllegalRequest);

    if (request.code() == gpb_server::ZTS_SERVER_GET_USER_STATS) {
        for (auto& [revision, status] : filesetStatuses(connection, client)) {
            if (isMobile)
                fillFilesetInfo(connection, revision, *status.mutable_fileset_info());
            else
                status.clear_fileset_info();
            *answer.add_filesetdata() = std::move(status);
        }
    }
    request.reply.set_result(admin_result::kDone);
    request.setReplyMessage(answer);
}
