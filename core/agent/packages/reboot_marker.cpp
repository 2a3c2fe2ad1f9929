#include "agent/packages/reboot_marker.h"

#include "rest/json.h"
#include "runtime/clock.h"
#include "runtime/host/machine.h"
#include "runtime/log.h"

#include <QJsonDocument>
#include <QSaveFile>

RebootMarker readRebootMarker(const QString& path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) {
        if (file.exists())
            logMessage(kLogFatal, "Reboot-required marker exists but could not be opened: %1",
                       file.errorString());
        return {};
    }
    const QByteArray text = file.readAll();
    if (text.isEmpty()) {
        logMessage(kLogFatal, "Reboot-required marker is empty; treating as absent");
        return {};
    }
    QJsonParseError error;
    const QJsonDocument stored = QJsonDocument::fromJson(text, &error);
    if (!stored.isObject()) {
        logMessage(kLogFatal,
                   "Reboot-required marker is not readable JSON (%1); treating as absent",
                   error.errorString());
        return {};
    }
    if (!stored["reboot_required"].toBool())
        return {};
    const qint64 writtenAt =
        stored["written_at"].isDouble() ? stored["written_at"].toVariant().toLongLong() : 0;
    if (writtenAt <= 0) {
        logMessage(kLogFatal, "Reboot-required marker has no usable timestamp; treating as absent");
        return {};
    }
    RebootMarker marker{stored["installed_version"].toString(),
                        stored["installed_revision"].toString(),
                        stored["reason"].toString(),
                        writtenAt,
                        stored["status_reported"].toBool(),
                        true};
    // No reboot would ever come after a time that a clock has written which was ahead.
    if (const qint64 now = currentTime(); writtenAt > now) {
        marker.writtenAt = now;
        (void)writeRebootMarker(path, marker); // else the next reading tries again
    }
    return marker;
}

bool writeRebootMarker(const QString& path, const RebootMarker& marker)
{
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly)) {
        logMessage(kLogFatal, "Failed to open reboot-required marker for writing: %1",
                   file.errorString());
        return false;
    }
    file.write(toJsonBytes({{"installed_revision", marker.installedRevision},
                            {"installed_version", marker.installedVersion},
                            {"reason", marker.reason},
                            {"reboot_required", true},
                            {"status_reported", marker.statusReported},
                            {"written_at", marker.writtenAt}}));
    if (!file.flush() || !file.commit()) {
        logMessage(kLogFatal, "Failed to commit reboot-required marker: %1", file.errorString());
        return false;
    }
    logMessage(kLogInfo, "Reboot-required marker written: version=%1, reason=%2",
               marker.installedVersion, marker.reason);
    return true;
}

bool removeRebootMarker(const QString& path)
{
    QFile file(path);
    if (!file.exists())
        return true;
    if (!file.remove()) {
        logMessage(kLogFatal, "Failed to remove reboot-required marker: %1", file.errorString());
        return false;
    }
    logMessage(kLogInfo, "Reboot-required marker removed");
    return true;
}

bool hasRebootHappenedSince(qint64 writtenAt)
{
    const qint64 boot = systemBootTime();
    if (boot <= 0)
        logMessage(kLogFatal, "Could not determine system boot time; assuming the pending reboot "
                              "has not happened yet");
    return boot > 0 && writtenAt < boot;
}
