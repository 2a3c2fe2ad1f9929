/*
 * Translates stored numbers to fixed words by array position: the number, less that of the first
 * entry, is the index. Both lookups check the range first and answer "?" outside it.
 */
#include "runtime/names/object_types.h"

#include <iterator>

namespace {

constexpr int kFirstObjectType = ItemType::Client;
// Must follow the order of ItemType without gaps, as the position is the number: 17 - 13 = 4 gives
// "FILESET".
constexpr const char* kObjectTypes[] = {
    "USER",
    "GROUP",
    "CLONE",
    "FILESET_GROUP",
    "FILESET",
    "GROUP_CLONE",
    "FOLDER",
    "FILE",
    "ASSOCIATION",
    "PROFILE_FILESET",
    "POLICY_FILESET",
    "iOS_CLIENT",
    "iTUNES_FILESET",
    "iOS_ENTERPRISE_FILESET",
    "ANDROID_CLIENT",
    "ANDROID_PACKAGE_FILESET",
    "iOS_HOSTED_MEDIA_FILESET",
    "macOS_IMAGE_FILESET",
    "WIN_IMAGE_FILESET",
    "WIN_DRIVER_FILESET",
    "WIN_MASTER_IMAGE_FILESET",
    "iOS_UPDATE_FILESET",
    "CHROMEBOOK_CLIENT",
    "ZEPHTOR_POLICY_FILESET",
    "EMM_POLICY_FRAGMENT_FILESET",
    "EMM_CLIENT",
    "PLAY_STORE_FILESET",
    "MAC_OS_MDM_UPDATE_FILESET",
    "WINDOWS_PROFILE_FILESET",
    "WINDOWS_CLOUD_IMAGE_FILESET",
    "WIN_MASTER_CLOUD_IMAGE_FILESET",
    "WINGET_FILESET",
    "AUTOPKG_FILESET",
    "DDM_CONFIG_FILESET",
    "DDM_ASSET_FILESET",
    "WIN_UPDATE_FILESET",
    "LINUX_UPDATE_FILESET",
    "LINUX_APT_FILESET",
    "CHROMEBOOK_APP_FILESET",
};
// Checks the count, 13 + 39 = 51 + 1, but not the order; two swapped names would still compile.
static_assert(kFirstObjectType + std::size(kObjectTypes) == ItemType::ChromebookAppFileset + 1);

constexpr const char* kPermissionLevels[] = {"read / write / delete", "read / write", "read",
                                             "no permissions"};

} // namespace

const char* objectTypeName(int type)
{
    const int index = type - kFirstObjectType;
    return index >= 0 && index < int(std::size(kObjectTypes)) ? kObjectTypes[index] : "?";
}

const char* permissionLevelName(quint64 level)
{
    // The level is unsigned, so one comparison covers the range. Here 0 is the widest right and 3
    // is none.
    return level < std::size(kPermissionLevels) ? kPermissionLevels[level] : "?";
}
