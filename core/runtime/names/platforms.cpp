/*
 * Answers questions about platform codes from one constant table, kPlatforms, with one row for a
 * code. An index built at compile time, kRowOfCode, leads from a code to its row, and platformRow
 * is the way through it; the type tests, names, icons and versions build on that call. In the
 * other direction, the macOS and Windows functions pick a code from version numbers. The code
 * lists of smart groups are filtered from the table on first use and then kept, so a new row
 * reaches them without further changes.
 */
#include "runtime/names/platforms.h"

#include "runtime/text.h"
#include "runtime/version.h"

#include <QCoreApplication>

#include <algorithm>
#include <array>

namespace {

using enum PlatformType;
// Short forms for the flags column. They are constants, so a sum such as kPpc | kAbstract |
// kObsolete, which is 7, fits the quint8 of a row without a narrowing error.
constexpr quint8 kPpc = PlatformRow::Ppc;
constexpr quint8 kAbstract = PlatformRow::Abstract;
constexpr quint8 kObsolete = PlatformRow::Obsolete;

// Columns are code, type, name, flags, place in smart groups, major and minor version. A row that
// ends early takes the defaults of PlatformRow: 'l' has no place, hence -1, and isn't offered to
// smart groups. Codes must differ, or the later row hides the earlier in kRowOfCode, and places
// must differ, or their order after sorting is undefined.
constexpr PlatformRow kPlatforms[] = {
    {'x', Mac, "macOS", kAbstract, 0},
    {'i', Mac, "macOS (Intel)", kAbstract, 1},
    {'X', Mac, "macOS (PPC)", kPpc | kAbstract | kObsolete, 2},
    {'l', Mac, "macOS (Silicon)", kAbstract},
    {'g', Mac, "Mac OS X 10.3 Panther (PPC)", kPpc | kObsolete, 3, 10, 3},
    {'b', Mac, "Mac OS X 10.4 Tiger (PPC)", kPpc | kObsolete, 4, 10, 4},
    {'a', Mac, "Mac OS X 10.4 Tiger (Intel)", kObsolete, 5, 10, 4},
    {'d', Mac, "Mac OS X 10.5 Leopard (PPC)", kPpc | kObsolete, 6, 10, 5},
    {'c', Mac, "Mac OS X 10.5 Leopard (Intel)", kObsolete, 7, 10, 5},
    {'f', Mac, "Mac OS X 10.6 Snow Leopard", kObsolete, 8, 10, 6},
    {'h', Mac, "Mac OS X 10.7 Lion", 0, 9, 10, 7},
    {'m', Mac, "Mac OS X 10.8 Mountain Lion", 0, 10, 10, 8},
    {'n', Mac, "Mac OS X 10.9 Mavericks", 0, 11, 10, 9},
    {'y', Mac, "Mac OS X 10.10 Yosemite", 0, 12, 10, 10},
    {'E', Mac, "Mac OS X 10.11 ElCapitan", 0, 13, 10, 11},
    {'s', Mac, "macOS 10.12 Sierra", 0, 14, 10, 12},
    {'e', Mac, "macOS 10.13 High Sierra", 0, 15, 10, 13},
    {'v', Mac, "macOS 10.14 Mojave", 0, 16, 10, 14},
    {'k', Mac, "macOS 10.15 Catalina", 0, 17, 10, 15},
    {'r', Mac, "macOS 11 Big Sur", 0, 18, 11},
    {'t', Mac, "macOS 12 Monterey", 0, 19, 12},
    {'1', Mac, "macOS 13 Ventura", 0, 20, 13},
    {'2', Mac, "macOS 14 Sonoma", 0, 21, 14},
    {'3', Mac, "macOS 15 Sequoia", 0, 22, 15},
    {'4', Mac, "macOS 26 Tahoe", 0, 23, 26},
    {'5', Mac, "macOS 27 Golden Gate", 0, 24, 27},
    {'W', Windows, "Windows", kAbstract, 25},
    {'w', Windows, "Windows Booster"},
    {'K', Windows, "Windows 2000", 0, 26},
    {'p', Windows, "Windows XP", 0, 27},
    {'V', Windows, "Windows Vista", 0, 28},
    {'Z', Windows, "Windows 7", 0, 29},
    {'B', Windows, "Windows 8", 0, 30},
    {'C', Windows, "Windows 8.1", 0, 31},
    {'D', Windows, "Windows 10.0", 0, 32},
    {'z', Windows, "Windows 11.0", 0, 33},
    {'F', Windows, "Windows Server 2008 R2", 0, 34},
    {'G', Windows, "Windows Server 2012", 0, 35},
    {'H', Windows, "Windows Server 2012 R2", 0, 36},
    {'I', Windows, "Windows Server 2016", 0, 37},
    {'j', Windows, "Windows Server 2019", 0, 38},
    {'q', Windows, "Windows Server 2022", 0, 39},
    {'=', Windows, "Windows Server 2025", 0, 40},
    {'o', Ios, "Apple iOS"},
    {'L', Linux, "Linux", 0, 41},
    {'Y', Android, "Android"},
    {'A', ChromeOs, "ChromeOS"},
};

// The row number of every code; one past the end where there is none.
constexpr std::array<quint8, 256> kRowOfCode = [] {
    std::array<quint8, 256> rows{};
    // The number of rows, 47, marks a code without a row. Row numbers are quint8, so the table
    // must stay below 256 rows.
    rows.fill(std::size(kPlatforms));
    for (quint8 i = 0; i < std::size(kPlatforms); ++i)
        rows[kPlatforms[i].code] = i;
    return rows;
}();

bool isAppleTv(const QString& model)
{
    // Two spellings are accepted, and the case must match.
    return model == QLatin1String("AppleTV") || model == QLatin1String("Apple TV");
}

bool isAppleVision(const QString& model)
{
    return model == QLatin1String("VisionPro") || model == QLatin1String("RealityDevice");
}

QString translated(const char* text)
{
    // "Platform" is the translation context; a text without a translation comes back as it is.
    return QCoreApplication::translate("Platform", text);
}

quint32 bits(quint32 value, int lowest, int count)
{
    // Shifts the field down and masks it: bits(0x0A0F07, 8, 8) is 0x0F, 15. The count must be
    // below 32, as a shift by the full width is undefined.
    return (value >> lowest) & ((1U << count) - 1);
}

template <typename Test>
QList<quint8> codesWhere(Test test)
{
    QList<quint8> codes;
    // Keeps the order of the table, which the lists of Windows and Mac codes therefore have too.
    for (const PlatformRow& row : kPlatforms) {
        if (test(row))
            codes.append(row.code);
    }
    return codes;
}

} // namespace

