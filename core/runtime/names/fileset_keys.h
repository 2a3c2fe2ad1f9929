// Keys of a fileset revision's property dictionary. Stored property lists, consoles and devices
// rely on these texts, misspelt ones included.
#pragma once

#include <QLatin1StringView>

namespace fileset_keys {

// Legacy script entries
inline constexpr QLatin1StringView kExec("exec");
// Upper case, unlike "exec" and "args" around it. Comparison with a QString respects case, so a
// lookup of "id" does not find this entry.
inline constexpr QLatin1StringView kId("ID");
inline constexpr QLatin1StringView kArgs("args");
inline constexpr QLatin1StringView kWait("wait");
// The text ends in a hash sign, which the constant's name cannot show; a lookup of plain "wtn"
// misses it.
inline constexpr QLatin1StringView kWtn("wtn#");
inline constexpr QLatin1StringView kDoz("DOZ");
inline constexpr QLatin1StringView kFilesToExecute("filesToExecute");

// General properties
inline constexpr QLatin1StringView kComment("comment");
// Plural and on its own; the key for the scripts further down is "requirementScripts", with the
// singular.
inline constexpr QLatin1StringView kRequirements("requirements");
inline constexpr QLatin1StringView kApplyToActive("applyToActive");
inline constexpr QLatin1StringView kReboot("reboot");
// "reboot" is the beginning of this text too, so a startsWith() test for kReboot would also accept
// kRebootOption. Compare whole keys.
inline constexpr QLatin1StringView kRebootOption("rebootOption");
inline constexpr QLatin1StringView kAuthenticatedRestart("authenticatedRestart");
inline constexpr QLatin1StringView kIgnoreFolderPermissions("ignoreFolderPermissions");
inline constexpr QLatin1StringView kExcludeList("excludeList");
// An entry separate from excludeList; deleteList and deleteListActive form the same kind of pair
// below. Neither text is derived from the other, so a change to one constant leaves its partner as
// it was.
inline constexpr QLatin1StringView kExcludeListActive("excludeListActive");
inline constexpr QLatin1StringView kUseZephtorName("useZephtorName");
inline constexpr QLatin1StringView kLeopardUpgrade("leopardUpgrade");
inline constexpr QLatin1StringView kComputerName("computerName");

// Requirements: macOS architectures and versions
inline constexpr QLatin1StringView kPpc("ppc");
// The architectures are bare words without a common prefix. Code cannot recognise them by the
// shape of the text and has to name each constant.
inline constexpr QLatin1StringView kIntel("intel");
inline constexpr QLatin1StringView kSilicon("silicon");
inline constexpr QLatin1StringView kTiger("tiger");
inline constexpr QLatin1StringView kLeopard("leopard");
// The order of these lines is not the order of the releases: panther (10.3) stands after leopard
// (10.5), and mountainLion (10.8) before lion (10.7). Nothing may be concluded about versions from
// the position of a constant.
inline constexpr QLatin1StringView kPanther("panther");
inline constexpr QLatin1StringView kSnowLeopard("snowLeopard");
inline constexpr QLatin1StringView kMountainLion("mountainLion");
// A case-insensitive substring search for this text also hits "mountainLion"; leopard with
// snowLeopard and sierra with highSierra behave the same way. Only equality tells such pairs
// apart.
inline constexpr QLatin1StringView kLion("lion");
inline constexpr QLatin1StringView kMavericks("mavericks");
inline constexpr QLatin1StringView kYosemite("yosemite");
inline constexpr QLatin1StringView kElCapitan("elCapitan");
inline constexpr QLatin1StringView kSierra("sierra");
inline constexpr QLatin1StringView kHighSierra("highSierra");
inline constexpr QLatin1StringView kMojave("mojave");
inline constexpr QLatin1StringView kCatalina("catalina");
// Names of two words are joined in camel case. Lower-casing a display name is therefore not
// enough: "Big Sur" would become "big sur", while the key is "bigSur".
inline constexpr QLatin1StringView kBigSur("bigSur");
inline constexpr QLatin1StringView kMonterey("monterey");
inline constexpr QLatin1StringView kVentura("ventura");
inline constexpr QLatin1StringView kSonoma("sonoma");
inline constexpr QLatin1StringView kSequoia("sequoia");
inline constexpr QLatin1StringView kTahoe("tahoe");
inline constexpr QLatin1StringView kGoldenGate("goldenGate");
inline constexpr QLatin1StringView kMinimumMemory("minimumMemory");

// Requirements: platforms and Windows versions
inline constexpr QLatin1StringView kWindows("windows");
// Lower case, so different from os_names::kLinux, which is "Linux"; kWindows differs in the same
// way. Both namespaces reuse these constant names, and a using-directive for the two together
// makes the unqualified name ambiguous.
inline constexpr QLatin1StringView kLinux("linux");
// Here "Key" belongs to the text itself and has to be kept.
inline constexpr QLatin1StringView kOsxKey("osxKey");
inline constexpr QLatin1StringView kIos("ios");
// The text begins with a digit, which an identifier may not do; the leading k is what allows the
// constant to follow it.
inline constexpr QLatin1StringView k32Bit("32Bit");
inline constexpr QLatin1StringView k64Bit("64Bit");
inline constexpr QLatin1StringView kXp("xp");
inline constexpr QLatin1StringView kVista("vista");
// Versions 7, 8 and 8.1 are spelt as words, while 10 and 11 are digits after "windows". Building a
// key from a number works only for the latter: "windows" with "10" gives kWindows10, but with "7"
// it gives a text that no constant here has.
inline constexpr QLatin1StringView kSeven("seven");
inline constexpr QLatin1StringView kEight("eight");
inline constexpr QLatin1StringView kEightOne("eightOne");
inline constexpr QLatin1StringView kWindows10("windows10");
inline constexpr QLatin1StringView kWindows11("windows11");
inline constexpr QLatin1StringView kFutureCompat("futureCompat");
inline constexpr QLatin1StringView kWinSrv2008r2("winSrv2008r2");
inline constexpr QLatin1StringView kWinSrv2012("winSrv2012");
// "winSrv2012" is the beginning of this text, so a prefix test for the 2012 key would take in the
// R2 key as well. The r is lower case, as in "winSrv2008r2".
inline constexpr QLatin1StringView kWinSrv2012r2("winSrv2012r2");
inline constexpr QLatin1StringView kWinSrv2016("winSrv2016");
inline constexpr QLatin1StringView kWinSrv2019("winSrv2019");
inline constexpr QLatin1StringView kWinSrv2022("winSrv2022");
inline constexpr QLatin1StringView kWinSrv2025("winSrv2025");
// Contains the text of k64Bit but is an entry of its own.
inline constexpr QLatin1StringView kIsWin64BitReady("isWin64BitReady");

// Display and checks
inline constexpr QLatin1StringView kColor("color");
inline constexpr QLatin1StringView kPriority("priority");
inline constexpr QLatin1StringView kArchCheck("archCheck");
inline constexpr QLatin1StringView kPlatformCheck("platformCheck");
inline constexpr QLatin1StringView kSystemCheck("systemCheck");
inline constexpr QLatin1StringView kDeleteList("deleteList");
inline constexpr QLatin1StringView kDeleteListActive("deleteListActive");
inline constexpr QLatin1StringView kDeleteAtVerify("deleteAtVerify");
inline constexpr QLatin1StringView kAtomicVerification("atomicVerification");
inline constexpr QLatin1StringView kGuiMessage("guiMessage");
inline constexpr QLatin1StringView kKioskRating("kioskRating");
inline constexpr QLatin1StringView kIsCritical("isCritical");

// Apps of mobile devices, assets and their settings
inline constexpr QLatin1StringView kIOSHideableAttributeKey("iOSHideableAttributeKey");
// The ending "AttributeKey" is part of the text in this key and its two neighbours; a shortened
// "iOSLockable" would be a different key.
inline constexpr QLatin1StringView kIOSLockableAttributeKey("iOSLockableAttributeKey");
inline constexpr QLatin1StringView kIOSRemovableAttributeKey("iOSRemovableAttributeKey");
// From here to the two AssociatedDomains keys the texts start with a capital, unlike the attribute
// keys just above. "tapToPayScreenLock" would not match.
inline constexpr QLatin1StringView kTapToPayScreenLock("TapToPayScreenLock");
inline constexpr QLatin1StringView kInstallOnAppleSilicon("InstallOnAppleSilicon");
inline constexpr QLatin1StringView kAutomaticAppUpdates("AutomaticAppUpdates");
inline constexpr QLatin1StringView kStoreSettings("StoreSettings");
inline constexpr QLatin1StringView kAllowDownloadsOverCellular("AllowDownloadsOverCellular");
inline constexpr QLatin1StringView kAlwaysOn("AlwaysOn");
inline constexpr QLatin1StringView kAlwaysOff("AlwaysOff");
inline constexpr QLatin1StringView kEVID("EVID");
inline constexpr QLatin1StringView kAssociatedDomains("AssociatedDomains");
// Begins with the complete text of kAssociatedDomains, so the two can be told apart only by
// comparing to the end.
inline constexpr QLatin1StringView
    kAssociatedDomainsEnableDirectDownloads("AssociatedDomainsEnableDirectDownloads");
inline constexpr QLatin1StringView kCreatedFrom("createdFrom");
// The one key of this group in snake case; "bundleId" would find nothing.
inline constexpr QLatin1StringView kBundleId("bundle_id");
inline constexpr QLatin1StringView kIOSAppConfig("iOSAppConfig");
inline constexpr QLatin1StringView kExtensionConfigs("ExtensionConfigs");
inline constexpr QLatin1StringView kDataAsset("DataAsset");
// The word appears in several forms: "DataAsset" and "Assets" here, "assetType" and
// "assetAppConfig" further down. None of them can be had from another by changing the case alone.
inline constexpr QLatin1StringView kAssets("Assets");
// The four keys that end in UUID keep it in capitals, whereas "chromebookAppId" and
// "iosApplicationId" write Id.
inline constexpr QLatin1StringView kPerAppVPNUUID("perAppVPNUUID");
inline constexpr QLatin1StringView kDnsProxyUUID("dnsProxyUUID");
inline constexpr QLatin1StringView kContentFilterUUID("contentFilterUUID");
inline constexpr QLatin1StringView kRelayUUID("relayUUID");
// Starts with "itunes" in lower case, while "iosApplicationITunesId" has "ITunes" in the middle.
inline constexpr QLatin1StringView
    kItunesAppChangeManagementState("itunesAppChangeManagementState");

// Chromebooks and kiosk
inline constexpr QLatin1StringView kChromebookAppId("chromebookAppId");
inline constexpr QLatin1StringView kChromebookInstallType("chromebookInstallType");
inline constexpr QLatin1StringView kChromebookAppMetadata("chromebookAppMetadata");
// Kiosk keys are spread over three groups: kKioskRating stands above, and the others follow near
// the end of the namespace.
inline constexpr QLatin1StringView kKioskInfo("kioskInfo");

// Windows installers
inline constexpr QLatin1StringView kIsPatchInstaller("isPatchInstaller");
// "Indentifier" is misspelt in the text as well as in the constant. Correcting the text would make
// lookups miss the entries already stored under it. The winget and autopkg identifiers have the
// usual spelling.
inline constexpr QLatin1StringView kPatchInstallerIndentifier("patchInstallerIndentifier");
inline constexpr QLatin1StringView kPatchInstallerName("patchInstallerName");
inline constexpr QLatin1StringView kPatchInstallerInfoList("patchInstallerInfoList");
inline constexpr QLatin1StringView kUseMsiUninstaller("useMsiUninstaller");
inline constexpr QLatin1StringView kCustomMsiInstallOptions("customMsiInstallOptions");
inline constexpr QLatin1StringView kCustomMsiUninstallOptions("customMsiUninstallOptions");
inline constexpr QLatin1StringView kDisableWinRedirection("disableWinRedirection");
// The winget, autopkg and linuxPackage keys look parallel but are not: "wingetDescription" stands
// against "linuxPackageDescription". A key for one source cannot be made by swapping the prefix of
// another.
inline constexpr QLatin1StringView kWingetPackageName("wingetPackageName");
inline constexpr QLatin1StringView kWingetPackageIdentifier("wingetPackageIdentifier");
inline constexpr QLatin1StringView kWingetPublisher("wingetPublisher");
inline constexpr QLatin1StringView kWingetPackageUrl("wingetPackageUrl");
inline constexpr QLatin1StringView kWingetDescription("wingetDescription");
// Worded differently for Linux, where the key is "linuxPackageAutoUpgrade"; the autopkg group has
// no such key.
inline constexpr QLatin1StringView kWingetUpgradeAutomatically("wingetUpgradeAutomatically");
inline constexpr QLatin1StringView kWingetUninstallWhenPassive("wingetUninstallWhenPassive");

// Package catalogues
inline constexpr QLatin1StringView kAutopkgPackageName("autopkgPackageName");
// Neither the winget nor the linuxPackage group has a version key to match this one.
inline constexpr QLatin1StringView kAutopkgPackageVersion("autopkgPackageVersion");
inline constexpr QLatin1StringView kAutopkgPackageIdentifier("autopkgPackageIdentifier");
inline constexpr QLatin1StringView kAutopkgPublisher("autopkgPublisher");
inline constexpr QLatin1StringView kAutopkgPackageUrl("autopkgPackageUrl");
inline constexpr QLatin1StringView kAutopkgDescription("autopkgDescription");
inline constexpr QLatin1StringView kAutopkgUninstallWhenPassive("autopkgUninstallWhenPassive");
// Ends in CatalogId, where the winget and autopkg groups have PackageIdentifier.
inline constexpr QLatin1StringView kLinuxPackageCatalogId("linuxPackageCatalogId");
inline constexpr QLatin1StringView kLinuxPackageManager("linuxPackageManager");
inline constexpr QLatin1StringView kLinuxPackageName("linuxPackageName");
inline constexpr QLatin1StringView kLinuxPackageDisplayName("linuxPackageDisplayName");
inline constexpr QLatin1StringView kLinuxPackageDescription("linuxPackageDescription");
inline constexpr QLatin1StringView kLinuxPackagePublisher("linuxPackagePublisher");
inline constexpr QLatin1StringView kLinuxPackageUrl("linuxPackageUrl");
inline constexpr QLatin1StringView kLinuxPackageAutoUpgrade("linuxPackageAutoUpgrade");
inline constexpr QLatin1StringView
    kLinuxPackageUninstallWhenPassive("linuxPackageUninstallWhenPassive");
// The six apt keys begin with "linuxApt", so a filter on the prefix "linuxPackage" leaves them
// out.
inline constexpr QLatin1StringView kLinuxAptSource("linuxAptSource");
inline constexpr QLatin1StringView kLinuxAptRepoUri("linuxAptRepoUri");
inline constexpr QLatin1StringView kLinuxAptSuite("linuxAptSuite");
inline constexpr QLatin1StringView kLinuxAptComponents("linuxAptComponents");
// Ends in Url, but the repository's key above ends in Uri.
inline constexpr QLatin1StringView kLinuxAptKeyUrl("linuxAptKeyUrl");
inline constexpr QLatin1StringView kLinuxAptKeyFingerprint("linuxAptKeyFingerprint");

// Software updates
inline constexpr QLatin1StringView kSoftwareUpdateName("softwareUpdateName");
inline constexpr QLatin1StringView kSoftwareUpdateID("softwareUpdateID");
inline constexpr QLatin1StringView kSoftwareUpdateVersion("softwareUpdateVersion");
inline constexpr QLatin1StringView kSoftwareUpdatePlatformName("softwareUpdatePlatformName");
inline constexpr QLatin1StringView kSoftwareUpdateDescription("softwareUpdateDescription");
inline constexpr QLatin1StringView kSoftwareUpdateCategory("softwareUpdateCategory");
inline constexpr QLatin1StringView kSoftwareUpdateSize("softwareUpdateSize");
inline constexpr QLatin1StringView kSoftwareUpdateKB("softwareUpdateKB");
inline constexpr QLatin1StringView kSoftwareUpdateSupportURLs("softwareUpdateSupportURLs");
// This key and the next lack the "softwareUpdate" prefix that the rest of the group shares, so
// code that copies or removes entries by prefix has to name them separately.
inline constexpr QLatin1StringView kSubType("subType");
inline constexpr QLatin1StringView kMobileconfigSettings("mobileconfigSettings");

// Scripts, by the moment at which they run
inline constexpr QLatin1StringView kRequirementScripts("requirementScripts");
inline constexpr QLatin1StringView kPreflightScripts("preflightScripts");
inline constexpr QLatin1StringView kActivationScripts("activationScripts");
inline constexpr QLatin1StringView kPostflightScripts("postflightScripts");
inline constexpr QLatin1StringView kVerificationScripts("verificationScripts");
// "Uninstallation" is written in full and with a capital after "pre", unlike "preflightScripts".
inline constexpr QLatin1StringView kPreUninstallationScripts("preUninstallationScripts");
inline constexpr QLatin1StringView kPostUninstallationScripts("postUninstallationScripts");
inline constexpr QLatin1StringView kEmbeddedScripts("embeddedScripts");

// Assets and the fileset itself
inline constexpr QLatin1StringView kAssetType("assetType");
inline constexpr QLatin1StringView kAssetAppConfig("assetAppConfig");
inline constexpr QLatin1StringView kIsZTClientUpgrade("isZTClientUpgrade");
inline constexpr QLatin1StringView kFsInternalVersionKey("fsInternalVersionKey");
// Snake case among camel-case neighbours.
inline constexpr QLatin1StringView kPreviousDefaultRevisionId("previous_default_revision_id");
inline constexpr QLatin1StringView kMoveToAllUsers("moveToAllUsers");
inline constexpr QLatin1StringView
    kFsSignedProfileFilesetWithoutVerifyKey("fsSignedProfileFilesetWithoutVerifyKey");

// Kiosk presentation and store apps
inline constexpr QLatin1StringView kKioskCategory("kioskCategory");
// A separate entry beside kioskCategory, with ID in capitals.
inline constexpr QLatin1StringView kKioskCategoryID("kioskCategoryID");
inline constexpr QLatin1StringView kKioskRecommended("kioskRecommended");
inline constexpr QLatin1StringView kKioskName("kioskName");
inline constexpr QLatin1StringView kKioskOverrideName("kioskOverrideName");
inline constexpr QLatin1StringView kIosApplicationId("iosApplicationId");
inline constexpr QLatin1StringView kIosApplicationType("iosApplicationType");
inline constexpr QLatin1StringView kIosApplicationITunesId("iosApplicationITunesId");
// The same text as user_keys::kName, for a different kind of document; qualify the constant so
// that the reader sees which is meant.
inline constexpr QLatin1StringView kName("name");
inline constexpr QLatin1StringView kZephtorPolicyFileId("zephtorPolicyFileId");

} // namespace fileset_keys

