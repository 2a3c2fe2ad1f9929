/*
 * Gives each area of rights its own set of keys and joins the areas into one set. Each function
 * builds its set on the first call, in a static local, and from then on returns a reference to
 * that same object, so a caller can keep the reference while the program runs and pays for no
 * copy. The joined set is filled by calling the area functions, so a key added to an area turns up
 * there as well. Nothing alters a set once it is built.
 */
#include "peers/permission_key_sets.h"

#include "runtime/names/permission_keys.h"

using namespace permission_keys;

const PermissionKeys& activationLockPermissionKeys()
{
    // The language lets the first caller build a static local while other threads that arrive
    // meanwhile wait, so neither this function nor those below need a lock. Reading a const set
    // from several threads at once needs none either.
    static const PermissionKeys keys{kActivationLockManageActivationLockBypassCodes,
                                     kActivationLockConfigureGlobalActivationLock};
    return keys;
}

const PermissionKeys& associationsPermissionKeys()
{
    static const PermissionKeys keys{kAssociationsModify, kAssociationsModifyImaging,
                                     kAssociationsExposeOnDashboard};
    return keys;
}

const PermissionKeys& boostersPermissionKeys()
{
    // A single key still comes as a set, which gives this function the same signature as the
    // others; the list in allPermissionKeys() needs that.
    static const PermissionKeys keys{kBoostersEnrollAndRemove};
    return keys;
}

const PermissionKeys& chromePermissionKeys()
{
    static const PermissionKeys keys{kChromeDeprovisionChromebook, kChromeModifyChromebook,
                                     kChromeModifyOu};
    return keys;
}

const PermissionKeys& classroomPermissionKeys()
{
    static const PermissionKeys keys{kClassroomAccess};
    return keys;
}

const PermissionKeys& clientsPermissionKeys()
{
    // The order of the constants means nothing, since the set is unordered, and a constant listed
    // twice would still give one entry.
    static const PermissionKeys keys{kClientsModify,
                                     kClientsClearFilesetStatus,
                                     kClientsSetPermissions,
                                     kClientsChangeAuthUsername,
                                     kClientsViewLocationInformation,
                                     kClientsTurnTrackingOnOff,
                                     kClientsRemoteWipe,
                                     kClientsManageAutomaticEnrollment,
                                     kClientsSendUserNotifications};
    return keys;
}

const PermissionKeys& customFieldsPermissionKeys()
{
    static const PermissionKeys keys{kCustomFieldsModify, kCustomFieldsRemove};
    return keys;
}

const PermissionKeys& dashboardPermissionKeys()
{
    static const PermissionKeys keys{kDashboardAccess, kDashboardConfigure};
    return keys;
}

const PermissionKeys& depPermissionKeys()
{
    static const PermissionKeys keys{kDepEditProfiles, kDepAssignProfiles};
    return keys;
}

const PermissionKeys& filesetsPermissionKeys()
{
    static const PermissionKeys keys{kFilesetsModify,         kFilesetsShowFilesetReport,
                                     kFilesetsExportFileset,  kFilesetsExportTemplate,
                                     kFilesetsManageVppCodes, kFilesetsSetPermissions};
    return keys;
}

const PermissionKeys& firmwarePasswordRecoveryLockPermissionKeys()
{
    static const PermissionKeys keys{
        kFirmwarePasswordRecoveryLockManageFirmwarePasswordRecoveryLock};
    return keys;
}

const PermissionKeys& fullDiskEncryptionPermissionKeys()
{
    static const PermissionKeys keys{kFullDiskEncryptionConfigure, kFullDiskEncryptionReadKeys};
    return keys;
}

const PermissionKeys& generalPermissionKeys()
{
    static const PermissionKeys keys{kGeneralChangePreferences};
    return keys;
}

const PermissionKeys& preferencesPermissionKeys()
{
    static const PermissionKeys keys{
        kPreferencesConfigureChromebooksToken, kPreferencesConfigureClassroomCertificates,
        kPreferencesConfigureDepAccounts,      kPreferencesConfigureEmmDefaultPolicy,
        kPreferencesConfigureEmmEnterprise,    kPreferencesConfigureGoogleFcm,
        kPreferencesConfigureServerSettings,   kPreferencesConfigureSisSettings,
        kPreferencesConfigureUserEnrollment,   kPreferencesConfigureVppTokens,
        kPreferencesDownloadDepCertificate,    kPreferencesUploadMdmClientPackages,
        kPreferencesUploadServerCertificate};
    return keys;
}

const PermissionKeys& serverPermissionKeys()
{
    static const PermissionKeys keys{kServerUpdateModel, kServerRevertModel, kServerAuditing};
    return keys;
}

const PermissionKeys& softwareUpdatePermissionKeys()
{
    static const PermissionKeys keys{kSoftwareUpdateManage, kSoftwareUpdateConfigureAutomation};
    return keys;
}

const PermissionKeys& teamviewerPermissionKeys()
{
    static const PermissionKeys keys{kTeamviewerAccessTeamviewer};
    return keys;
}

const PermissionKeys& usersPermissionKeys()
{
    static const PermissionKeys keys{kUsersAdminister};
    return keys;
}

// Holds copies of the areas' keys. A key that two areas shared would appear once, so the size
// can't be taken for the sum of the areas' sizes.
const PermissionKeys& allPermissionKeys()
{
    // The lambda is called at once and its result initializes the constant, so the loop runs on
    // the first call only. That call also builds the area sets that nobody has asked for yet.
    static const PermissionKeys keys = [] {
        PermissionKeys all;
        // The list holds pointers to the functions. A new area has to be added here too, else its
        // keys are missing from the joined set without any error. The loop takes begin() and end()
        // from two calls of area(), which fits only because both return a reference to the same
        // object.
        for (const auto& area :
             {activationLockPermissionKeys, associationsPermissionKeys, boostersPermissionKeys,
              chromePermissionKeys, classroomPermissionKeys, clientsPermissionKeys,
              customFieldsPermissionKeys, dashboardPermissionKeys, depPermissionKeys,
              filesetsPermissionKeys, firmwarePasswordRecoveryLockPermissionKeys,
              fullDiskEncryptionPermissionKeys, generalPermissionKeys, preferencesPermissionKeys,
              serverPermissionKeys, softwareUpdatePermissionKeys, teamviewerPermissionKeys,
              usersPermissionKeys})
            all.insert(area().begin(), area().end());
        return all;
    }();
    return keys;
}
