#include "filesets/properties/properties.h"

#include "filesets/properties/fileset_status.h"
#include "filesets/properties/kiosk_categories.h"
#include "filesets/properties/policy_payloads.h"
#include "filesets/properties/profiles.h"
#include "filesets/properties/scripts.h"
#include "support/openssl_program.h"

#include "zephtor/zt_gpb/KioskProtocol.pb.h"
#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <gtest/gtest.h>

namespace {

PropertyMap stored(const QVariantMap& values)
{
    return parsePlist(variantToPlistXml({values}));
}

TEST(Properties, GettersConvertWhatWasStored)
{
    using namespace fileset_properties;
    PropertyMap props{{{"subType", "32"},
                       {"EVID", ~0ULL},
                       {"rebootOption", 258},
                       {"isCritical", 1},
                       {"AutomaticAppUpdates", "AlwaysOn"},
                       {"linuxAptComponents", QStringList{"main", "contrib"}}}};
    setIosApplication(props, {4000000000, -2, 1ULL << 40});
    setName(props, "a name");
    props = stored(props.values);
    EXPECT_TRUE(isWinDriverFileset(props));
    EXPECT_EQ(evid(props), ~0ULL);
    EXPECT_EQ(rebootOption(props), RebootOption(2));
    EXPECT_TRUE(isCritical(props));
    EXPECT_EQ(automaticAppUpdates(props), "AlwaysOn");
    EXPECT_EQ(linuxAptComponents(props), QStringList({"main", "contrib"}));
    EXPECT_EQ(iosApplicationId(props), 4000000000U);
    EXPECT_EQ(iosApplicationType(props), -2);
    EXPECT_EQ(iosApplicationITunesId(props), 1ULL << 40);
    EXPECT_EQ(name(props), "a name");

    EXPECT_EQ(allowDownloadsOverCellular(props), "StoreSettings");
    EXPECT_EQ(rebootOption({}), RebootOption::Default);
    EXPECT_EQ(subType({{{"subType", QVariantList{1}}}}), 0U);
}

TEST(Properties, Subtypes)
{
    const std::pair<bool (*)(const PropertyMap&), QList<int>> tests[] = {
        {isProfileFileset, {22}},
        {isWindowsProfileFileset, {41}},
        {isWinImagingFileset, {31, 32, 42}},
        {isWinImageFileset, {31, 42}},
        {isWinDriverFileset, {32}},
        {isZephtorPolicyFileset, {36}},
        {isDdmAssetFileset, {47}},
        {isDdmConfigFileset, {46}},
        {isEmmFileset, {37, 39}},
        {isWingetFileset, {44}},
        {isAutopkgFileset, {45}},
        {isLinuxAptFileset, {50}},
        {isWinUpdateFileset, {48}},
        {isLinuxUpdateFileset, {49}},
        {[](const PropertyMap& props) { return !isSoftwareUpdateFileset(props); }, {48, 49}},
        {[](const PropertyMap& props) {
             return isIosFilesetType(fileset_properties::subType(props));
         },
         {22, 25, 26, 29, 34, 36, 46}},
        {[](const PropertyMap& props) {
             return isEmmFilesetType(fileset_properties::subType(props), false);
         },
         {36, 37, 39}},
    };
    for (const auto& [test, expected] : tests) {
        QList<int> members;
        for (int type = 0; type < 130; ++type) {
            if (test({{{"subType", type}, {"softwareUpdateID", "KB1"}}}))
                members << type;
        }
        EXPECT_EQ(members, expected);
    }
}

TEST(Properties, RequirementsTellPlatformAndInstaller)
{
    using enum PatchInstallerKind;
    const struct {
        QStringList requirements;
        const char* platform;
        PatchInstallerKind kind;
    } cases[] = {
        {{"platformCheck", "windows"}, "windows", Msi},
        {{"platformCheck", "windows", "linux"}, "none", Msi},
        {{"platformCheck", "osxKey", "linux"}, "osxKey", Msi},
        {{"platformCheck", "linux"}, "linux", Msi},
        {{"platformCheck"}, "none", Msi},
        {{"osxKey"}, "none", MacPackage},
    };
    for (const auto& [requirements, platform, kind] : cases) {
        SCOPED_TRACE(requirements.join(' ').toStdString());
        PropertyMap props = stored({{"requirements", requirements}, {"isPatchInstaller", true}});
        EXPECT_EQ(requirementsPlatform(props).value_or("none"), platform);
        EXPECT_EQ(scriptPath(props, 7), platform == QString("windows")
                                            ? "/ProgramData/Zephtor/scripts/7"
                                            : "/var/scripts/7");
        EXPECT_EQ(patchInstallerKind(props), kind);
        props.values["createdFrom"] = "installer_deb";
        EXPECT_EQ(patchInstallerKind(props), Debian);
        props.values["softwareUpdateID"] = "KB1";
        EXPECT_EQ(patchInstallerKind(props), None);
    }
    EXPECT_EQ(patchInstallerKind({{{"createdFrom", "installer_deb"}}}), None);
}

TEST(Properties, KioskInfoAlsoFillsTheOldKeys)
{
    PropertyMap props{{{"kioskCategory", "Media"}, {"kioskCategoryID", 3}}};
    setKioskTitleAndDescription(props, "", "words");
    EXPECT_EQ(kioskInfoFromProperties(stored(props.values).values).description(), "words");
    props.values.remove("kioskInfo");
    EXPECT_EQ(props.values, QVariantMap({{"kioskCategory", "Media"},
                                         {"kioskName", ""},
                                         {"kioskOverrideName", false},
                                         {"kioskRecommended", false}}));

    gpb_kiosk::KioskInfo info;
    info.set_category_id(0);
    info.set_title("t");
    info.set_rating(0);
    setKioskInfo(props, info);
    props.values.remove("kioskInfo");
    EXPECT_EQ(props.values, QVariantMap({{"kioskCategoryID", 0},
                                         {"kioskName", "t"},
                                         {"kioskOverrideName", true},
                                         {"kioskRecommended", true}}));
}

TEST(Profiles, SignedProfileGivesItsIdentifier)
{
    const OpenSslProgram openssl;
    openssl.write("plain", variantToPlistXml({{{"PayloadIdentifier", "org.example.wifi"}}}, true));
    openssl.run("req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout key "
                "-out certificate -subj /CN=signer");
    openssl.run("cms -sign -nodetach -outform DER -signer certificate -inkey key -in plain "
                "-out signed");
    for (const QString name : {"plain", "signed"}) {
        bool wasSigned = false;
        EXPECT_EQ(getPayloadIdentifier(parseSignedPlist(openssl.read(name), &wasSigned).values),
                  "org.example.wifi");
        EXPECT_EQ(wasSigned, name == "signed");
    }
}

TEST(Profiles, PayloadsAreSearchedInOrder)
{
    const auto payload = [](const char* type, const char* key = "other", const char* value = "") {
        return QVariantMap{{"PayloadType", type}, {key, value}};
    };
    const QVariantMap profile{
        {"PayloadContent",
         QVariantList{"no payload", payload("com.apple.vpn.managed.applayer", "VPNUUID", "first"),
                      payload("com.apple.vpn.managed.applayer", "VPNUUID", "second"),
                      payload("com.apple.relay.managed"),
                      payload("com.apple.dnsproxy.managed", "DNSProxyUUID", "wrong case"),
                      payload("com.apple.MCX.FileVault2"),
                      payload("com.apple.MCX.FileVault2", "DEConfigurationName", "vault"),
                      payload("com.apple.mail.managed", "VPNUUID", "a"),
                      payload("com.apple.ldap.account"),
                      payload("com.apple.caldav.account", "VPNUUID", "a"),
                      payload("com.apple.extensiblesso")}}};
    const auto answer = [&](bool (*get)(const QVariantMap&, QString&)) {
        QString out = "untouched";
        const bool found = get(profile, out);
        return (found ? "yes " : "no ") + out.toStdString();
    };
    EXPECT_EQ(answer(getVpnUuid), "yes first");
    EXPECT_EQ(answer(getRelayUuid), "yes ");
    EXPECT_EQ(answer(getDnsProxyUuid), "no untouched");
    EXPECT_EQ(answer(getFileVaultConfigurationName), "yes vault");
    EXPECT_TRUE(hasExtensibleSsoPayload(profile));
    EXPECT_FALSE(hasCommandPolicyPayload(profile));

    QStringList uuids{"before"};
    EXPECT_TRUE(collectAccountVpnUuids(profile, uuids));
    EXPECT_FALSE(collectAccountVpnUuids({}, uuids));
    EXPECT_EQ(uuids, QStringList({"before", "a"}));
}

TEST(PolicyPayloads, BundleIdChoosesTheKind)
{
    EXPECT_FALSE(createPolicyPayload({}));
    EXPECT_FALSE(createPolicyPayload({{"bundle_id", "com.zephtor.policy.kiosk"}}));

    const QVariantMap map{{"bundle_id", "com.zephtor.policy.software_update"}, {"name", "no"}};
    PolicyPayload update = createPolicyPayload(map).value();
    EXPECT_FALSE(update.payloadFlag());
    update["bundle_id"] = "another";
    EXPECT_EQ(update.toVariantMap(), map);

    const QList<PolicyPayload> defaults = makeDefaultPolicyPayloads("policy", "");
    EXPECT_EQ(defaults[1].toVariantMap(),
              QVariantMap({{"bundle_id", "com.zephtor.policy.kiosk2"}}));
    EXPECT_EQ(policyPayloadsDisplayName({update}), "Unnamed");
    EXPECT_EQ(policyPayloadsDisplayName({update, defaults[0]}), "policy");
    EXPECT_EQ(
        policyPayloadsDisplayName({PolicyPayload(PolicyPayloadKind::DDMGeneral), defaults[0]}), "");
}

TEST(FilesetStatus, TextsAndCategories)
{
    using enum FilesetStatusCategory;
    const struct {
        qint32 code, installType;
        const char* text;
        FilesetStatusCategory category;
    } cases[] = {
        {-149, 0, "Failed CRC Validation", Error},
        {2, 1, "Downloading", InProgress},
        {4, 1, "Installed via Kiosk", Done},
        {4, 2, "Installed as dependency", Done},
        {4, 3, "Active", Done},
        {299, 0, "Excluded", Excluded},
        {3500, 0, "Application missing on the client.", Error},
        {3702, 0, "Removal blocked at Google", Warning},
        {20, 0, "Fileset Error", Unknown},
        {9999, 0, "Fileset Error", Unknown},
    };
    for (const auto& [code, installType, text, category] : cases) {
        gpb_client::FilesetStatus status;
        status.set_status(code);
        status.set_installtype(installType);
        EXPECT_EQ(filesetStatusDisplayText(status).toStdString(), text);
        EXPECT_EQ(filesetStatusCategory(code), category) << code;
        status.set_percentage(7);
        EXPECT_EQ(filesetStatusDisplayText(status).toStdString(),
                  code == 2 ? "Downloading: 07%" : text);
    }
}

} // namespace