// Kiosk category names that a new fileset gets by its kind.
namespace fileset_categories {

// Unlike the texts in display_texts, these are constants that do not pass through tr(), so they
// are the same in every language.
inline constexpr QLatin1StringView kUtilities("Utilities");
inline constexpr QLatin1StringView kScripts("Scripts");
inline constexpr QLatin1StringView kPolicies("Policies");
inline constexpr QLatin1StringView kProfiles("Profiles");
// Contains a space and a plural; both count when the name is compared.
inline constexpr QLatin1StringView kOSUpdates("OS Updates");
inline constexpr QLatin1StringView kMedia("Media");
inline constexpr QLatin1StringView kApplications("Applications");
inline constexpr QLatin1StringView kPackageUpdates("Package Updates");
inline constexpr QLatin1StringView kDocuments("Documents");

} // namespace fileset_categories

// Operating systems and versions as software updates and packages name them.
namespace os_names {

inline constexpr QLatin1StringView kTvOS("tvOS");
// A test for equality with kTvOS does not match this text. Code that accepts both names has to
// compare with both constants.
inline constexpr QLatin1StringView kAppleTVOS("Apple TVOS");
inline constexpr QLatin1StringView kIPadOS("iPadOS");
inline constexpr QLatin1StringView kVisionOS("visionOS");
inline constexpr QLatin1StringView kWindows("Windows");
inline constexpr QLatin1StringView kLinux("Linux");
// Not a number: QVersionNumber::fromString() yields a null version for it, so it has to be
// recognised before a version is parsed.
inline constexpr QLatin1StringView kLatest("latest");

} // namespace os_names
