// Keys of the settings store and of the name/value pairs in the database.
#pragma once

#include <QLatin1StringView>

namespace setting_keys {

// Name/value pairs in the database
inline constexpr QLatin1StringView kKioskCategoryKey("kiosk_category_key");
inline constexpr QLatin1StringView kMdmServerConfiguration("mdm_server_configuration");
inline constexpr QLatin1StringView kInventoryServerConfiguration("inventory_server_configuration");
inline constexpr QLatin1StringView kImagingServerConfiguration("imaging_server_configuration");
inline constexpr QLatin1StringView kAutoConflictResolutionType("auto_conflict_resolution_type");
inline constexpr QLatin1StringView
    kCommittedAutoAddNewDesktopClients("committed_auto_add_new_desktop_clients");
inline constexpr QLatin1StringView
    kCommittedAutoAddNewMobileClients("committed_auto_add_new_mobile_clients");
inline constexpr QLatin1StringView
    kCommittedAutoConflictResolutionType("committed_auto_conflict_resolution_type");
inline constexpr QLatin1StringView kModelNumber("model_number");
inline constexpr QLatin1StringView kEnableAiChatbot("enable_ai_chatbot");
inline constexpr QLatin1StringView kBoosterUpgradeDeadline("booster_upgrade_deadline");
inline constexpr QLatin1StringView kVppv2NotificationsStatus("vppv2_notifications_status");
inline constexpr QLatin1StringView
    kDefaultLicenseDistributionModel("default_license_distribution_model");
inline constexpr QLatin1StringView kDefaultDeviceState("default_device_state");

// Settings store: ports
inline constexpr QLatin1StringView kServerPort("serverPort");
inline constexpr QLatin1StringView kAdminPort("adminPort");

// Settings store: message bus
inline constexpr QLatin1StringView kServers("servers");
inline constexpr QLatin1StringView kTlsHostname("tls_hostname");

// Settings store: folders last used, and the proxy
inline constexpr QLatin1StringView kPreferencesPath("preferencesPath");
inline constexpr QLatin1StringView kExportImportPath("exportImportPath");
inline constexpr QLatin1StringView kUseSystemProxySettings("useSystemProxySettings");
inline constexpr QLatin1StringView kProxyConfig("proxyConfig");

} // namespace setting_keys

// The e-mail server's settings, the parts of a mail, and what its templates may hold.
namespace email_keys {

inline constexpr QLatin1StringView kHost("host");
inline constexpr QLatin1StringView kPort("port");
inline constexpr QLatin1StringView kTls("tls");
inline constexpr QLatin1StringView kUsername("username");
inline constexpr QLatin1StringView kPassword("password");
inline constexpr QLatin1StringView kFrom("from");
inline constexpr QLatin1StringView kProvider("provider");
inline constexpr QLatin1StringView kGoogle("google");
inline constexpr QLatin1StringView kM365("m365");
inline constexpr QLatin1StringView kClientId("client_id");
inline constexpr QLatin1StringView kClientSecret("client_secret");
inline constexpr QLatin1StringView kTenantId("tenant_id");
inline constexpr QLatin1StringView kHasToken("has_token");
inline constexpr QLatin1StringView kSmtp("smtp");
inline constexpr QLatin1StringView kSubject("subject");
inline constexpr QLatin1StringView kBody("body");

// Placeholders of mail templates
inline constexpr QLatin1StringView kEmmEnterprise("{emm_enterprise}");
inline constexpr QLatin1StringView kEmmFrpToken("{emm_frp_token}");
inline constexpr QLatin1StringView kVppOrganization("{vpp_organization}");
inline constexpr QLatin1StringView kInviteUrl("{invite_url}");

} // namespace email_keys