std::span<const PlatformRow> PlatformTable()
{
    return kPlatforms;
}

const PlatformRow& platformRow(quint8 code)
{
    // Static, because the function returns a reference that must outlive the call.
    static constexpr PlatformRow kNone;
    const quint8 row = kRowOfCode[code];
    return row < std::size(kPlatforms) ? kPlatforms[row] : kNone;
}

bool isPlatformType(quint8 code, PlatformType type)
{
    // Without the test for 0, code 0 would count as type Unknown, since its empty row has that
    // type.
    return code != 0 && platformRow(code).type == type;
}

bool isWindowsPlatform(quint8 code)
{
    return isPlatformType(code, Windows);
}
bool isMacPlatform(quint8 code)
{
    return isPlatformType(code, Mac);
}
bool isIOSPlatform(quint8 code)
{
    return isPlatformType(code, Ios);
}
bool isLinuxPlatform(quint8 code)
{
    return isPlatformType(code, Linux);
}
bool isChromeOSPlatform(quint8 code)
{
    return isPlatformType(code, ChromeOs);
}
bool isAndroidPlatform(quint8 code)
{
    return isPlatformType(code, Android);
}
bool isMobilePlatform(quint8 code)
{
    return isIOSPlatform(code) || isAndroidPlatform(code);
}

bool isDesktopPlatform(quint8 code)
{
    return isMacPlatform(code) || isWindowsPlatform(code) || isLinuxPlatform(code);
}

