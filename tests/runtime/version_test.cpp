/*
 * Finds versions within texts, prints them, packs them and puts them in order.
 */
#include "runtime/version.h"

#include <gtest/gtest.h>

TEST(Version, IsFoundInTexts)
{
    // Missing parts count as 0, and a build in capital letters isn't recognized.
    struct {
        const char* text;
        const char* full;
    } const cases[] = {
        {"6.8", "6.8.0 ()"},
        {"release 17.0.1 (0ab3f) of today", "17.0.1 (0ab3f)"},
        {"17.0.1 (0AB3F)", "17.0.1 ()"},
        {"none", "0.0.0 ()"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(versionToString(parseVersion(c.text), 4), c.full) << c.text;
}

TEST(Version, PacksAndCompares)
{
    // The major version is in the top byte: 17 * 16777216 = 285212672. The protocol version is 3
    // more.
    EXPECT_EQ(packedVersion(currentVersionInfo(), 3), 285212672);
    EXPECT_EQ(adminServerProtocolVersion(), 285212675);
    const VersionInfo older = parseVersion("17.0.9"), newer = parseVersion("17.1.0");
    EXPECT_TRUE(versionGreater(newer, older));
    EXPECT_TRUE(versionLess(older, newer));
    EXPECT_FALSE(versionLess(older, older));
}
