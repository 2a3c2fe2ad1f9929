// What a fileset revision says about itself: typed access to its properties, and the questions that
// are asked of them. The keys are in runtime/names/fileset_keys.h, the scripts in scripts.h.
#pragma once

#include "filesets/formats/plist.h"
#include "runtime/names/fileset_keys.h"

#include <QStringList>

#include <optional>

namespace google::protobuf {
class MessageLite;
}
namespace gpb_kiosk {
class KioskInfo;
}

// The numbers are the console's; the server only hands them on.
enum class RebootOption : qint8 { Default = 0 };
Q_DECLARE_METATYPE(RebootOption)

// Called like functions: `fileset_properties::name(props)`, `fileset_properties::setName(props,
// x)`.
namespace fileset_properties {

// 0, false or empty when the key is absent or its value doesn't convert.
template <typename Value>
struct Getter {
    QLatin1StringView key;
    Value operator()(const PropertyMap& props) const
    {
        return qvariant_cast<Value>(props.values.value(key));
    }
};

template <typename Value>
struct Setter {
    QLatin1StringView key;
    void operator()(PropertyMap& props, const Value& value) const
    {
        props.values.insert(key, value);
    }
};

inline constexpr Getter<uint> subType{fileset_keys::kSubType};
inline constexpr Getter<uint> iosApplicationId{fileset_keys::kIosApplicationId};
inline constexpr Setter<uint> setIosApplicationId{fileset_keys::kIosApplicationId};
inline constexpr Getter<int> iosApplicationType{fileset_keys::kIosApplicationType};
inline constexpr Setter<int> setIosApplicationType{fileset_keys::kIosApplicationType};
inline constexpr Getter<quint64> iosApplicationITunesId{fileset_keys::kIosApplicationITunesId};
inline constexpr Setter<quint64> setIosApplicationITunesId{fileset_keys::kIosApplicationITunesId};
inline constexpr Getter<bool> installOnAppleSilicon{fileset_keys::kInstallOnAppleSilicon};
inline constexpr Getter<quint64> evid{fileset_keys::kEVID};
inline constexpr Getter<QString> name{fileset_keys::kName};
inline constexpr Setter<QString> setName{fileset_keys::kName};
inline constexpr Getter<bool> isCritical{fileset_keys::kIsCritical};
inline constexpr Getter<bool> reboot{fileset_keys::kReboot};
inline constexpr Getter<bool> isZTClientUpgrade{fileset_keys::kIsZTClientUpgrade};
inline constexpr Setter<bool> setIsZTClientUpgrade{fileset_keys::kIsZTClientUpgrade};
inline constexpr Getter<bool> isWin64BitReady{fileset_keys::kIsWin64BitReady};
inline constexpr Setter<bool> setIsWin64BitReady{fileset_keys::kIsWin64BitReady};
inline constexpr Getter<bool> disableWinRedirection{fileset_keys::kDisableWinRedirection};
inline constexpr Setter<bool> setDisableWinRedirection{fileset_keys::kDisableWinRedirection};
inline constexpr Getter<QString> patchInstallerName{fileset_keys::kPatchInstallerName};
inline constexpr Setter<QString> setPatchInstallerName{fileset_keys::kPatchInstallerName};

inline constexpr Getter<QString> softwareUpdateVersion{fileset_keys::kSoftwareUpdateVersion};
inline constexpr Setter<QString> setSoftwareUpdateVersion{fileset_keys::kSoftwareUpdateVersion};
inline constexpr Getter<QString> softwareUpdateID{fileset_keys::kSoftwareUpdateID};
inline constexpr Setter<QString> setSoftwareUpdateID{fileset_keys::kSoftwareUpdateID};
inline constexpr Getter<QString> softwareUpdateDescription{
    fileset_keys::kSoftwareUpdateDescription};
inline constexpr Setter<QString> setSoftwareUpdateDescription{
    fileset_keys::kSoftwareUpdateDescription};
inline constexpr Getter<QString> softwareUpdateCategory{fileset_keys::kSoftwareUpdateCategory};
inline constexpr Setter<QString> setSoftwareUpdateCategory{fileset_keys::kSoftwareUpdateCategory};
inline constexpr Getter<quint64> softwareUpdateSize{fileset_keys::kSoftwareUpdateSize};
inline constexpr Setter<quint64> setSoftwareUpdateSize{fileset_keys::kSoftwareUpdateSize};
inline constexpr Getter<QString> softwareUpdateKB{fileset_keys::kSoftwareUpdateKB};
inline constexpr Setter<QString> setSoftwareUpdateKB{fileset_keys::kSoftwareUpdateKB};
inline constexpr Getter<QString> softwareUpdateSupportURLs{
    fileset_keys::kSoftwareUpdateSupportURLs};
inline constexpr Setter<QString> setSoftwareUpdateSupportURLs{
    fileset_keys::kSoftwareUpdateSupportURLs};

inline constexpr Getter<QString> wingetPackageName{fileset_keys::kWingetPackageName};
inline constexpr Setter<QString> setWingetPackageName{fileset_keys::kWingetPackageName};
inline constexpr Getter<QString> wingetPackageIdentifier{fileset_keys::kWingetPackageIdentifier};
inline constexpr Setter<QString> setWingetPackageIdentifier{fileset_keys::kWingetPackageIdentifier};
inline constexpr Getter<QString> wingetPublisher{fileset_keys::kWingetPublisher};
inline constexpr Setter<QString> setWingetPublisher{fileset_keys::kWingetPublisher};
inline constexpr Getter<QString> wingetPackageUrl{fileset_keys::kWingetPackageUrl};
inline constexpr Setter<QString> setWingetPackageUrl{fileset_keys::kWingetPackageUrl};
inline constexpr Getter<QString> wingetDescription{fileset_keys::kWingetDescription};
inline constexpr Setter<QString> setWingetDescription{fileset_keys::kWingetDescription};
inline constexpr Getter<bool> wingetUpgradeAutomatically{fileset_keys::kWingetUpgradeAutomatically};
inline constexpr Setter<bool> setWingetUpgradeAutomatically{
    fileset_keys::kWingetUpgradeAutomatically};
inline constexpr Getter<bool> wingetUninstallWhenPassive{fileset_keys::kWingetUninstallWhenPassive};
inline constexpr Setter<bool> setWingetUninstallWhenPassive{
    fileset_keys::kWingetUninstallWhenPassive};

inline constexpr Getter<QString> autopkgPackageName{fileset_keys::kAutopkgPackageName};
inline constexpr Setter<QString> setAutopkgPackageName{fileset_keys::kAutopkgPackageName};
inline constexpr Getter<QString> autopkgPackageVersion{fileset_keys::kAutopkgPackageVersion};
inline constexpr Setter<QString> setAutopkgPackageVersion{fileset_keys::kAutopkgPackageVersion};
inline constexpr Getter<QString> autopkgPackageIdentifier{fileset_keys::kAutopkgPackageIdentifier};
inline constexpr Setter<QString> setAutopkgPackageIdentifier{
    fileset_keys::kAutopkgPackageIdentifier};
inline constexpr Getter<QString> autopkgPublisher{fileset_keys::kAutopkgPublisher};
inline constexpr Setter<QString> setAutopkgPublisher{fileset_keys::kAutopkgPublisher};
inline constexpr Getter<QString> autopkgPackageUrl{fileset_keys::kAutopkgPackageUrl};
inline constexpr Setter<QString> setAutopkgPackageUrl{fileset_keys::kAutopkgPackageUrl};
inline constexpr Getter<QString> autopkgDescription{fileset_keys::kAutopkgDescription};
inline constexpr Setter<QString> setAutopkgDescription{fileset_keys::kAutopkgDescription};
inline constexpr Getter<bool> autopkgUninstallWhenPassive{
    fileset_keys::kAutopkgUninstallWhenPassive};
inline constexpr Setter<bool> setAutopkgUninstallWhenPassive{
    fileset_keys::kAutopkgUninstallWhenPassive};

inline constexpr Getter<QString> linuxPackageCatalogId{fileset_keys::kLinuxPackageCatalogId};
inline constexpr Getter<QString> linuxPackageManager{fileset_keys::kLinuxPackageManager};
inline constexpr Getter<QString> linuxPackageName{fileset_keys::kLinuxPackageName};
inline constexpr Getter<QString> linuxPackageDisplayName{fileset_keys::kLinuxPackageDisplayName};
inline constexpr Getter<QString> linuxPackageDescription{fileset_keys::kLinuxPackageDescription};
inline constexpr Getter<QString> linuxPackagePublisher{fileset_keys::kLinuxPackagePublisher};
inline constexpr Getter<QString> linuxPackageUrl{fileset_keys::kLinuxPackageUrl};
inline constexpr Getter<bool> linuxPackageAutoUpgrade{fileset_keys::kLinuxPackageAutoUpgrade};
inline constexpr Setter<bool> setLinuxPackageAutoUpgrade{fileset_keys::kLinuxPackageAutoUpgrade};
inline constexpr Getter<bool> linuxPackageUninstallWhenPassive{
    fileset_keys::kLinuxPackageUninstallWhenPassive};
inline constexpr Setter<bool> setLinuxPackageUninstallWhenPassive{
    fileset_keys::kLinuxPackageUninstallWhenPassive};
inline constexpr Getter<QString> linuxAptSource{fileset_keys::kLinuxAptSource};
inline constexpr Getter<QString> linuxAptRepoUri{fileset_keys::kLinuxAptRepoUri};
inline constexpr Getter<QString> linuxAptSuite{fileset_keys::kLinuxAptSuite};
inline constexpr Getter<QStringList> linuxAptComponents{fileset_keys::kLinuxAptComponents};
inline constexpr Getter<QString> linuxAptKeyUrl{fileset_keys::kLinuxAptKeyUrl};
inline constexpr Getter<QString> linuxAptKeyFingerprint{fileset_keys::kLinuxAptKeyFingerprint};

inline constexpr Setter<QString> setKioskCategory{fileset_keys::kKioskCategory};

RebootOption rebootOption(const PropertyMap& props);
// "StoreSettings" (the default), "AlwaysOn" or "AlwaysOff".
QString automaticAppUpdates(const PropertyMap& props);
QString allowDownloadsOverCellular(const PropertyMap& props);

} // namespace fileset_properties

