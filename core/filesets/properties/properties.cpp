/*
 * Answers questions about a fileset from its property map and writes kiosk, iOS and mobileconfig
 * settings into that map. The tests of kind compare the subtype with fixed sets of item types.
 * Some exist both for a property map and for a bare type, with a list each, so a change to one may
 * be needed in the other. Questions of platform are answered from flags in the list of
 * requirements. The setters change the given map in place and leave saving it to the caller.
 */
#include "filesets/properties/properties.h"

#include "filesets/formats/variant_maps.h"
#include "proto/messages.h"
#include "runtime/names/object_types.h"

#include "zephtor/zt_gpb/KioskProtocol.pb.h"

#include <algorithm>

using namespace fileset_keys;
using namespace fileset_properties;

namespace {

bool isOneOf(quint32 type, std::initializer_list<quint32> types)
{
    return std::ranges::find(types, type) != types.end();
}

bool hasRequirement(const PropertyMap& props, QLatin1StringView flag)
{
    // The elements are variants, so the flag is wrapped as a QString in one to be compared with
    // them.
    return elementsOf(props.values.value(kRequirements)).contains(QVariant(QString(flag)));
}

QString storeSetting(const PropertyMap& props, QLatin1StringView key)
{
    const QVariant value = props.values.value(key);
    // A missing key gives an invalid variant, which can't be converted, and so the default. A
    // stored empty text is returned as it is.
    return value.canConvert<QString>() ? value.toString() : QString(kStoreSettings);
}

} // namespace

RebootOption fileset_properties::rebootOption(const PropertyMap& props)
{
    // Without a stored value this is a default-made RebootOption.
    return props.values.value(kRebootOption).value<RebootOption>();
}

QString fileset_properties::automaticAppUpdates(const PropertyMap& props)
{
    return storeSetting(props, kAutomaticAppUpdates);
}

QString fileset_properties::allowDownloadsOverCellular(const PropertyMap& props)
{
    return storeSetting(props, kAllowDownloadsOverCellular);
}

bool isProfileFileset(const PropertyMap& props)
{
    return isOneOf(subType(props), {ItemType::ProfileFileset});
}

bool isWindowsProfileFileset(const PropertyMap& props)
{
    return isOneOf(subType(props), {ItemType::WindowsProfileFileset});
}

bool isWinImagingFileset(const PropertyMap& props)
{
    // Covers the types of isWinImageFileset and isWinDriverFileset together; a type added to
    // either belongs here too.
    return isOneOf(subType(props), {ItemType::WinImageFileset, ItemType::WinDriverFileset,
                                    ItemType::WindowsCloudImageFileset});
}

bool isWinImageFileset(const PropertyMap& props)
{
    return isOneOf(subType(props), {ItemType::WinImageFileset, ItemType::WindowsCloudImageFileset});
}

bool isWinDriverFileset(const PropertyMap& props)
{
    return isOneOf(subType(props), {ItemType::WinDriverFileset});
}

bool isZephtorPolicyFileset(const PropertyMap& props)
{
    return isOneOf(subType(props), {ItemType::ZephtorPolicyFileset});
}

bool isDdmAssetFileset(const PropertyMap& props)
{
    return isOneOf(subType(props), {ItemType::DdmAssetFileset});
}

bool isDdmConfigFileset(const PropertyMap& props)
{
    return isOneOf(subType(props), {ItemType::DdmConfigFileset});
}

bool isEmmFileset(const PropertyMap& props)
{
    return isOneOf(subType(props),
                   {ItemType::EmmPolicyFragmentFileset, ItemType::PlayStoreFileset});
}

bool isWingetFileset(const PropertyMap& props)
{
    return isOneOf(subType(props), {ItemType::WingetFileset});
}

bool isAutopkgFileset(const PropertyMap& props)
{
    return isOneOf(subType(props), {ItemType::AutopkgFileset});
}

bool isLinuxAptFileset(const PropertyMap& props)
{
    return isOneOf(subType(props), {ItemType::LinuxAptFileset});
}

bool isWinUpdateFileset(const PropertyMap& props)
{
    return isOneOf(subType(props), {ItemType::WinUpdateFileset});
}

bool isLinuxUpdateFileset(const PropertyMap& props)
{
    return isOneOf(subType(props), {ItemType::LinuxUpdateFileset});
}

bool isSoftwareUpdateFileset(const PropertyMap& props)
{
    // Goes by the update ID and not by a subtype of its own, so Windows and Linux updates have to
    // be ruled out by name in case they carry an ID.
    return !softwareUpdateID(props).isEmpty() && !isWinUpdateFileset(props) &&
           !isLinuxUpdateFileset(props);
}

