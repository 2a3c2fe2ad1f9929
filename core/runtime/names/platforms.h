// The operating systems of managed devices. A device reports its own as one character, the platform
// code; 0 is none.
#pragma once

#include <QList>
#include <QString>

#include <span>
#include <utility>

// The numbers are those of the message library.
enum class PlatformType {
    Unknown = 0,
    Windows = 1,
    Mac = 2,
    Ios = 3,
    Linux = 4,
    ChromeOs = 6,
    Android = 7
};

struct PlatformRow {
    enum Flag : quint8 {
        Ppc = 1,
        Abstract = 2, // a family, not one version
        Obsolete = 4,
    };

    quint8 code = 0;
    PlatformType type = PlatformType::Unknown;
    const char* name = "";
    quint8 flags = 0;
    int smartGroupOrder = -1; // -1: not offered to smart groups
    quint32 majorVersion = 0;
    quint32 minorVersion = 0;
};

// The codes that stand for whole families, and some that code refers to by name.
constexpr quint8 kAnyMacPlatform = 'x';
constexpr quint8 kIntelMacPlatform = 'i';
constexpr quint8 kPpcMacPlatform = 'X';
constexpr quint8 kSiliconMacPlatform = 'l';
constexpr quint8 kAnyWindowsPlatform = 'W';
constexpr quint8 kWindowsBoosterPlatform = 'w';
constexpr quint8 kIosPlatform = 'o';
constexpr quint8 kLinuxPlatform = 'L';
constexpr quint8 kAndroidPlatform = 'Y';
constexpr quint8 kChromeOsPlatform = 'A';

constexpr quint8 thisPlatformCode()
{
    return kLinuxPlatform;
}

std::span<const PlatformRow> PlatformTable();
// An unknown code gives an empty row of code 0.
const PlatformRow& platformRow(quint8 code);

// Always false for code 0.
bool isPlatformType(quint8 code, PlatformType type);
bool isWindowsPlatform(quint8 code);
bool isMacPlatform(quint8 code);
bool isIOSPlatform(quint8 code);
bool isLinuxPlatform(quint8 code);
bool isChromeOSPlatform(quint8 code);
bool isAndroidPlatform(quint8 code);
bool isMobilePlatform(quint8 code);  // iOS or Android
bool isDesktopPlatform(quint8 code); // macOS, Windows or Linux
bool isSameDesktopPlatformType(quint8 a, quint8 b);

// "OSX", "WIN", "LIN" or empty.
QString platformFamilyCode(quint8 code);
std::pair<quint32, quint32> platformVersion(quint8 code); // major and minor, 0 when not told

// The device model tells apart what runs under the code of iOS; it may be empty.
QString platformDisplayName(quint8 code, const QString& deviceModel = {});
// `version` as devices of that platform pack it; 0 adds nothing.
QString platformNameWithVersion(quint8 code, quint32 version);

// Resource paths of the icons.
QString platformIcon(quint8 code);
QString deviceModelIcon(const QString& deviceModel);

// kAnyMacPlatform for a version without a code of its own.
quint8 macOSPlatformCode(quint32 major, quint32 minor);
quint8 windowsPlatformCodeForVersion(quint32 major, quint32 minor, bool isServer,
                                     const QString& productName);
// "major.minor" as the running system tells it; empty for a code that isn't Windows.
QString windowsVersionText(quint8 code);

// What the family codes of smart groups stand for.
const QList<quint8>& windowsPlatformCodes();
const QList<quint8>& ppcMacPlatformCodes();
const QList<quint8>& intelMacPlatformCodes(); // without kSiliconMacPlatform

struct PlatformChoice {
    QString description;
    quint8 code = 0;
    bool obsolete = false;
};
// What smart groups offer, in that order.
const QList<PlatformChoice>& smartGroupPlatformChoices();
