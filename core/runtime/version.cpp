/*
 * Supplies the version of the build and of the running kernel, and reads, prints, packs and
 * compares versions. Both sources are determined once and kept for the life of the process. The
 * kernel's release goes through parseVersion like any other text, and the comparisons share
 * `ordering`, so they agree on what comes first.
 */
#include "runtime/version.h"

#include "runtime/build_version.h"
#include "runtime/text.h"

#include <QRegularExpression>

#include <sys/utsname.h>
#include <tuple>

namespace {

auto ordering(const VersionInfo& v)
{
    // The tuple compares from major to patch, so 17.1.9 comes before 17.2.0. Revision and build
    // have no order and stay out.
    return std::tuple(quint32(v.major), quint32(v.minor), quint32(v.patch));
}

} // namespace

const VersionInfo& currentVersionInfo()
{
    static const VersionInfo version{ZEPHTOR_VERSION_MAJOR, ZEPHTOR_VERSION_MINOR,
                                     ZEPHTOR_VERSION_PATCH, QStringLiteral(ZEPHTOR_REVISION),
                                     QStringLiteral(ZEPHTOR_BUILD)};
    return version;
}

const OperatingSystemInfo& operatingSystemInfo()
{
    static const OperatingSystemInfo system = [] {
        // Zeroed first, so that a failing uname leaves empty texts, and with them version 0.0.0.
        utsname name = {};
        uname(&name);
        // Cuts off the distribution's suffix: "6.8.0-45-generic" becomes "6.8.0".
        const VersionInfo release =
            parseVersion(QString::fromLocal8Bit(name.release).section(QLatin1Char('-'), 0, 0));
        return OperatingSystemInfo{release.major, release.minor, release.patch,
                                   QString::fromLocal8Bit(name.sysname)};
    }();
    return system;
}

int buildYear()
{
    return 2026;
}

VersionInfo parseVersion(const QString& text)
{
    // The revision is nested in the patch group, so it is read only after a patch. "17.0.3 (a1b2)"
    // gives 17, 0, 3 and "a1b2"; a group that is absent is empty and converts to 0.
    static const QRegularExpression pattern(
        QStringLiteral("(\\d+)\\.(\\d+)(\\.(\\d+)(\\s*\\(([0-9a-f]+)\\))?)?"));
    const QRegularExpressionMatch match = pattern.match(text);
    if (!match.hasMatch())
        return {};
    return {match.captured(1).toInt(),
            match.captured(2).toInt(),
            match.captured(4).toInt(),
            match.captured(6),
            {}};
}

QString versionToString(const VersionInfo& v, int parts)
{
    if (parts <= 1)
        return toText(v.major);
    if (parts == 2)
        return fillText("%1.%2", v.major, v.minor);
    if (parts == 3)
        return fillText("%1.%2.%3", v.major, v.minor, v.patch);
    return fillText("%1.%2.%3 (%4)", v.major, v.minor, v.patch, v.revision);
}

QString osVersionToString(const OperatingSystemInfo& system, bool shortForm)
{
    return versionToString({system.major, system.minor, system.patch, {}, {}}, shortForm ? 2 : 3);
}

qint32 packedVersion(const VersionInfo& v, int parts)
{
    // 17.2.3 with three parts gives 0x11020300. Minor and patch must stay below 256, or they carry
    // into the part above.
    quint32 packed = quint32(v.major) << 24;
    if (parts >= 2)
        packed += quint32(v.minor) << 16;
    if (parts >= 3)
        packed += quint32(v.patch) << 8;
    return qint32(packed);
}

qint32 adminServerProtocolVersion()
{
    // Two parts leave the lower 16 bits zero, so the addition can't touch the version: 17.2 gives
    // 0x11020003.
    return packedVersion(currentVersionInfo(), 2) + 3;
}

quint32 versionPart(const VersionInfo& v, int index)
{
    switch (index) {
    case 0:
        return quint32(v.major);
    case 1:
        return quint32(v.minor);
    case 2:
        return quint32(v.patch);
    }
    return 0;
}

bool versionEquals(const VersionInfo& a, const VersionInfo& b)
{
    // Two builds that differ just in revision are unequal, although neither is greater.
    return ordering(a) == ordering(b) && a.revision == b.revision;
}

bool versionGreater(const VersionInfo& a, const VersionInfo& b)
{
    return ordering(a) > ordering(b);
}
bool versionLess(const VersionInfo& a, const VersionInfo& b)
{
    return ordering(a) < ordering(b);
}
