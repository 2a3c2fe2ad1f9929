#include "agent/packages/msi_prerequisites.h"

#include "runtime/log.h"

#include <QDir>
#include <QFile>

void removeStaleMsiPrerequisites(const QString& folder)
{
    const QDir root(folder);
    QStringList paths{root.filePath(QStringLiteral("ztpostinstall.exe"))};
    const QDir runtimes(
        root.filePath(QStringLiteral("Visual C++ Redistributable for Visual Studio 2015-2022")));
    for (const QString& name :
         runtimes.entryList({QStringLiteral("vc_redist.x64.*.exe")}, QDir::Files))
        paths.append(runtimes.filePath(name));

    for (const QString& path : std::as_const(paths)) {
        QFile file(path);
        if (!file.exists())
            continue;
        if (file.remove())
            logMessage(kLogInfo, "Removed stale MSI prerequisite %1", path);
        else
            logMessage(kLogWarn, "Failed to remove stale MSI prerequisite %1: %2", path,
                       file.errorString());
    }
}
