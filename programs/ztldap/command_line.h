// The command line of ztldap, read before any path is known or any log is open.
#pragma once

#include <QStringList>

#include <chrono>
#include <optional>

struct ImporterOptions {
    bool deleteOrphans = false;
    bool list = false;
    bool consoleLog = false; // log lines also go to standard output
    qint64 onlyServerId = 0; // 0: every server
    std::chrono::seconds checkInterval{60};
};

// Answers the options that only print something. A value is the exit code of a program that has
// nothing more to do.
[[nodiscard]] std::optional<int> parseImporterCommandLine(const QStringList& arguments,
                                                          ImporterOptions& options);
