/*
 * Compares the platform table with the protobuf messages that are built from it, and checks which
 * update platform follows from an operating system's name. The table is walked row by row, so a
 * row that is added later is checked without a change here.
 */
#include "peers/platform_messages.h"

#include "runtime/names/platforms.h"

#include "zephtor/zt_gpb/InstallersInfo.pb.h"
#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <gtest/gtest.h>

namespace {

TEST(PlatformMessages, EveryRowHasATypeThatTheMessagesKnow)
{
    for (const PlatformRow& row : PlatformTable()) {
        const gpb_client::Platform message = platformByCode(row.code);
        // Fails when platformByCode() leaves out a field that the message requires.
        EXPECT_TRUE(message.IsInitialized());
        EXPECT_TRUE(gpb_client::Platform_Type_IsValid(int(row.type))) << row.name;
        EXPECT_EQ(message.description(), row.name);
    }
    EXPECT_EQ(platformByCode('A').type(), gpb_client::Platform_Type_CHROMEOS);
    EXPECT_EQ(platformByCode('Y').type(), gpb_client::Platform_Type_ANDROID_EMM);
    // A code outside the table leaves the constant unset.
    EXPECT_FALSE(platformByCode('?').has_constant());
}

TEST(PlatformMessages, UpdatesByTheNameOfTheirSystem)
{
    // Spelling counts: "ipados" in small letters ends up as iOS, whereas "TVOS" is recognised in
    // capitals and behind another word.
    const std::pair<const char*, gpb_installer::Platform> cases[] = {
        {"iPadOS 17.1", gpb_installer::kIpadosMDM}, {"tvOS 17", gpb_installer::kTvosMDM},
        {"Apple TVOS 17", gpb_installer::kTvosMDM}, {"visionOS 1.0", gpb_installer::kVisionosMDM},
        {"iOS 17.1", gpb_installer::kIosMDM},       {"ipados", gpb_installer::kIosMDM},
    };
    for (const auto& [name, platform] : cases)
        EXPECT_EQ(softwareUpdatePlatformOfOsName(name), platform) << name;
}

} // namespace
