#include "admindb/content/software_updates.h"

#include "filesets/formats/plist.h"
#include "runtime/db/query.h"
#include "runtime/names/fileset_keys.h"
#include "runtime/names/object_types.h"

using namespace fileset_keys;

namespace {

constexpr QLatin1StringView kOldTvName("Apple TVOS");

QString platformText(UpdatePlatform platform, const QString& name)
{
    switch (platform) {
    case UpdatePlatform::MacOs:
        return "0";
    case UpdatePlatform::Windows:
        return "1";
    case UpdatePlatform::Ios:
    case UpdatePlatform::IpadOs:
        return "iOS";
    case UpdatePlatform::MacOsByMdm:
        return "macOS";
    case UpdatePlatform::TvOs:
        return name.contains(kOldTvName) ? QString(kOldTvName) : "tvOS";
    case UpdatePlatform::VisionOs:
        return "visionOS";
    case UpdatePlatform::Linux:
        return "Linux";
    }
    return {};
}

UpdatePlatform platformOfName(const QString& name)
{
    if (name.contains("iPadOS"))
        return UpdatePlatform::IpadOs;
    if (name.contains("tvOS") || name.contains(kOldTvName))
        return UpdatePlatform::TvOs;
    return name.contains("visionOS") ? UpdatePlatform::VisionOs : UpdatePlatform::Ios;
}

std::optional<UpdatePlatform> onlyRequiredPlatform(const QStringList& requirements)
{
    const bool isMac = requirements.contains(kOsxKey);
    const bool isWindows = requirements.contains(kWindows);
    const bool isLinux = requirements.contains(kLinux);
    if (!requirements.contains(kPlatformCheck) || isMac + isWindows + isLinux != 1)
        return std::nullopt;
    if (isMac)
        return UpdatePlatform::MacOs;
    return isWindows ? UpdatePlatform::Windows : UpdatePlatform::Linux;
}

} // namespace

quint32 dbSoftwareUpdate(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                         const QString& updateId, const QString& version, UpdatePlatform platform)
{
    if (updateId.isEmpty() || name.isEmpty())
        return 0;
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(connection,
                                    "SELECT id FROM public.generic_update WHERE name = ? AND "
                                    "update_id = ? AND version = ? AND platform = ? ORDER BY id");
            query.bindValues(name, updateId, version, platformText(platform, name));
            return query.nextUInt();
        },
        "%1: error getting generic_update for update_id = %2, reason = %3", __func__, updateId);
}

quint32 dbFilesetFindGenericUpdate(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                                   const PropertyMap& properties)
{
    const QVariantMap& values = properties.values;
    const QString updateId = values.value(kSoftwareUpdateID).toString();
    if (updateId.isEmpty())
        return 0;
    const QString name = values.value(kPatchInstallerName).toString();
    return dbSoftwareUpdate(
        connection, name, updateId, values.value(kSoftwareUpdateVersion).toString(),
        dbGetSoftwareUpdatePlatform(connection, revisionId,
                                    values.value(kRequirements).toStringList(), name));
}

UpdatePlatform dbGetSoftwareUpdatePlatform(const ZT::DatabaseConnectionPtr& connection,
                                           quint32 revisionId, const QStringList& requirements,
                                           const QString& patchInstallerName)
{
    const quint32 subType = ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection, "SELECT sub_type FROM admin.fileset f JOIN "
                            "admin.fileset_revision r ON r.fileset_id = f.id WHERE r.id = ?");
            query.addBindValue(revisionId);
            return query.nextUInt();
        },
        "[%1] Error getting sub_type for fileset revision with id = %2, reason = %3", __func__,
        revisionId);
    if (subType == ItemType::IosUpdateFileset)
        return platformOfName(patchInstallerName);
    if (subType == ItemType::MacOsMdmUpdateFileset)
        return UpdatePlatform::MacOsByMdm;
    if (const auto only = onlyRequiredPlatform(requirements); only && subType == ItemType::Fileset)
        return *only;
    logMessage(kLogWarn,
               "[%1] Not able to identify Software Update platform for fileset revision with id = "
               "%2, using macOS by default",
               __func__, revisionId);
    return UpdatePlatform::MacOs;
}
