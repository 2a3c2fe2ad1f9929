// The version of this build and of the running operating system, with their text and packed forms.
#pragma once

#include <QString>

struct VersionInfo {
    int major = 0;
    int minor = 0;
    int patch = 0;
    QString revision; // source revision, lower-case hexadecimal
    QString build;
};

struct OperatingSystemInfo {
    int major = 0;
    int minor = 0;
    int patch = 0;
    QString name;
};

const VersionInfo& currentVersionInfo();
const OperatingSystemInfo& operatingSystemInfo(); // of the running kernel
int buildYear();

// The first "major.minor", with patch and "(revision)" where they follow; zeros without one.
VersionInfo parseVersion(const QString& text);
// 1 part "17", 2 "17.0", 3 "17.0.0", more "17.0.0 (revision)".
QString versionToString(const VersionInfo& version, int parts);
QString osVersionToString(const OperatingSystemInfo& system, bool shortForm);
// Major, minor and patch in the three upper bytes, as consoles and devices compare them.
qint32 packedVersion(const VersionInfo& version, int parts);
qint32 adminServerProtocolVersion();
quint32 versionPart(const VersionInfo& version, int index);

bool versionEquals(const VersionInfo& a, const VersionInfo& b); // the build text doesn't count
bool versionGreater(const VersionInfo& a, const VersionInfo& b);
bool versionLess(const VersionInfo& a, const VersionInfo& b);