// By the subtype that the properties name.
bool isProfileFileset(const PropertyMap& props);
bool isWindowsProfileFileset(const PropertyMap& props);
bool isWinImagingFileset(const PropertyMap& props); // an image or a driver
bool isWinImageFileset(const PropertyMap& props);   // local or in the cloud
bool isWinDriverFileset(const PropertyMap& props);
bool isZephtorPolicyFileset(const PropertyMap& props);
bool isDdmAssetFileset(const PropertyMap& props);
bool isDdmConfigFileset(const PropertyMap& props);
bool isEmmFileset(const PropertyMap& props); // a policy fragment or a Play Store app
bool isWingetFileset(const PropertyMap& props);
bool isAutopkgFileset(const PropertyMap& props);
bool isLinuxAptFileset(const PropertyMap& props);
bool isWinUpdateFileset(const PropertyMap& props);
bool isLinuxUpdateFileset(const PropertyMap& props);
// Names an update, and is none of the two kinds above.
bool isSoftwareUpdateFileset(const PropertyMap& props);

// What an Apple mobile device can be given.
bool isIosFilesetType(quint32 subType);
// What an Android device can be given; with `emmOnly`, not the policies of our own.
bool isEmmFilesetType(quint32 subType, bool emmOnly);
bool isWindowsProfileFilesetType(quint32 subType);

// "windows", "osxKey" or "linux"; nothing when the requirements don't settle on one.
std::optional<QString> requirementsPlatform(const PropertyMap& props);
QVariantList linuxRequirements();

enum class PatchInstallerKind { None = 0, Msi = 1, Debian = 2, MacPackage = 3 };
PatchInstallerKind patchInstallerKind(const PropertyMap& props);

// The whole record, and the single keys that older consoles read.
void setKioskInfo(PropertyMap& props, const gpb_kiosk::KioskInfo& info);
void setKioskTitleAndDescription(PropertyMap& props, const QString& title,
                                 const QString& description);

struct IosApplication {
    quint32 id = 0;
    qint32 type = 0;
    quint64 iTunesId = 0;
};
void setIosApplication(PropertyMap& props, const IosApplication& application);

void setMobileconfigSettings(PropertyMap& props, const google::protobuf::MessageLite& settings);
