/*
 * Converts matches to and from the layout given in the header; the bytes carry no mark for the
 * width of the group ids, so the reader infers it from the length.
 */
#include "smartgroups/match_list.h"

#include <QDataStream>
#include <QIODevice>

QByteArray serializeSmartFilterMatches(const QList<SmartFilterMatch>& matches, bool isWide)
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream << qint32(matches.size());
    for (const SmartFilterMatch& match : matches) {
        stream << match.filterId;
        if (isWide)
            stream << match.ucgId;
        else
            stream << quint32(match.ucgId);
        stream << qint32(match.matchTime);
    }
    return bytes;
}

bool deserializeSmartFilterMatches(const QByteArray& bytes, QList<SmartFilterMatch>& matches)
{
    QDataStream stream(bytes);
    quint32 count = 0;
    stream >> count;
    const qint64 length = bytes.size() - qint64(sizeof count);
    // Two matches take 32 bytes after the count if wide and 24 if narrow. The 64-bit factor keeps
    // a huge count from overflowing. Input shorter than the count itself gives a negative length
    // and is rejected.
    const bool isWide = length == count * qint64(16);
    if (!isWide && length != count * qint64(12))
        return false;
    // The length has been checked by now, so a false count can't cause a huge reservation.
    matches.reserve(matches.size() + count);
    for (quint32 i = 0; i < count; ++i) {
        SmartFilterMatch match;
        stream >> match.filterId;
        if (isWide) {
            stream >> match.ucgId;
        } else {
            quint32 narrow = 0;
            stream >> narrow;
            match.ucgId = narrow;
        }
        qint32 time = 0;
        stream >> time;
        match.matchTime = time;
        matches.append(match);
    }
    return true;
}
