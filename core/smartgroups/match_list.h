// The smart groups that a device is in, as the server sends them to it.
#pragma once

#include <QByteArray>
#include <QList>

struct SmartFilterMatch {
    quint32 filterId = 0;
    qint64 matchTime = 0; // seconds since the epoch
    quint64 ucgId = 0;    // of the smart group

    bool operator==(const SmartFilterMatch&) const = default;
};

// A big-endian count, then for each match the filter, the group with 64 bits or, for old devices,
// 32, and the last 32 bits of the time.
QByteArray serializeSmartFilterMatches(const QList<SmartFilterMatch>& matches, bool isWide);

// Appends all matches, or none and returns false when the length doesn't fit the count.
[[nodiscard]] bool deserializeSmartFilterMatches(const QByteArray& bytes,
                                                 QList<SmartFilterMatch>& matches);
