// Where everything lies: the path table of the server programs, the install root with its
// certificate files, and the few fixed places.
//
// The table is filled once by the main thread before any other thread exists and is read-only
// afterwards. Only what lies below the install base follows the base path.
#pragma once

#include <QDir>
#include <QString>

struct ServerPaths {
    QString ldapLog;
    QString serverLog;
    QString adminLog;
    QString filesetsLog;
    QString otherLog; // runs of ztxserver that are neither of its two server processes
    QString logLevelFile;
    QString transferFolder; // temporary files of the admin server's transfers
    QString installBase;
    QString databaseFolder;
    QString dataFolder; // the fileset store and everything under it
    QString portFile;
    QString serverPidFile;
    QString adminPidFile;
    QString ldapPidFile;
    QString rootFolder;
    QString updateServerLockFile;
    QString adminUsersFile;
    QString auditFolder;
    QString dotEnvFile;
};

const ServerPaths& serverPaths();

// Fills the table and creates the folders that are missing; existing ones keep owner and mode.
// False at the first folder that can't be created; the reason stands on standard output then, since
// no log is open yet.
[[nodiscard]] bool initServerPaths(const QString& basePath);
QString defaultServerBasePath();

// Creates the folder with all missing parents; for the web server's user with mode 0770.
[[nodiscard]] bool makeDirectory(const QString& path, bool forWebUser);
// Hands the path to the user "apache"; succeeds without a change where there is no such user.
[[nodiscard]] bool setFileOwnership(const QString& path, quint16 mode);

// The client daemon shares this code and finds its files elsewhere.
void setClientDaemonMode(bool enabled);
bool isClientDaemonMode();

QString buildRootPath();
QString installRootPath();
QString certificatesPath();
QString caForClientsCertificatePath();
QString natsServerCertificatePath();
QString natsServerKeyPath();
QString serverKeyPath();
QString serverCertificatePath();
QString symmetricKeyFilePath(const QString& suffix = {});
QString pythonInterpreterPath();

QString productFolderName();
QString homeFolderPath();
QString userDataFolderPath();
QString consoleToolFolderPath();
QString logFolderPath();
QDir systemLogDirectory();
QString installersFolderName();
QString installersFolderPath();
QString legacyWindowsInstallersPath();
QString scriptsFolderPath();
QStringList windowsScriptFolders();
QString serviceControlToolPath();
QString clientUpgraderPath();
QString clientDaemonPath();

// The folders of a relay installation and of the console tools, for the programs that run there.
struct BoosterPaths {
    QString base;
    QString dataFolder;
    QString pidFile;
    QString configurationFile;
    QString log;
    QString statusFile;
    QString filesetsFolder;
    QString trustStore;
};
const BoosterPaths& boosterPaths();
[[nodiscard]] bool initBoosterPaths();
QString defaultBoosterBasePath();

struct ClientLogPaths {
    QString adminLog;
    QString clientLogs;
    QString consoleTool;
    QString serverLogs;
};
const ClientLogPaths& clientLogPaths();
void initClientLogPaths();