bool isSameDesktopPlatformType(quint8 a, quint8 b)
{
    // Two iOS codes give false: the first must be a desktop. Processor and version don't matter,
    // so 'g' and '5' are the same type.
    return isDesktopPlatform(a) && isPlatformType(b, platformRow(a).type);
}

QString platformFamilyCode(quint8 code)
{
    switch (platformRow(code).type) {
    case Mac:
        return QStringLiteral("OSX");
    case Windows:
        return QStringLiteral("WIN");
    case Linux:
        return QStringLiteral("LIN");
    default:
        return {};
    }
}

std::pair<quint32, quint32> platformVersion(quint8 code)
{
    const PlatformRow& row = platformRow(code);
    // Rows of single macOS versions have numbers; families, Windows and the rest give {0, 0}.
    return {row.majorVersion, row.minorVersion};
}

QString platformDisplayName(quint8 code, const QString& deviceModel)
{
    // Apple TV and Vision devices report the code of iOS, so the model has to be asked before the
    // table.
    if (isIOSPlatform(code) && isAppleTv(deviceModel))
        return QStringLiteral("Apple tvOS");
    if (isIOSPlatform(code) && isAppleVision(deviceModel))
        return QStringLiteral("Apple visionOS");
    return QString::fromLatin1(platformRow(code).name);
}

QString platformNameWithVersion(quint8 code, quint32 version)
{
    const QString name = platformDisplayName(code);
    if (version == 0)
        return name;
    // A filled top byte means major, minor and a 16-bit build, whatever the platform, so this test
    // precedes those for Windows and macOS. 0x0A004A61 holds 10, 0 and 19041.
    if (version >= 1U << 24)
        return name + fillText(translated(" (%2.%3.%4)"), bits(version, 24, 8),
                               bits(version, 16, 8), bits(version, 0, 16));
    if (isWindowsPlatform(code)) {
        // Two packings, told apart by bits 16 to 23: 0x060100 has whole bytes and 0x0610 has half
        // bytes, and both mean 6.1.
        const bool isWide = bits(version, 16, 8) != 0;
        return name + fillText(translated(" (%1.%2)"),
                               bits(version, isWide ? 16 : 8, isWide ? 8 : 4),
                               bits(version, isWide ? 8 : 4, isWide ? 8 : 4));
    }
    // One byte for each number: 0x0A0F07 is 10.15.7.
    if (isMacPlatform(code))
        return name + fillText(translated(" (%1.%2.%3)"), bits(version, 16, 8), bits(version, 8, 8),
                               bits(version, 0, 8));
    return name;
}

QString platformIcon(quint8 code)
{
    const char* name = "DEFAULT";
    switch (platformRow(code).type) {
    case Mac:
        name = "OSX";
        break;
    case Windows:
        name = "WIN";
        break;
    case Android:
        name = "ANDROID_EMM";
        break;
    case ChromeOs:
        name = "CHROMEBOOK";
        break;
    case Linux:
        name = "LINUX";
        break;
    // Named instead of left to a default, so that a compiler can warn when a new type is missing
    // here. Both keep "DEFAULT".
    case Ios:
    case Unknown:
        break;
    }
    return fillText(":/IDI_ICON_CLIENT_VIEW_%1.svg", name);
}

QString deviceModelIcon(const QString& deviceModel)
{
    static constexpr std::pair<const char*, const char*> kIcons[] = {
        {"iPad", ":/iPad_Icon.svg"},
        {"iPod", ":/iPod_Icon.svg"},
        {"iPhone", ":/iPod_Icon.svg"},
        {"EMM Android", ":/IDI_ICON_CLIENT_VIEW_ANDROID_EMM.svg"},
        {"Android", ":/IDI_ICON_CLIENT_VIEW_ANDROID.svg"},
        {"ChromeBook", ":/IDI_ICON_CLIENT_VIEW_CHROMEBOOK.svg"},
    };
    for (const auto& [model, icon] : kIcons) {
        // Whole names are compared, so "EMM Android" isn't taken for "Android" and the order of
        // the rows is free.
        if (deviceModel == QLatin1String(model))
            return QString::fromLatin1(icon);
    }
    if (isAppleTv(deviceModel))
        return QStringLiteral(":/Apple_TV_Icon.svg");
    if (isAppleVision(deviceModel))
        return QStringLiteral(":/Apple_Vision_Icon.svg");
    return QStringLiteral(":/iOS_Generic_Icon.svg");
}

