/*
 * Turns a row of the platform table into a message, and the name of a mobile system into a
 * platform of the installer messages. Values that a row doesn't have stay unset in the message.
 */
#include "peers/platform_messages.h"

#include "runtime/names/fileset_keys.h"
#include "runtime/names/platforms.h"

#include "zephtor/zt_gpb/InstallersInfo.pb.h"
#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

gpb_client::Platform platformByCode(quint8 code)
{
    gpb_client::Platform message;
    const PlatformRow& row = platformRow(code);
    // A row with code 0 stands for no platform, so the message goes back with no field set.
    if (row.code == 0)
        return message;
    message.set_constant(row.code);
    message.set_type(gpb_client::Platform_Type(row.type));
    message.set_description(row.name);
    message.set_ppc((row.flags & PlatformRow::Ppc) != 0);
    message.set_is_abstract((row.flags & PlatformRow::Abstract) != 0);
    message.set_is_obsolete((row.flags & PlatformRow::Obsolete) != 0);
    // 0 is a place in the order, so only a negative value means none; for the version numbers
    // below, 0 means none.
    if (row.smartGroupOrder >= 0)
        message.set_smartgroup_order(row.smartGroupOrder);
    if (row.majorVersion)
        message.set_major_version(row.majorVersion);
    if (row.minorVersion)
        message.set_minor_version(row.minorVersion);
    return message;
}

gpb_installer::Platform softwareUpdatePlatformOfOsName(const QString& name)
{
    if (name.contains(os_names::kIPadOS))
        return gpb_installer::kIpadosMDM;
    if (name.contains(os_names::kTvOS) || name.contains(os_names::kAppleTVOS))
        return gpb_installer::kTvosMDM;
    if (name.contains(os_names::kVisionOS))
        return gpb_installer::kVisionosMDM;
    // Any name that matched nothing above counts as iOS.
    return gpb_installer::kIosMDM;
}
