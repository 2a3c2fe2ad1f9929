// The main function of a benchmark that needs the system's folders and ports to itself.
#pragma once

#include "support/own_folders.h"

#include <csignal>
#include <cstdio>
#include <functional>

// Runs the program again in a sandbox, and `measure` there. What that throws is the run's failure.
inline int measureInOwnFolders(int argc, char** argv, const std::function<void()>& measure)
{
    const QCoreApplication application(argc, argv);
    std::signal(SIGPIPE, SIG_IGN);
    if (!hasOwnFolders()) {
        const QTemporaryDir folder;
        qputenv("TEST_HAS_OWN_FOLDERS", "1");
        return QProcess::execute(
            sourcePath("tools/sandbox"),
            QStringList{"-n", folder.path(), application.applicationFilePath()} +
                application.arguments().mid(1));
    }
    try {
        measure();
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
    return testing::Test::HasFailure() ? 1 : 0;
}
