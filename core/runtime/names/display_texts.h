// Texts for people, in their language where a translation is installed.
#pragma once

#include <QObject>

namespace display_texts {

// Shown on a device while it updates its system.
inline QString systemSoftwareIsInstalled()
{
    return QObject::tr("Important system software is now being installed on your computer...");
}
inline QString computerWillReboot()
{
    return QObject::tr("Do not shut down your computer.  It will automatically reboot when the "
                       "installation is complete.");
}

// What the names of filesets begin with, by their kind.
inline QString iosEnterprisePrefix()
{
    return QObject::tr("iOS Enterprise - ");
}
inline QString iosDocumentPrefix()
{
    return QObject::tr("iOS Document - ");
}
inline QString wingetPrefix()
{
    return QObject::tr("Winget - ");
}

// The name of a fileset's first revision.
inline QString initialRevision()
{
    return QObject::tr("Initial Revision");
}

} // namespace display_texts
