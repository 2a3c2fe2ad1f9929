/*
 * Checks that the cleanup of old MSI prerequisites removes two files by name and place, and leaves
 * their lookalikes.
 */
#include "agent/packages/msi_prerequisites.h"

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(MsiPrerequisites, OnlyTheInstallersOwnFilesGo)
{
    const QTemporaryDir folder;
    const QDir root(folder.path());
    const QString runtimes = "Visual C++ Redistributable for Visual Studio 2015-2022";
    ASSERT_TRUE(root.mkdir(runtimes));
    const QStringList stale{"ztpostinstall.exe", runtimes + "/vc_redist.x64.14.38.exe"};
    // The x64 name outside its folder and the x86 name inside it both stay, so neither the folder
    // nor the name is enough alone.
    const QStringList others{"client.msi", "vc_redist.x64.14.38.exe",
                             runtimes + "/vc_redist.x86.1.exe"};
    for (const QString& name : stale + others)
        ASSERT_TRUE(QFile(root.filePath(name)).open(QIODevice::WriteOnly));
    removeStaleMsiPrerequisites(folder.path());
    for (const QString& name : stale)
        EXPECT_FALSE(root.exists(name)) << name.toStdString();
    for (const QString& name : others)
        EXPECT_TRUE(root.exists(name)) << name.toStdString();
}