bool isIosFilesetType(quint32 type)
{
    // The groups overlap: a policy fileset counts here and, unless emmOnly is set, in
    // isEmmFilesetType as well.
    return isOneOf(type, {ItemType::ProfileFileset, ItemType::ITunesFileset,
                          ItemType::IosEnterpriseFileset, ItemType::IosHostedMediaFileset,
                          ItemType::IosUpdateFileset, ItemType::ZephtorPolicyFileset,
                          ItemType::DdmConfigFileset});
}

bool isEmmFilesetType(quint32 type, bool emmOnly)
{
    // With emmOnly set, the answer is the same as that of isEmmFileset for this type.
    return isOneOf(type, {ItemType::EmmPolicyFragmentFileset, ItemType::PlayStoreFileset}) ||
           (!emmOnly && type == ItemType::ZephtorPolicyFileset);
}

bool isWindowsProfileFilesetType(quint32 type)
{
    return type == ItemType::WindowsProfileFileset;
}

std::optional<QString> requirementsPlatform(const PropertyMap& props)
{
    // Platform flags mean nothing here without the flag that turns the platform check on.
    if (!hasRequirement(props, kPlatformCheck))
        return std::nullopt;
    const bool onMac = hasRequirement(props, kOsxKey);
    const bool onLinux = hasRequirement(props, kLinux);
    // Windows is named only when it stands alone: together with macOS or Linux there is no single
    // answer.
    if (hasRequirement(props, kWindows))
        return onMac || onLinux ? std::nullopt : std::optional<QString>(kWindows);
    if (onMac)
        return kOsxKey;
    return onLinux ? std::optional<QString>(kLinux) : std::nullopt;
}

QVariantList linuxRequirements()
{
    // Both entries are needed for requirementsPlatform to answer Linux.
    return {QString(kPlatformCheck), QString(kLinux)};
}

PatchInstallerKind patchInstallerKind(const PropertyMap& props)
{
    using enum PatchInstallerKind;
    static constexpr std::pair<const char*, PatchInstallerKind> kOrigins[] = {
        {"installer_msi", Msi},
        {"installer_deb", Debian},
        {"installer_pkg", MacPackage},
        {"installer_folder_pkg", MacPackage},
        {"installer_folder_mpkg", MacPackage},
    };
    // A fileset with a software update ID is no patch installer here, even if it is marked as one.
    if (!props.values.value(kIsPatchInstaller).toBool() || !softwareUpdateID(props).isEmpty())
        return None;
    const QString createdFrom = props.values.value(kCreatedFrom).toString();
    for (const auto& [origin, kind] : kOrigins) {
        if (createdFrom == QLatin1StringView(origin))
            return kind;
    }
    // Reached when the origin is none of those in the table. The requirements then decide, without
    // regard to the platform check flag: macOS alone gives MacPackage, and anything else, Linux
    // alone or no platform included, gives Msi.
    const bool onMacAlone = hasRequirement(props, kOsxKey) && !hasRequirement(props, kWindows) &&
                            !hasRequirement(props, kLinux);
    return onMacAlone ? MacPackage : Msi;
}

void setKioskInfo(PropertyMap& props, const gpb_kiosk::KioskInfo& info)
{
    // The single keys are written along with the record so that readers of either agree. An id
    // replaces the category's name; without an id the name stays, since kioskCategoryIdOf can
    // still find the category by it.
    if (info.has_category_id()) {
        props.values.insert(kKioskCategoryID, info.category_id());
        props.values.remove(kKioskCategory);
    } else {
        props.values.remove(kKioskCategoryID);
    }
    props.values.insert(kKioskName, QString::fromStdString(info.title()));
    props.values.insert(kKioskOverrideName, !info.title().empty());
    // The presence of a rating is what counts, not its value, so a rating set to 0 also
    // recommends.
    props.values.insert(kKioskRecommended, info.has_rating());
    props.values.insert(kKioskInfo, serializeToByteArray(info));
}

void setKioskTitleAndDescription(PropertyMap& props, const QString& title,
                                 const QString& description)
{
    // Starts from an empty record, so a category id or rating stored earlier is not carried over.
    gpb_kiosk::KioskInfo info;
    info.set_title(title.toStdString());
    info.set_description(description.toStdString());
    setKioskInfo(props, info);
}

void setIosApplication(PropertyMap& props, const IosApplication& application)
{
    setIosApplicationId(props, application.id);
    setIosApplicationType(props, application.type);
    setIosApplicationITunesId(props, application.iTunesId);
}

void setMobileconfigSettings(PropertyMap& props, const google::protobuf::MessageLite& settings)
{
    // The bytes don't say which message type they came from, so a reader has to parse them as the
    // same type.
    props.values.insert(kMobileconfigSettings, serializeToByteArray(settings));
}
