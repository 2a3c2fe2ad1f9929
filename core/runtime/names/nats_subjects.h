// The names that the processes, the devices and the companion services share on the message bus.
// Both ends compare them byte for byte. As char arrays they serve the C client and QByteArray
// alike.
#pragma once

namespace nats_subjects {

// In NATS a dot separates the tokens of a subject, while an underscore is an ordinary character.
// This subject has two tokens; "client.*" matches it but not the longer ones below, for which
// "client.>" is needed.
inline constexpr char kClientConflictResolved[] = "client.conflict_resolved";
inline constexpr char kClientServerClientRequest[] = "client.server.client_request";
inline constexpr char kClientServerHttpsFilesetsMetadata[] =
    "client.server.https_filesets.metadata";

inline constexpr char kServerChangePackets[] = "server.change_packets";
inline constexpr char kServerUpdateModelStarted[] = "server.update_model_started";
// Subscribing to this subject does not deliver "server.update_model_finished_filesets_build": the
// second token is a different word, not a subtopic.
inline constexpr char kServerUpdateModelFinished[] = "server.update_model_finished";
inline constexpr char kServerUpdateModelStatus[] = "server.update_model_status";
inline constexpr char kServerUpdateModelFinishedFilesetsBuild[] =
    "server.update_model_finished_filesets_build";
// Three tokens, so "server.*" misses it. "server.ut_upload.*" takes in this one together with the
// start and cancel subjects further down.
inline constexpr char kServerUtUploadStatus[] = "server.ut_upload.status";
inline constexpr char kServerMdmConfigChanged[] = "server.mdm_config_changed";
inline constexpr char kServerRevertModel[] = "server.revert_model";
inline constexpr char kServerClientCertificateAdded[] = "server.client_certificate.added";
inline constexpr char kServerClientCertificateRevoked[] = "server.client_certificate.revoked";
// "server.client.*" matches this but not the certificate subjects above, whose second token is
// "client_certificate".
inline constexpr char kServerClientAddedUpdated[] = "server.client.added_updated";
inline constexpr char kServerServerFilterDataChanged[] = "server.server_filter_data_changed";
inline constexpr char kServerRefreshAllSmartGroups[] = "server.refresh_all_smart_groups";
inline constexpr char kServerRefreshSmartGroup[] = "server.refresh_smart_group";
inline constexpr char kServerRestartNats[] = "server.restart_nats";
inline constexpr char kServerUtUploadStart[] = "server.ut_upload.start";
inline constexpr char kServerUtUploadCancel[] = "server.ut_upload.cancel";
inline constexpr char kServerHttpsFilesetsFinished[] = "server.https_filesets.finished";

inline constexpr char kInventoryClientListChanged[] = "inventory.client_list_changed";
// The word "inventory" occurs twice, once as the first token and once within the second.
inline constexpr char kInventoryInventoryQueryChanged[] = "inventory.inventory_query_changed";

// The subjects of this group have two tokens each, so "mdm.*" covers them; a third token in a new
// one would escape such a subscription.
inline constexpr char kMdmAuthUsernameChanged[] = "mdm.auth_username_changed";
inline constexpr char kMdmLdapUserChanged[] = "mdm.ldap_user_changed";
inline constexpr char kMdmSetAutoAdminPassword[] = "mdm.set_auto_admin_password";
inline constexpr char kMdmSetFirmwarePassword[] = "mdm.set_firmware_password";
inline constexpr char kMdmVerifyFirmwarePassword[] = "mdm.verify_firmware_password";
inline constexpr char kMdmCustomFieldsChanged[] = "mdm.custom_fields_changed";
inline constexpr char kMdmCustomFieldUsagesChanged[] = "mdm.custom_field_usages_changed";
inline constexpr char kMdmCustomPackageStatusChanged[] = "mdm.custom_package_status_changed";
inline constexpr char kMdmFv2DeviceChanged[] = "mdm.fv2_device_changed";
inline constexpr char kMdmClientLockedStatusChanged[] = "mdm.client_locked_status_changed";
inline constexpr char kMdmSetRecoveryLock[] = "mdm.set_recovery_lock";
inline constexpr char kMdmVerifyRecoveryLock[] = "mdm.verify_recovery_lock";
inline constexpr char kMdmAxmDeviceListChanged[] = "mdm.axm_device_list_changed";

// Three tokens: "auth.user.*" matches login, logout and changed, whereas "auth.*" matches none of
// them.
inline constexpr char kAuthUserLogin[] = "auth.user.login";
inline constexpr char kAuthUserLogout[] = "auth.user.logout";
inline constexpr char kAuthUserChanged[] = "auth.user.changed";

inline constexpr char kFilesetsReinstall[] = "filesets.reinstall";
inline constexpr char kFilesetsRevisionsChanged[] = "filesets.revisions_changed";

// This and the next three have a single token. "filesets.>" does not match "fileset_changed", nor
// does "server.>" match "server_cert_renewed".
inline constexpr char kFilesetChanged[] = "fileset_changed";
inline constexpr char kLightCrlChanged[] = "light_crl_changed";
// The ending of "light_crl_changed", yet an independent subject; a subscription to one does not
// deliver the other.
inline constexpr char kCrlChanged[] = "crl_changed";
inline constexpr char kServerCertRenewed[] = "server_cert_renewed";

inline constexpr char kApiVppTokenAccessChanged[] = "api.vpp_token_access_changed";
inline constexpr char kApiVppUsersChanged[] = "api.vpp_users_changed";
inline constexpr char kApiAuditlog[] = "api.auditlog";
inline constexpr char kApiContentPackImported[] = "api.content_pack_imported";
inline constexpr char kApiVppv2NotificationsChecked[] = "api.vppv2_notifications_checked";

inline constexpr char kZtauthBoosterCsrCreated[] = "ztauth.booster_csr_created";

inline constexpr char kEmmEnterpriseCreated[] = "emm.enterprise_created";
inline constexpr char kEmmEnterpriseDeleted[] = "emm.enterprise_deleted";
inline constexpr char kEmmServiceAccountModified[] = "emm.service_account_modified";
inline constexpr char kEmmNewUpstreamDevices[] = "emm.new_upstream_devices";

inline constexpr char kRestrictionsOperationStarted[] = "restrictions.operation_started";
inline constexpr char kRestrictionsOperationStopped[] = "restrictions.operation_stopped";

inline constexpr char kAdminNotificationsChanged[] = "admin_notifications.changed";

// The two account_sync subjects have three tokens and the other chromebooks subjects two, so only
// "chromebooks.>" reaches the whole group.
inline constexpr char kChromebooksAccountSyncStarted[] = "chromebooks.account_sync.started";
inline constexpr char kChromebooksAccountSyncFinished[] = "chromebooks.account_sync.finished";
inline constexpr char kChromebooksServiceAccountSet[] = "chromebooks.service_account_set";
inline constexpr char kChromebooksServiceAccountCleared[] = "chromebooks.service_account_cleared";
inline constexpr char kChromebooksSync[] = "chromebooks.sync";

inline constexpr char kOauthAuthorizationCompleted[] = "oauth.authorization.completed";

} // namespace nats_subjects

namespace nats_streams {

// Stream names may not contain dots, which is why hyphens join the words here.
inline constexpr char kModelUpdateStream[] = "model-update-stream";
inline constexpr char kUserNotificationsStream[] = "user-notifications-stream";

} // namespace nats_streams

// The key/value bucket and its keys.
namespace nats_bucket {

// NATS keeps a bucket in a stream named "KV_" plus this text, so a different name means a
// different, separate store. As an array it has 14 bytes, 13 characters and the terminating zero:
// take the length with strlen(), not sizeof.
inline constexpr char kName[] = "ZephtorServer";

inline constexpr char kAutopkgData[] = "autopkg_data";
// A key separate from "autopkg_data": writing one leaves the value of the other unchanged.
inline constexpr char kAutopkgDataZstd[] = "autopkg_data_zstd";
inline constexpr char kAutopkgCatalog[] = "autopkg_catalog";
// The dot splits keys into tokens as it does subjects, so a watch on "request_reply.*" would
// include this one.
inline constexpr char kRequestReplyPublicKey[] = "request_reply.public_key";
inline constexpr char kFilesetsSyncProgress[] = "filesets_sync_progress";

} // namespace nats_bucket
