// The kinds of catalogue objects, and the names that audit texts and metrics use for them.
#pragma once

#include <QtGlobal>

// The `type` of an item and the `sub_type` of a fileset. The numbers are stored and sent, and a
// column or message can hold others, so these are plain integers: `type == ItemType::Group`. A
// statement binds them, or has them filled in with `arg`.
namespace ItemType {
enum Value : int {
    Client = 13, // a desktop computer
    Group = 14,
    Clone = 15,
    FilesetGroup = 16,
    Fileset = 17,
    GroupClone = 18,
    Folder = 19,
    File = 20,
    Association = 21,
    ProfileFileset = 22,
    PolicyFileset = 23,
    IosClient = 24,
    ITunesFileset = 25,
    IosEnterpriseFileset = 26,
    AndroidClient = 27, // of the old kind, with an agent
    AndroidPackageFileset = 28,
    IosHostedMediaFileset = 29,
    MacOsImageFileset = 30,
    WinImageFileset = 31,
    WinDriverFileset = 32,
    WinMasterImageFileset = 33,
    IosUpdateFileset = 34,
    ChromebookClient = 35,
    ZephtorPolicyFileset = 36,
    EmmPolicyFragmentFileset = 37,
    EmmClient = 38, // an Android device of today
    PlayStoreFileset = 39,
    MacOsMdmUpdateFileset = 40,
    WindowsProfileFileset = 41,
    WindowsCloudImageFileset = 42,
    WinMasterCloudImageFileset = 43,
    WingetFileset = 44,
    AutopkgFileset = 45,
    DdmConfigFileset = 46,
    DdmAssetFileset = 47,
    WinUpdateFileset = 48,
    LinuxUpdateFileset = 49,
    LinuxAptFileset = 50,
    ChromebookAppFileset = 51,
};
} // namespace ItemType

// "?" for a number without a name.
const char* objectTypeName(int type);
const char* permissionLevelName(quint64 level);
