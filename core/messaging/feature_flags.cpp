/*
 * Turns environment variables into switches and copies them into the protobuf message, where one
 * field is on whatever the environment says.
 */
#include "messaging/feature_flags.h"

#include "zephtor/zt_gpb/ZTInventoryMessages.pb.h"

#include <QString>

namespace {

// Unset and empty alike give `otherwise`. Of other values only "true", in whatever case, means on:
// "1" is off.
bool isOn(const char* variable, bool otherwise)
{
    const QString value = qEnvironmentVariable(variable);
    return value.isEmpty() ? otherwise : value.compare("true", Qt::CaseInsensitive) == 0;
}

} // namespace

bool isFilesetStorageServiceEnabled()
{
    return isOn("FILESET_STORAGE_SERVICE_ENABLED", false);
}

void readFeatureFlags(gpb_server::FeatureFlags* flags)
{
    flags->set_kiosk_policy_enabled(isOn("KIOSK_POLICY_ON", true));
    flags->set_new_client_monitor_enabled(true);
    flags->set_is_http_filesets_enabled(isFilesetStorageServiceEnabled());
    flags->set_new_deployments_enabled(isOn("NEW_DEPLOYMENTS_ON", true));
}
