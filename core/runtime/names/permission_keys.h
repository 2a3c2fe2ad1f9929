// The rights of the web application's users, as its access module names them. Compared exactly.
#pragma once

#include <QLatin1StringView>

namespace permission_keys {

// The keys here have three parts: "ztauth", a group and an action, joined by dots. The constant
// repeats group and action in camel case, so a key can be found from its constant and the other
// way round.
inline constexpr QLatin1StringView kActivationLockManageActivationLockBypassCodes(
    "ztauth.activation_lock.manage_activation_lock_bypass_codes");
// A view of a literal, with the length fixed at compile time; comparing it with a QString
// allocates nothing.
inline constexpr QLatin1StringView kActivationLockConfigureGlobalActivationLock(
    "ztauth.activation_lock.configure_global_activation_lock");

// This text is also the start of "ztauth.associations.modify_imaging", so a test with startsWith
// or contains would take one right for the other. Compare whole strings.
inline constexpr QLatin1StringView kAssociationsModify("ztauth.associations.modify");
inline constexpr QLatin1StringView kAssociationsModifyImaging("ztauth.associations.modify_imaging");
inline constexpr QLatin1StringView
    kAssociationsExposeOnDashboard("ztauth.associations.expose_on_dashboard");

inline constexpr QLatin1StringView kBoostersEnrollAndRemove("ztauth.boosters.enroll_and_remove");

// The group is "chrome", while the device is named in the action; a search for a "chromebook"
// group finds nothing.
inline constexpr QLatin1StringView
    kChromeDeprovisionChromebook("ztauth.chrome.deprovision_chromebook");
inline constexpr QLatin1StringView kChromeModifyChromebook("ztauth.chrome.modify_chromebook");
inline constexpr QLatin1StringView kChromeModifyOu("ztauth.chrome.modify_ou");

// "access" is an action of the dashboard group as well, so the action alone doesn't identify a
// right.
inline constexpr QLatin1StringView kClassroomAccess("ztauth.classroom.access");

// A right of its own beside the other client rights below: its text doesn't contain theirs, so
// holding it says nothing about "remote_wipe" or "set_permissions".
inline constexpr QLatin1StringView kClientsModify("ztauth.clients.modify");
inline constexpr QLatin1StringView
    kClientsClearFilesetStatus("ztauth.clients.clear_fileset_status");
// Filesets have a "set_permissions" too; the group in the middle is what tells the two rights
// apart.
inline constexpr QLatin1StringView kClientsSetPermissions("ztauth.clients.set_permissions");
inline constexpr QLatin1StringView
    kClientsChangeAuthUsername("ztauth.clients.change_auth_username");
inline constexpr QLatin1StringView
    kClientsViewLocationInformation("ztauth.clients.view_location_information");
inline constexpr QLatin1StringView kClientsTurnTrackingOnOff("ztauth.clients.turn_tracking_on_off");
inline constexpr QLatin1StringView kClientsRemoteWipe("ztauth.clients.remote_wipe");
inline constexpr QLatin1StringView
    kClientsManageAutomaticEnrollment("ztauth.clients.manage_automatic_enrollment");
inline constexpr QLatin1StringView
    kClientsSendUserNotifications("ztauth.clients.send_user_notifications");

inline constexpr QLatin1StringView kCustomFieldsModify("ztauth.custom_fields.modify");
// Separate from "modify", so a caller that deletes fields has to ask for this key and not for the
// one above.
inline constexpr QLatin1StringView kCustomFieldsRemove("ztauth.custom_fields.remove");

inline constexpr QLatin1StringView kDashboardAccess("ztauth.dashboard.access");
inline constexpr QLatin1StringView kDashboardConfigure("ztauth.dashboard.configure");

// Keys about DEP are spread over two groups: profiles are here, accounts and the certificate under
// "preferences".
inline constexpr QLatin1StringView kDepEditProfiles("ztauth.dep.edit_profiles");
inline constexpr QLatin1StringView kDepAssignProfiles("ztauth.dep.assign_profiles");

inline constexpr QLatin1StringView kFilesetsModify("ztauth.filesets.modify");
inline constexpr QLatin1StringView
    kFilesetsShowFilesetReport("ztauth.filesets.show_fileset_report");
// Exporting a fileset and exporting a template are two keys with the same first word; one doesn't
// stand for the other.
inline constexpr QLatin1StringView kFilesetsExportFileset("ztauth.filesets.export_fileset");
inline constexpr QLatin1StringView kFilesetsExportTemplate("ztauth.filesets.export_template");
// Codes belong to the "filesets" group, whereas the VPP tokens are under "preferences".
inline constexpr QLatin1StringView kFilesetsManageVppCodes("ztauth.filesets.manage_vpp_codes");
inline constexpr QLatin1StringView kFilesetsSetPermissions("ztauth.filesets.set_permissions");

// Group and action both spell out the long name, so it occurs twice in the constant and twice in
// the text.
inline constexpr QLatin1StringView kFirmwarePasswordRecoveryLockManageFirmwarePasswordRecoveryLock(
    "ztauth.firmware_password_recovery_lock.manage_firmware_password_recovery_lock");

inline constexpr QLatin1StringView
    kFullDiskEncryptionConfigure("ztauth.full_disk_encryption.configure");
// Reading keys is split from "configure", so the two can be granted apart.
inline constexpr QLatin1StringView
    kFullDiskEncryptionReadKeys("ztauth.full_disk_encryption.read_keys");

// The group is "general" although the action speaks of preferences. The keys that begin with
// "ztauth.preferences." are separate strings, and this one is no prefix of them.
inline constexpr QLatin1StringView kGeneralChangePreferences("ztauth.general.change_preferences");

inline constexpr QLatin1StringView
    kPreferencesConfigureChromebooksToken("ztauth.preferences.configure_chromebooks_token");
inline constexpr QLatin1StringView kPreferencesConfigureClassroomCertificates(
    "ztauth.preferences.configure_classroom_certificates");
inline constexpr QLatin1StringView
    kPreferencesConfigureDepAccounts("ztauth.preferences.configure_dep_accounts");
// Differs from the next key in the last words alone: the default policy here, the enterprise
// there.
inline constexpr QLatin1StringView
    kPreferencesConfigureEmmDefaultPolicy("ztauth.preferences.configure_emm_default_policy");
inline constexpr QLatin1StringView
    kPreferencesConfigureEmmEnterprise("ztauth.preferences.configure_emm_enterprise");
inline constexpr QLatin1StringView
    kPreferencesConfigureGoogleFcm("ztauth.preferences.configure_google_fcm");
inline constexpr QLatin1StringView
    kPreferencesConfigureServerSettings("ztauth.preferences.configure_server_settings");
inline constexpr QLatin1StringView
    kPreferencesConfigureSisSettings("ztauth.preferences.configure_sis_settings");
inline constexpr QLatin1StringView
    kPreferencesConfigureUserEnrollment("ztauth.preferences.configure_user_enrollment");
inline constexpr QLatin1StringView
    kPreferencesConfigureVppTokens("ztauth.preferences.configure_vpp_tokens");
inline constexpr QLatin1StringView
    kPreferencesDownloadDepCertificate("ztauth.preferences.download_dep_certificate");
inline constexpr QLatin1StringView
    kPreferencesUploadMdmClientPackages("ztauth.preferences.upload_mdm_client_packages");
inline constexpr QLatin1StringView
    kPreferencesUploadServerCertificate("ztauth.preferences.upload_server_certificate");

inline constexpr QLatin1StringView kServerUpdateModel("ztauth.server.update_model");
// Not the lock on the model: that is kModelRevertKey, an ObjectKey, while this is a right of a
// user of the web application.
inline constexpr QLatin1StringView kServerRevertModel("ztauth.server.revert_model");
inline constexpr QLatin1StringView kServerAuditing("ztauth.server.auditing");

// The group has an underscore, "software_update", but the dot still separates it from the action;
// split at dots, not at underscores.
inline constexpr QLatin1StringView kSoftwareUpdateManage("ztauth.software_update.manage");
inline constexpr QLatin1StringView
    kSoftwareUpdateConfigureAutomation("ztauth.software_update.configure_automation");

inline constexpr QLatin1StringView
    kTeamviewerAccessTeamviewer("ztauth.teamviewer.access_teamviewer");

// Ends the list; a new key needs the same three parts and the exact spelling of the access module,
// since a misspelt one compiles and simply never matches.
inline constexpr QLatin1StringView kUsersAdminister("ztauth.users.administer");

} // namespace permission_keys
