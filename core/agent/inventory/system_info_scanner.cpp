/*
 * Fills one client record with facts about a Linux machine, read afresh on every scan from sysfs,
 * `/proc/cpuinfo`, Qt and the runtime helpers. The helpers in the anonymous namespace each gather
 * one group of facts and give a placeholder where a source doesn't answer, so `scan` runs straight
 * from top to bottom. Vendor, clock rate and directory user are set only when there is something
 * to set. Nothing is kept between two scans.
 */
#include "agent/inventory/system_info_scanner.h"

#include "agent/inventory/login_sessions.h"
#include "inventory/ZTIOperatingSystem.h"
#include "runtime/host/files.h"
#include "runtime/host/machine.h"
#include "runtime/host/storage.h"
#include "runtime/log.h"
#include "runtime/names/platforms.h"
#include "runtime/process/process_executor.h"
#include "runtime/version.h"

#include <QHostInfo>
#include <QTimeZone>

#include <sys/sysinfo.h>

namespace {

// Empty, not null, when it can't be read.
QString dmiValue(const char* name)
{
    // Going through the C string keeps the result from being null: `constData()` of a null byte
    // array still points at a terminator.
    return QString::fromUtf8(
        readFileContents(fillText("/sys/class/dmi/id/%1", name)).trimmed().constData());
}

struct Processor {
    QString model = QStringLiteral("N.A.");
    // Stays negative when unknown. Text that isn't a number converts to 0, and `scan` leaves out
    // both.
    qint64 hertz = -1;
};

// The first one stands for all.
Processor loadFromSystem()
{
    Processor processor;
    QFile file(QStringLiteral("/proc/cpuinfo"));
    if (!file.open(QIODevice::ReadOnly | QIODevice::Text)) {
        logMessage(kLogWarn, "[%1] failed to open file %2", "loadFromSystem", file.fileName());
        return processor;
    }
    for (const QString& line : QString::fromUtf8(file.readAll()).split(u'\n')) {
        // A blank line closes the first processor's block.
        if (line.isEmpty())
            break;
        const QStringList parts = line.split(u':');
        // Only a line with exactly one colon gets a key, so `parts[1]` exists wherever it is read.
        // "cpu MHz : 2400.000" becomes 2400000000.
        const QString key = parts.size() == 2 ? parts[0].trimmed() : QString();
        if (key == QLatin1String("model name"))
            processor.model = parts[1].trimmed();
        else if (key == QLatin1String("cpu MHz"))
            processor.hertz = qint64(parts[1].toDouble() * 1'000'000);
    }
    return processor;
}

ZTIOperatingSystem operatingSystem()
{
    // The answer may come in quotes, which are removed below. Without an exit and some output, the
    // platform's display name stands in.
    const ProcessOutcome release = runProcess({"lsb_release", {"-ds"}});
    const bool hasAnswered =
        release.end == ProcessOutcome::End::Exited && !release.output.isEmpty();
    ZTIOperatingSystem system;
    system.setVersion(osVersionToString(operatingSystemInfo(), false));
    system.setBuild(QLatin1String(""));
    system.setType(ZTIOperatingSystem::Type::Linux);
    system.setName(hasAnswered ? QString::fromUtf8(release.output).trimmed().remove(u'"')
                               : platformDisplayName(kLinuxPlatform));
    return system;
}

} // namespace

ZTIDesktopClient SystemInfoScanner::scan()
{
    ZTIDesktopClient client;
    client.setRomBiosVersion(dmiValue("bios_version"));
    // An empty value overwrites nothing, so the board's vendor remains where the system's is
    // blank.
    for (const char* source : {"board_vendor", "sys_vendor"}) { // the last one wins
        if (const QString vendor = dmiValue(source); !vendor.isEmpty())
            client.setDeviceManufacturer(vendor);
    }

    logMessage(kLogInfo, "[%1] gathering system info for Linux", "gatherSystemInfo");
    const DiskSpace disk = rootDiskSpace();
    client.setFreeDiskSpace(qint64(disk.available));
    client.setTotalDiskSpace(qint64(disk.total));
    client.setDeviceName(QHostInfo::localHostName());
    client.setRamSize(qint64(totalMemoryBytes()));
    const Processor processor = loadFromSystem();
    client.setCpuType(processor.model);
    if (processor.hertz > 0)
        client.setCpuSpeed(processor.hertz);
    client.setCpuCount(get_nprocs());
    client.setDeviceProductName(dmiValue("product_name"));
    client.setSerialNumber(dmiValue("product_serial"));
    if (const QString user = consoleDirectoryUser(); !user.isEmpty())
        client.setLastLdapUsername(user);
    client.setOperatingSystem(operatingSystem());
    client.setTimeZone(QString::fromUtf8(QTimeZone::systemTimeZoneId()));
    return client;
}
