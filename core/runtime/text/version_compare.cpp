/*
 * Compares dotted versions number by number, and takes a Debian version apart into epoch, upstream
 * version and revision.
 */
#include "runtime/text/version_compare.h"

#include <QStringList>

#include <algorithm>

bool versionAtLeast(const QString& first, const QString& second)
{
    const QStringList ours = first.split(QLatin1Char('.'));
    const QStringList theirs = second.split(QLatin1Char('.'));
    // Parts that just one side has don't count: "17.2" is at least "17.2.1". A part that is no
    // number counts as 0.
    for (qsizetype i = 0; i < std::min(ours.size(), theirs.size()); ++i) {
        const quint64 a = ours[i].toULongLong();
        const quint64 b = theirs[i].toULongLong();
        if (a != b)
            return a > b;
    }
    return true;
}

DebianVersion parseDebianVersion(const QString& version)
{
    DebianVersion parsed;
    QString rest = version.trimmed();
    if (const qsizetype colon = rest.indexOf(QLatin1Char(':')); colon >= 0) {
        parsed.epoch = rest.left(colon).toInt();
        rest.remove(0, colon + 1);
    }
    // The last dash counts, since the upstream version may contain others: "1:2.0-rc1-3" gives 1,
    // "2.0-rc1" and "3".
    if (const qsizetype dash = rest.lastIndexOf(QLatin1Char('-')); dash >= 0) {
        parsed.debianRevision = rest.mid(dash + 1).toLatin1();
        rest.truncate(dash);
    }
    parsed.upstreamVersion = rest.toLatin1();
    return parsed;
}
