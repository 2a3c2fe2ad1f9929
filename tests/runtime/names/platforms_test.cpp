/*
 * Checks the one-character platform codes with tables of expected values. One direction goes from
 * a code to its type, name, family and version; the other goes from a system version, and for
 * Windows a product name, to the code. The order and number of the choices for smart groups are
 * fixed here as well, so a new platform has to be entered in several tables.
 */
#include "runtime/names/platforms.h"

#include <gtest/gtest.h>

namespace {

TEST(Platforms, CodesAndTheirFamilies)
{
    // The codes without a family are those that don't count as desktops. The Windows and Linux
    // rows have version {0, 0}, as has the general code for macOS.
    const struct {
        quint8 code;
        PlatformType type;
        const char* name;
        const char* family;
        std::pair<quint32, quint32> version;
        bool desktop;
    } cases[] = {
        {'x', PlatformType::Mac, "macOS", "OSX", {0, 0}, true},
        {'f', PlatformType::Mac, "Mac OS X 10.6 Snow Leopard", "OSX", {10, 6}, true},
        {'5', PlatformType::Mac, "macOS 27 Golden Gate", "OSX", {27, 0}, true},
        {'w', PlatformType::Windows, "Windows Booster", "WIN", {0, 0}, true},
        {'=', PlatformType::Windows, "Windows Server 2025", "WIN", {0, 0}, true},
        {'L', PlatformType::Linux, "Linux", "LIN", {0, 0}, true},
        {'o', PlatformType::Ios, "Apple iOS", "", {0, 0}, false},
        {'Y', PlatformType::Android, "Android", "", {0, 0}, false},
        {'A', PlatformType::ChromeOs, "ChromeOS", "", {0, 0}, false},
        {'?', PlatformType::Unknown, "", "", {0, 0}, false},
    };
    for (const auto& [code, type, name, family, version, desktop] : cases) {
        EXPECT_TRUE(isPlatformType(code, type)) << code;
        EXPECT_EQ(platformDisplayName(code), name);
        EXPECT_EQ(platformFamilyCode(code), family) << code;
        EXPECT_EQ(platformVersion(code), version) << code;
        EXPECT_EQ(isDesktopPlatform(code), desktop) << code;
    }
    // Code 0 has no type at all, not even Unknown, unlike '?' in the table.
    EXPECT_FALSE(isPlatformType(0, PlatformType::Unknown));
    // 'D' and 'z' are both Windows while 'x' is a Mac. Two equal codes still fail when they are
    // not desktops, as 'o' shows.
    EXPECT_TRUE(isSameDesktopPlatformType('D', 'z'));
    EXPECT_FALSE(isSameDesktopPlatformType('D', 'x'));
    EXPECT_FALSE(isSameDesktopPlatformType('o', 'o'));
    EXPECT_EQ(platformDisplayName('o', "Apple TV"), "Apple tvOS");
    // The text for tvOS is "Apple TV"; a model such as "AppleTV6,2" doesn't match it and gets the
    // plain name of the code.
    EXPECT_EQ(platformDisplayName('o', "AppleTV6,2"), "Apple iOS");
    EXPECT_EQ(platformDisplayName('o', "VisionPro"), "Apple visionOS");
}

TEST(Platforms, PackedVersions)
{
    // The layout of the number depends on the system. For macOS 0x000a0f07 is 10 in the upper
    // half, then the bytes 15 and 7. For Windows 7 0x0610 holds 6 and 1 in single hex digits. For
    // Linux 0x0b000500 is 11 in the top byte, 0 in the next and 1280 in the lower half; with a top
    // byte of 0 no version is shown.
    const struct {
        quint8 code;
        quint32 version;
        const char* name;
    } cases[] = {
        {'D', 0, "Windows 10.0"},
        {'D', 0x000a0000, "Windows 10.0 (10.0)"},
        {'Z', 0x00000610, "Windows 7 (6.1)"},
        {'k', 0x000a0f07, "macOS 10.15 Catalina (10.15.7)"},
        {'L', 0x000a0f07, "Linux"},
        {'L', 0x0b000500, "Linux (11.0.1280)"},
    };
    for (const auto& [code, version, name] : cases)
        EXPECT_EQ(platformNameWithVersion(code, version), name);
}

TEST(Platforms, WindowsVersions)
{
    // Up to 6.3 the version and the server flag decide: 6.1 is 'Z' or 'F'. Version 10.0 is shared
    // by several products, so the product name decides there, whatever its case. A version that
    // isn't known gives 'W'.
    const struct {
        quint32 major;
        quint32 minor;
        bool server;
        const char* product;
        char code;
    } cases[] = {
        {5, 1, false, "", 'p'},
        {6, 1, false, "", 'Z'},
        {6, 1, true, "", 'F'},
        {6, 3, true, "", 'H'},
        {10, 0, false, "Windows 10 Pro", 'D'},
        {10, 0, false, "windows 11 Pro", 'z'},
        {10, 0, true, "Windows Server 2019 Standard", 'j'},
        {10, 0, true, "Windows Server 2022 Standard", 'q'},
        {10, 0, true, "Windows Server 2025 Standard", '='},
        {12, 0, false, "", 'W'},
    };
    for (const auto& [major, minor, server, product, code] : cases)
        EXPECT_EQ(windowsPlatformCodeForVersion(major, minor, server, product), code) << product;
}

TEST(Platforms, SmartGroupsGetTheirChoicesInOrder)
{
    const auto& choices = smartGroupPlatformChoices();
    // An assertion, not an expectation, since the indexes below need a filled list.
    ASSERT_EQ(choices.size(), 42);
    EXPECT_EQ(choices[0].description, "macOS");
    EXPECT_EQ(choices[1].description, "macOS (Intel)");
    EXPECT_TRUE(choices[2].obsolete);
    EXPECT_EQ(choices.last().code, 'L');

    EXPECT_EQ(ppcMacPlatformCodes().size(), 4);
    // The code for any Mac belongs to the Intel list too, but the one for Apple silicon doesn't.
    EXPECT_TRUE(intelMacPlatformCodes().contains(kAnyMacPlatform));
    EXPECT_FALSE(intelMacPlatformCodes().contains(kSiliconMacPlatform));
    EXPECT_TRUE(windowsPlatformCodes().contains('w'));
}

TEST(Platforms, MacVersionsHaveTheCodesOfTheTable)
{
    // 10.16 and 11.0 are the same system and share 'r'. Versions without an entry, such as 10.17,
    // 28.0 or those in the gap between 15 and 26, fall back to 'x', which must still count as a
    // Mac.
    const struct {
        quint32 major, minor;
        char code;
    } cases[] = {{10, 4, 'x'}, {10, 5, 'c'}, {10, 15, 'k'}, {10, 16, 'r'}, {10, 17, 'x'},
                 {11, 0, 'r'}, {12, 7, 't'}, {15, 0, '3'},  {16, 0, 'x'},  {25, 0, 'x'},
                 {26, 1, '4'}, {27, 0, '5'}, {28, 0, 'x'},  {0, 0, 'x'}};
    for (const auto& [major, minor, code] : cases) {
        EXPECT_EQ(macOSPlatformCode(major, minor), code) << major << '.' << minor;
        EXPECT_TRUE(isMacPlatform(code)) << code;
    }
}

} // namespace