quint8 macOSPlatformCode(quint32 major, quint32 minor)
{
    // One letter for each minor version from 5 to 16: 15 - 5 = 10 gives 'k', Catalina. 10.16 is
    // what macOS 11 tells older programs, hence the 'r' at the end. For 10.5 the Intel code is
    // chosen.
    if (major == 10 && minor >= 5 && minor <= 16)
        return "cfhmnyEsevkr"[minor - 5];
    if (major >= 11 && major <= 15)
        return "rt123"[major - 11];
    // macOS went from 15 to 26, so the numbers between have no code and fall through to the
    // family.
    if (major == 26 || major == 27)
        return "45"[major - 26];
    return kAnyMacPlatform;
}

quint8 windowsPlatformCodeForVersion(quint32 major, quint32 minor, bool isServer,
                                     const QString& productName)
{
    const auto isNamed = [&productName](const char* part) {
        return productName.contains(QLatin1String(part), Qt::CaseInsensitive);
    };
    switch (major) {
    case 5:
        return 'p';
    case 6:
        // Desktop and server editions share these version numbers: 6.1 is Windows 7 or Server 2008
        // R2, and isServer decides.
        switch (minor) {
        case 0:
            return 'V';
        case 1:
            return isServer ? 'F' : 'Z';
        case 2:
            return isServer ? 'G' : 'B';
        default:
            return isServer ? 'H' : 'C';
        }
    case 10:
        // Windows 11 still reports major version 10, so the product name has to tell it from
        // Windows 10.
        if (!isServer)
            return isNamed("Windows 11") ? 'z' : 'D';
        if (isNamed("Windows Server 2025"))
            return '=';
        return isNamed("Windows Server 2022") ? 'q' : 'j';
    default:
        return kAnyWindowsPlatform;
    }
}

QString windowsVersionText(quint8 code)
{
    if (!isWindowsPlatform(code))
        return {};
    if (code == 'z' || code == '=')
        return QStringLiteral("11.0");
    const OperatingSystemInfo& system = operatingSystemInfo();
    return fillText("%1.%2", system.major, system.minor);
}

const QList<quint8>& windowsPlatformCodes()
{
    // Built at the first call and kept until the program ends, so the returned reference stays
    // valid. The family 'W' and the Booster 'w' are in the list too.
    static const QList<quint8> codes =
        codesWhere([](const PlatformRow& row) { return row.type == Windows; });
    return codes;
}

const QList<quint8>& ppcMacPlatformCodes()
{
    static const QList<quint8> codes =
        codesWhere([](const PlatformRow& row) { return row.type == Mac && (row.flags & kPpc); });
    return codes;
}

const QList<quint8>& intelMacPlatformCodes()
{
    static const QList<quint8> codes = codesWhere([](const PlatformRow& row) {
        // The family 'x' and the versions without the PPC flag pass, including those that run on
        // both processors; the Silicon family is left out by its code.
        return row.type == Mac && !(row.flags & kPpc) && row.code != kSiliconMacPlatform;
    });
    return codes;
}

const QList<PlatformChoice>& smartGroupPlatformChoices()
{
    static const QList<PlatformChoice> choices = [] {
        QList<quint8> codes =
            codesWhere([](const PlatformRow& row) { return row.smartGroupOrder >= 0; });
        // The place in smart groups differs from the order of the table, as 'i' with 1 comes
        // before 'X' with 2 but Linux with 41 comes last, so sort by the column and not by code.
        std::sort(codes.begin(), codes.end(), [](quint8 a, quint8 b) {
            return platformRow(a).smartGroupOrder < platformRow(b).smartGroupOrder;
        });
        QList<PlatformChoice> list;
        for (const quint8 code : codes)
            list.append(
                {platformDisplayName(code), code, (platformRow(code).flags & kObsolete) != 0});
        return list;
    }();
    return choices;
}
