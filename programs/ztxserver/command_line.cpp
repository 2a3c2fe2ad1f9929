#include "command_line.h"

#include "maintenance.h"

#include "runtime/log.h"
#include "runtime/paths.h"
#include "runtime/process/dot_env.h"
#include "runtime/version.h"

#include <QFileInfo>
#include <QStringList>

#include <cstdio>

namespace {

void print(const QString& text)
{
    fputs(text.toLocal8Bit().constData(), stdout);
}

const char* const kUsage =
    "Usage: %1 [OPTION]\n"
    "    -v          log to console\n"
    "    -V          print version and exit\n"
    "    -VV         print detailed revision and exit\n"
    "    -k          set [k]ill flag, all ztxserver processes will try to exit nicely\n"
    "    -af <id>    print the ADMIN smart filters, if <id> only that user_clone_group smart-group "
    "filter is printed\n"
    "    -sf <id>    print the SERVER smart filters, if <id> only that user_clone_group "
    "smart-group "
    "filter is printed\n"
    "    -iosProperties - prints out the properties of iOS app filesets\n"
    "    -clientIdentifiers - prints out clients having possible issues with identifiers\n"
    "    -h, -?      this message\n"
    "\n";

// Commands that run once and end the program. Those without a function have no effect.
struct OneShotCommand {
    const char* option;
    int (*run)(const maintenance::Call& call);
    bool takesValue = false;   // right behind it; may be missing
    const char* addition = ""; // an option of its own, anywhere on the line
    bool additionTakesValue = false;
};

constexpr OneShotCommand kCommands[] = {
    {"-F", maintenance::resetFileCrcs},
    {"-af", maintenance::printAdminFilters, true},
    {"-sf", maintenance::printServerFilters, true},
    {"-p", nullptr},
    {"-m", maintenance::repair},
    {"-M", maintenance::repair},
    {"-restore", maintenance::restoreModel, true, "-force"},
    {"-mHTML", nullptr},
    {"-resetInventory", maintenance::resetInventory},
    {"-clientIdentifiers", maintenance::printClientIdentifiers},
    {"-iosProperties", maintenance::printIosProperties},
    {"-renewdbkey", maintenance::renewDatabaseKey, false, "-oldkey", true},
};

constexpr const char* kServerOptions[] = {"-k", "-v", "-a", "-s"};

// Where a value is missing the next option follows. A negative number is no option.
bool isValue(const QString& argument)
{
    bool isNumber = false;
    argument.toLongLong(&isNumber);
    return isNumber || !argument.startsWith('-');
}

// What the command can't do anything with: passed over, a slip such as "-oldKey" would make it do
// something else. Empty when there is nothing.
QString foreignArgument(const OneShotCommand& command, const QStringList& arguments)
{
    for (int i = 1; i < arguments.size(); ++i) {
        const QString& argument = arguments[i];
        const auto isArgument = [&](const char* option) {
            return argument == QLatin1String(option);
        };
        const auto other = std::ranges::find_if(
            kCommands, [&](const OneShotCommand& one) { return isArgument(one.option); });
        const bool isAddition = isArgument(command.addition);
        if (isArgument("--basepath") || (isAddition && command.additionTakesValue))
            ++i;
        else if (other != std::end(kCommands))
            i += other->takesValue && isValue(arguments.value(i + 1));
        else if (!isAddition && std::ranges::none_of(kServerOptions, isArgument))
            return argument.isEmpty() ? QStringLiteral("''") : argument;
    }
    return {};
}

int runOneShot(const OneShotCommand& command, const QStringList& arguments, const QString& value)
{
    setupLogging(serverPaths().otherLog, kLogInfo, true, "root");
    if (const QString foreign = foreignArgument(command, arguments); !foreign.isEmpty()) {
        logMessage(kLogFatal, "%1 does nothing: it doesn't know the argument %2", command.option,
                   foreign);
        return 1;
    }
    return command.run ? command.run({arguments, value}) : 0;
}

} // namespace

std::optional<int> parseServerCommandLine(int argc, char** argv, ServerOptions& options)
{
    QStringList arguments;
    for (int i = 0; i < argc; ++i)
        arguments.append(QString::fromLocal8Bit(argv[i]));

    // The version can be asked of a broken installation, too.
    if (!arguments.contains("-V") && !arguments.contains("-VV")) {
        QString basePath = defaultServerBasePath();
        for (int i = 0; i < argc; ++i) {
            if (arguments[i] == "--basepath")
                basePath = arguments.value(i + 1);
        }
        const bool hasBasePath = !basePath.isEmpty() && !basePath.startsWith('-');
        if (hasBasePath) // the start-up changes the folder
            basePath = QFileInfo(basePath).absoluteFilePath();
        if (!hasBasePath || !initServerPaths(basePath)) {
            print(fillText("cannot correctly determine configuration paths, serious install error "
                           "(basePath: %1)\r\n",
                           basePath));
            return -1;
        }
        loadDotEnv(true, serverPaths().dotEnvFile.toUtf8());
    }

    const QString program = QFileInfo(arguments.value(0)).baseName();
    const VersionInfo& version = currentVersionInfo();
    ServerOptions parsed;
    for (int i = 0; i < argc; ++i) {
        const QString& argument = arguments[i];
        if (argument == "-k") {
            parsed.kill = true;
        } else if (argument == "-v") {
            parsed.verbose = true;
        } else if (argument == "-a") {
            parsed.mode = ServerOptions::Mode::Admin;
        } else if (argument == "-s") {
            parsed.mode = ServerOptions::Mode::Server;
        } else if (argument == "-V") {
            print(fillText("%1 %2\n", program, versionToString(version, 3)));
            return 0;
        } else if (argument == "-VV") {
            print(fillText("%1 %2 (%3)\n", program, version.build, version.revision));
            return 0;
        } else if (argument == "-h" || argument == "-?") {
            print(fillText(kUsage, program));
            return 0;
        }
        for (const OneShotCommand& command : kCommands) {
            if (argument == QLatin1String(command.option))
                return runOneShot(command, arguments, arguments.value(i + 1));
        }
    }
    options = parsed;
    return std::nullopt;
}
