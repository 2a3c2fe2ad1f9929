// For tests of code that uses the system's fixed folders, such as the one with the certificates:
//
//     TEST(Thing, ReadsItsCertificate)
//     {
//         if (!inOwnFolders())
//             return;
//         ... /usr/local/zephtor is empty here and nobody else's
//     }
//
// The first call runs the same test again in a process that has the folders to itself, and gives
// false. With Network::Own it also has the loopback to itself, so that every fixed port is free.
#pragma once

#include "support/locations.h"

#include <QCoreApplication>
#include <QProcess>
#include <QTemporaryDir>

#include <gtest/gtest.h>

// For fixtures: what the first process prepares, such as its database, the second one shares.
inline bool hasOwnFolders()
{
    return qEnvironmentVariableIsSet("TEST_HAS_OWN_FOLDERS");
}

enum class Network { Shared, Own };

inline bool inOwnFolders(Network network = Network::Shared)
{
    if (hasOwnFolders())
        return true;
    const testing::TestInfo* test = testing::UnitTest::GetInstance()->current_test_info();
    const QTemporaryDir folder;
    QProcess process;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("TEST_HAS_OWN_FOLDERS", "1");
    process.setProcessEnvironment(environment);
    process.setProcessChannelMode(QProcess::MergedChannels);
    QStringList arguments{
        folder.path(), QCoreApplication::applicationFilePath(),
        QString("--gtest_filter=%1.%2").arg(test->test_suite_name(), test->name())};
    if (network == Network::Own)
        arguments.prepend("-n");
    process.start(sourcePath("tools/sandbox"), arguments);
    const bool hasEnded = process.waitForFinished(240'000); // a busy machine, or a sanitizer
    const QByteArray output = process.readAll();
    EXPECT_TRUE(hasEnded && process.exitCode() == 0 && output.contains("[  PASSED  ] 1 test"))
        << output.toStdString();
    return false;
}
