// Comparing versions that come as text or as numbers.
#pragma once

#include <QByteArray>
#include <QString>

#include <utility>

// Compares dotted versions part by part, as numbers, as far as both go: "1.2" is at least "1.2.5".
bool versionAtLeast(const QString& first, const QString& second);

struct DebianVersion {
    qint32 epoch = 0;
    QByteArray upstreamVersion;
    QByteArray debianRevision;
};
DebianVersion parseDebianVersion(const QString& version);
// As dpkg orders them: negative when `a` is the older one, 0 when they are the same.
int compareDebianVersions(const QString& a, const QString& b);

// Whether a (major, minor) pair equals the wanted version or, with `atLeast`, isn't below it.
constexpr bool versionPairMatches(std::pair<quint32, quint32> version, quint32 major, quint32 minor,
                                  bool atLeast)
{
    const std::pair wanted(major, minor);
    return atLeast ? version >= wanted : version == wanted;
}
constexpr bool versionNumberMatches(quint32 version, quint32 wanted, bool atLeast)
{
    return atLeast ? version >= wanted : version == wanted;
}
