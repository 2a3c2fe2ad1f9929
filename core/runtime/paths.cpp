#include "runtime/paths.h"

#include "runtime/host/accounts.h"
#include "runtime/log.h"

#include <QFileInfo>

#include <cstdio>
#include <sys/stat.h>
#include <unistd.h>

namespace {

const QString kLogFolder = QStringLiteral("/private/var/log");
const QString kRunFolder = QStringLiteral("/private/var/run");
const QString kConfigurationFolder = QStringLiteral("/usr/local/etc");

ServerPaths server;
BoosterPaths booster;
ClientLogPaths clientLogs;
bool clientDaemonMode = false;

enum class Target { File, Folder, WebFolder };

// One row of a path table: the path, with its parent folder present and the folder itself when it
// is one.
bool setupPath(const QString& folder, const QString& name, QString& path, Target target)
{
    path = name.isEmpty() ? folder : folder + QLatin1Char('/') + name;
    if (!QFileInfo::exists(folder))
        QDir().mkpath(folder);
    if (target == Target::File || name.isEmpty() || QFileInfo::exists(path) ||
        makeDirectory(path, target == Target::WebFolder))
        return true;
    const QString text = fillText(
        "Failed to setup zephtor path %1, possible directory create problem - you have root "
        "permissions, right?",
        path);
    logMessage(kLogFatal, text);
    printf("%s\n", text.toLocal8Bit().constData());
    return false;
}

QString inCertificates(const char* name)
{
    return certificatesPath() + QLatin1String(name);
}

} // namespace

const ServerPaths& serverPaths()
{
    return server;
}

QString defaultServerBasePath()
{
    return QStringLiteral("/usr/local/zephtor/ztxserver");
}

bool initServerPaths(const QString& basePath)
{
    ServerPaths& p = server;
    const auto file = [](const QString& folder, const char* name, QString& path) {
        return setupPath(folder, QString::fromLatin1(name), path, Target::File);
    };
    const auto folder = [](const QString& parent, const char* name, QString& path,
                           Target target = Target::Folder) {
        return setupPath(parent, QString::fromLatin1(name), path, target);
    };
    return file(kLogFolder, "ztldap.log", p.ldapLog) &&
           file(kLogFolder, "ztxserver.log", p.serverLog) &&
           file(kLogFolder, "ztxadmin.log", p.adminLog) &&
           file(kLogFolder, "ztxfilesets.log", p.filesetsLog) &&
           file(kLogFolder, "ztxother.log", p.otherLog) &&
           file(kConfigurationFolder, "server.lvl", p.logLevelFile) &&
           folder(QStringLiteral("/private"), "tmp", p.transferFolder) &&
           folder(basePath, "", p.installBase) && folder(p.installBase, "DB", p.databaseFolder) &&
           folder(p.installBase, "Data Folder", p.dataFolder, Target::WebFolder) &&
           file(kConfigurationFolder, "ztxserver.conf", p.portFile) &&
           file(kRunFolder, "ztxserver.pid", p.serverPidFile) &&
           file(kRunFolder, "ztxserveradmin.pid", p.adminPidFile) &&
           file(kRunFolder, "ztldap.pid", p.ldapPidFile) &&
           folder(QStringLiteral("/"), "", p.rootFolder) &&
           file(p.dataFolder, "updateServerLockFile", p.updateServerLockFile) &&
           file(kConfigurationFolder, "adminUsers.txt", p.adminUsersFile) &&
           folder(kLogFolder, "ZTAdmin Audit", p.auditFolder) &&
           file(kConfigurationFolder + QLatin1String("/zephtor"), ".env", p.dotEnvFile);
}

bool makeDirectory(const QString& path, bool forWebUser)
{
    return QDir().mkpath(path) && (!forWebUser || setFileOwnership(path, 0770));
}

bool setFileOwnership(const QString& path, quint16 mode)
{
    static const std::optional<UserAccount> web = userByName(QStringLiteral("apache"));
    if (!web || web->uid == 0)
        return true;
    const QByteArray name = path.toUtf8();
    if (lchown(name.constData(), web->uid, web->gid) != 0)
        logMessage(kLogFatal, "failed setting ownership: %2:%3 on %1, %4", path, web->uid, web->gid,
                   errnoText());
    if (lchmod(name.constData(), mode) != 0) {
        logMessage(kLogFatal, "failed setting mode: %2 on %1, %3", path, QString::number(mode, 8),
                   errnoText());
        return false;
    }
    return true;
}

void setClientDaemonMode(bool enabled)
{
    clientDaemonMode = enabled;
}
bool isClientDaemonMode()
{
    return clientDaemonMode;
}

QString buildRootPath()
{
    return QStringLiteral("/builds/zt");
}

