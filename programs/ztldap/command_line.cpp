/*
 * Reads the importer's arguments from left to right into ImporterOptions. No result means that the
 * program can go on with these options; a number is the exit code to end with, and the version or
 * usage text has been printed by then. Options are stored as they are met, so some may have
 * changed before an exit code is returned.
 */
#include "command_line.h"

#include "runtime/text.h"
#include "runtime/version.h"

#include <algorithm>
#include <cstdio>
#include <limits>

namespace {

const char* const kUsage = R"(Usage: %1 [-Vh?]
    -d          deletes all orphan records
    -v          log to console
    -V          print version and exit
    -VV         print detailed revision and exit
    -i          checking interval, e.g. -i 5 is every 5 seconds (default is every 60 seconds)
    -l          list configurations, hint: useful for the -o option to find the pk (implies -v)
    -o <pk>     run the extract for just a particular server, hint: use -l option to find the pk
    -h, -?      this message

Note: when running the -o <pk> option, this affects both extraction AND the delete all orphan option
      such that only the specified server records will be updated/affected
)";

// A timer counts milliseconds in an int.
constexpr qint64 kLongestInterval = std::numeric_limits<int>::max() / 1000;

int printAndExit(const QString& text, int exitCode)
{
    fputs(text.toLocal8Bit().constData(), stdout);
    return exitCode;
}

} // namespace

std::optional<int> parseImporterCommandLine(const QStringList& arguments, ImporterOptions& options)
{
    // Only what follows the last slash: "/usr/bin/ztldap" gives "ztldap". An empty argument list
    // gives an empty name.
    const QString program = arguments.value(0).section(QLatin1Char('/'), -1);
    const VersionInfo& version = currentVersionInfo();
    for (qsizetype i = 1; i < arguments.size(); ++i) {
        const QString& argument = arguments.at(i);
        const bool hasValue = i + 1 < arguments.size();
        bool isUnderstood = true;
        if (argument == "-d") {
            options.deleteOrphans = true;
        } else if (argument == "-v") {
            options.consoleLog = true;
        } else if (argument == "-V") {
            return printAndExit(fillText("%1 %2\n", program, versionToString(version, 3)), 0);
        } else if (argument == "-VV") {
            return printAndExit(fillText("%1 %2 (%3)\n", program, version.build, version.revision),
                                0);
        } else if (argument == "-i" && hasValue) {
            // 0 and negative numbers become one second, and anything above 2,147,483 becomes that.
            // Text that isn't a number clears isUnderstood and leads to the usage text below.
            options.checkInterval = std::chrono::seconds(std::clamp<qint64>(
                arguments.at(++i).toLongLong(&isUnderstood), 1, kLongestInterval));
        } else if (argument == "-l") {
            options.list = options.consoleLog = true;
        } else if (argument == "-o" && hasValue) {
            options.onlyServerId = arguments.at(++i).toLongLong(&isUnderstood);
            options.consoleLog = true;
        } else {
            // Besides unknown options, -h and -? end up here, as do -i and -o without a value: all
            // print the usage and return 1. Empty arguments and -console are skipped.
            isUnderstood = argument.isEmpty() || argument == "-console";
        }
        if (!isUnderstood)
            return printAndExit(fillText(kUsage, program), 1);
    }
    return std::nullopt;
}
