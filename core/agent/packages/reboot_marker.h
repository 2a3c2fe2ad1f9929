// A file that says that an installation still needs a reboot, and outlives that reboot.
#pragma once

#include <QString>

struct RebootMarker {
    QString installedVersion = {};
    QString installedRevision = {};
    QString reason = {};
    qint64 writtenAt = 0; // seconds since the epoch
    bool statusReported = false;
    bool valid = false; // not stored: a usable marker was read

    bool operator==(const RebootMarker&) const = default;
};

inline QString rebootMarkerFileName()
{
    return QStringLiteral("reboot_required.json");
}

// One that is damaged counts as absent, and stays. One from the future is rewritten as of now, so
// that the next reboot counts.
RebootMarker readRebootMarker(const QString& path);
[[nodiscard]] bool writeRebootMarker(const QString& path, const RebootMarker& marker);
[[nodiscard]] bool removeRebootMarker(const QString& path); // true when there is none

bool hasRebootHappenedSince(qint64 writtenAt);
