#include "runtime/host/machine.h"

#include "runtime/host/files.h"
#include "runtime/log.h"

#include <QCryptographicHash>
#include <QFile>
#include <QHostAddress>
#include <QMutex>
#include <QUuid>

#include <atomic>
#include <cstring>
#include <optional>
#include <sys/statvfs.h>
#include <sys/sysinfo.h>
#include <unistd.h>
#include <utmpx.h>

namespace {

constexpr const char* kIdentityFiles[] = {"/var/lib/dbus/machine-id", "/etc/machine-id",
                                          "/sys/class/dmi/id/product_uuid"};
constexpr const char* kIdentityVersion = "3"; // changes with the way in which identities are made

quint64 rootFileSystemId()
{
    struct statvfs status = {};
    return statvfs("/", &status) == 0 ? status.f_fsid : 0;
}

QByteArray firstIdentity()
{
    for (const char* path : kIdentityFiles) {
        QFile file(QString::fromLatin1(path));
        if (file.open(QIODevice::ReadOnly))
            return file.readAll();
    }
    return {};
}

QString readSerialNumber()
{
    if (qEnvironmentVariableIsSet("ZEPHTOR_INSIDE_DOCKER_VERSION"))
        return qEnvironmentVariable("ZTCLD_CLIENT_NAME");
    return fillText("%1-%2-%3", gethostid(), rootFileSystemId(), firstIdentity());
}

QString randomIdentity()
{
    static const QString identity = QUuid::createUuid().toString();
    return identity;
}

// The number in the file's first line; logs why there is none.
std::optional<int> readVmSetting(const QString& path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) {
        logMessage(kLogFatal, "VM config: Could not open %1 for reading", path);
        return std::nullopt;
    }
    bool isNumber = false;
    const int value = file.readLine().trimmed().toInt(&isNumber);
    if (!isNumber) {
        logMessage(kLogFatal, "VM config: Unrecognized value in %1", path);
        return std::nullopt;
    }
    return value;
}

template <size_t size>
QByteArray fixedField(const char (&field)[size])
{
    return {field, qsizetype(strnlen(field, size))};
}

} // namespace

QString machineSerialNumber()
{
    static const QString serialNumber = readSerialNumber();
    return serialNumber;
}

QString machineFingerprint()
{
    QString identity = machineSerialNumber();
    if (identity.isEmpty()) {
        logMessage(kLogFatal, "Failed to get the serial number of this machine. Falling back to a "
                              "random fingerprint.");
        identity = randomIdentity();
    }
    const QByteArray bytes = (identity + QLatin1String(kIdentityVersion)).toUtf8();
    return QString::fromLatin1(QCryptographicHash::hash(bytes, QCryptographicHash::Sha1).toHex());
}

QString machineIdentityString()
{
    QString identity = fillText("%1-%2", gethostid(), rootFileSystemId());
    for (const char* path : kIdentityFiles)
        identity +=
            QLatin1Char('-') + QString::fromUtf8(readFileContents(QString::fromLatin1(path)));
    return identity + QLatin1String(kIdentityVersion);
}

std::string hostName()
{
    char name[1024] = {};
    return gethostname(name, sizeof name - 1) == 0 ? name : "";
}

QStringList dnsNameservers(const QString& configuration)
{
    QStringList servers;
    for (const QByteArray& line : readFileContents(configuration).split('\n')) {
        const QByteArray entry = line.trimmed();
        const QList<QByteArray> parts = entry.split(' ');
        if (!entry.startsWith("nameserver") || parts.size() < 2)
            continue;
        QString server = QString::fromUtf8(parts[1]);
        const QHostAddress address(server);
        if (address.isNull())
            continue;
        if (address.protocol() == QAbstractSocket::IPv6Protocol)
            server = QLatin1Char('[') + server + QLatin1Char(']');
        if (!servers.contains(server))
            servers.append(server);
    }
    return servers;
}

quint32 totalMemoryMiB()
{
    constexpr quint64 kMiB = 1024 * 1024;
    return quint32((totalMemoryBytes() + kMiB - 1) / kMiB);
}

quint64 totalMemoryBytes()
{
    struct sysinfo system = {};
    return sysinfo(&system) == 0 ? quint64(system.totalram) * system.mem_unit : 0;
}

quint64 usedMemoryBytes()
{
    struct sysinfo system = {};
    return sysinfo(&system) == 0 ? quint64(system.totalram - system.freeram) * system.mem_unit : 0;
}

qint64 systemBootTime()
{
    struct sysinfo system = {};
    return sysinfo(&system) == 0 && system.uptime >= 1 ? time(nullptr) - system.uptime : 0;
}

bool isRunningAsRoot()
{
    return geteuid() == 0 || getuid() == 0;
}

QList<LoggedInSession> loggedInSessions()
{
    static QMutex mutex; // the walk through the database keeps one position a process
    QMutexLocker lock(&mutex);
    QList<LoggedInSession> sessions;
    setutxent();
    while (const utmpx* record = getutxent()) {
        if (record->ut_type == USER_PROCESS)
            sessions.append({fixedField(record->ut_user), fixedField(record->ut_line)});
    }
    endutxent();
    return sessions;
}

void checkVmOvercommitSettings(const QString& folder)
{
    const QString memory = folder + QLatin1String("/overcommit_memory");
    if (!QFile::exists(memory)) {
        logMessage(kLogDebug, "No VM overcommit settings found in /proc/sys");
        return;
    }
    const std::optional<int> policy = readVmSetting(memory);
    if (!policy)
        return;
    switch (*policy) {
    case 0:
        logMessage(kLogInfo, "VM config: Allocation in the VM subsystem will overcommit");
        return;
    case 1:
        logMessage(kLogInfo, "VM config: Allocation in the VM subsystem will always succeed");
        return;
    case 2:
        logMessage(kLogInfo, "VM config: Allocation in the VM subsystem will be strict");
        break;
    default:
        logMessage(kLogDebug, "VM config: Unrecognized value %1 in %2", *policy, memory);
        return;
    }
    const QString ratioFile = folder + QLatin1String("/overcommit_ratio");
    const std::optional<int> ratio = readVmSetting(ratioFile);
    if (!ratio || *ratio > 99)
        return;
    logMessage(kLogInfo,
               "VM config: Only %1% of the total memory will be available to user processes, "
               "including Zephtor software",
               *ratio);
    logMessage(kLogInfo, "VM config: If experiencing random crashes, it may be due to memory "
                         "allocation errors being hidden on Linux");
    logMessage(kLogInfo,
               "VM config: It is possible to change this ratio by changing the value in %1",
               ratioFile);
}
