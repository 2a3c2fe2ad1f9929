/*
 * Sets three environment variables to the same value and checks which feature flags that turns on.
 */
#include "messaging/feature_flags.h"

#include "zephtor/zt_gpb/ZTInventoryMessages.pb.h"

#include <gtest/gtest.h>

TEST(FeatureFlags, AreOnOnlyForTheWordTrue)
{
    // Unset and empty both leave the defaults, which differ: filesets are off, the other two on.
    // Any other text replaces the default, so "1" and " true" turn off even what is on by default;
    // only case is ignored.
    struct {
        const char* value; // null: unset
        bool kiosk, deployments, filesets;
    } const cases[] = {{nullptr, true, true, false},   {"", true, true, false},
                       {"TRUE", true, true, true},     {"True", true, true, true},
                       {"false", false, false, false}, {"1", false, false, false},
                       {" true", false, false, false}};
    for (const auto& c : cases) {
        for (const char* name :
             {"KIOSK_POLICY_ON", "NEW_DEPLOYMENTS_ON", "FILESET_STORAGE_SERVICE_ENABLED"})
            c.value ? qputenv(name, c.value) : qunsetenv(name);
        gpb_server::FeatureFlags flags;
        readFeatureFlags(&flags);
        EXPECT_EQ(flags.kiosk_policy_enabled(), c.kiosk) << (c.value ? c.value : "unset");
        EXPECT_EQ(flags.new_deployments_enabled(), c.deployments) << (c.value ? c.value : "unset");
        EXPECT_EQ(flags.is_http_filesets_enabled(), c.filesets) << (c.value ? c.value : "unset");
        // This flag follows none of the three variables.
        EXPECT_TRUE(flags.new_client_monitor_enabled());
    }
}