QString installRootPath()
{
    if (clientDaemonMode || qgetenv("RUN_FROM_SOURCES") == "1")
        return buildRootPath() + QLatin1String("/MDM/out");
    return QStringLiteral("/usr/local/zephtor");
}

QString certificatesPath()
{
    return installRootPath() + QLatin1String("/certs");
}
QString caForClientsCertificatePath()
{
    return inCertificates("/ca_for_clients.crt");
}
QString natsServerCertificatePath()
{
    return inCertificates("/nats_server.crt");
}
QString natsServerKeyPath()
{
    return inCertificates("/nats_server.key");
}
QString serverKeyPath()
{
    return inCertificates("/server.key");
}
QString serverCertificatePath()
{
    return inCertificates("/server.crt");
}

QString symmetricKeyFilePath(const QString& suffix)
{
    if (clientDaemonMode)
        return QStringLiteral(":/ztcld_symmetrickey.aes");
    return certificatesPath() + fillText("/db_symmetric_key%1.aes", suffix);
}

QString pythonInterpreterPath()
{
    return installRootPath() + QLatin1String("/python/bin/python");
}

QString productFolderName()
{
    return QStringLiteral("Zephtor");
}
QString homeFolderPath()
{
    return QDir::homePath();
}
QString userDataFolderPath()
{
    return homeFolderPath() + QLatin1Char('/') + productFolderName();
}
QString consoleToolFolderPath()
{
    return userDataFolderPath() + QLatin1String("/Quillspire");
}
QString logFolderPath()
{
    return kLogFolder;
}
QDir systemLogDirectory()
{
    return QDir(kLogFolder);
}
QString installersFolderName()
{
    return QStringLiteral("ZephtorInstallers");
}

QString installersFolderPath()
{
    return kConfigurationFolder + QLatin1Char('/') + installersFolderName();
}

QString legacyWindowsInstallersPath()
{
    return QStringLiteral(
        "Documents and Settings/All Users/Application Data/Zephtor/ZTClient/ZephtorInstallers");
}

QString scriptsFolderPath()
{
    return QStringLiteral("/var/scripts/");
}

QStringList windowsScriptFolders()
{
    return {homeFolderPath() + QLatin1String("\\Zephtor\\scripts\\"), scriptsFolderPath()};
}

QString serviceControlToolPath()
{
    return QStringLiteral("/usr/local/bin/ztcontrol");
}

QString clientUpgraderPath()
{
    return QStringLiteral("/usr/local/zephtor/client-upgrader/ztcld-upgrader");
}

QString clientDaemonPath()
{
    return QStringLiteral("/usr/local/sbin/ztcld");
}

const BoosterPaths& boosterPaths()
{
    return booster;
}
QString defaultBoosterBasePath()
{
    return QStringLiteral("/ztbooster");
}

bool initBoosterPaths()
{
    BoosterPaths& p = booster;
    const QString base = QStringLiteral("/private/var/ZTBooster");
    const auto row = [](const QString& folder, const char* name, QString& path, Target target) {
        return setupPath(folder, QString::fromLatin1(name), path, target);
    };
    return row(base, "", p.base, Target::Folder) &&
           row(base, "Data Folder", p.dataFolder, Target::Folder) &&
           row(kRunFolder, "ztbooster.pid", p.pidFile, Target::File) &&
           row(kConfigurationFolder, "ztbooster.conf", p.configurationFile, Target::File) &&
           row(kLogFolder, "ztbooster.log", p.log, Target::File) &&
           row(kConfigurationFolder, "ztboosterStatus.txt", p.statusFile, Target::File) &&
           row(p.dataFolder, "FILESETS", p.filesetsFolder, Target::Folder) &&
           row(QStringLiteral("/var/Zephtor"), "trust_store", p.trustStore, Target::Folder);
}

const ClientLogPaths& clientLogPaths()
{
    return clientLogs;
}

void initClientLogPaths()
{
    const QString base = userDataFolderPath();
    clientLogs.clientLogs = base + QLatin1String("/Client Logs");
    clientLogs.consoleTool = consoleToolFolderPath();
    clientLogs.serverLogs = base + QLatin1String("/Server Logs");
    const bool isRoot = geteuid() == 0 || getuid() == 0;
    clientLogs.adminLog = isRoot ? QStringLiteral("/var/log/ztadmin-dlog.log")
                                 : base + QLatin1String("/ZephtorAdmin.log");

    struct stat home = {};
    const bool known = stat(homeFolderPath().toUtf8().constData(), &home) == 0;
    for (const QString& folder :
         {base, clientLogs.clientLogs, clientLogs.consoleTool, clientLogs.serverLogs}) {
        QDir().mkpath(folder);
        if (known && lchown(folder.toUtf8().constData(), home.st_uid, home.st_gid) != 0)
            logMessage(kLogFatal, "failed setting ownership: %2:%3 on %1, %4", folder, home.st_uid,
                       home.st_gid, errnoText());
    }
}
