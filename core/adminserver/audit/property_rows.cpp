/*
 * Compares the property list of a fileset with the one before it and writes lines for what
 * differs. writeFilesetPropertyRows parses both payloads and walks kPropertyRows; for each row it
 * takes the values of one key from both sides and hands them, as a Change, to the function in that
 * row. These functions either leave the comparing to writeRow, or compare the values themselves
 * and then call writePair, which writes equal texts too. A new property usually needs just a row
 * in the table, and a key without a row can change without a line.
 */
#include "adminserver/audit/property_rows.h"

#include "adminserver/audit/audit_file.h"
#include "adminserver/audit/audit_rows.h"
#include "filesets/formats/plist.h"
#include "filesets/properties/file_modes.h"
#include "proto/messages.h"
#include "runtime/names/fileset_keys.h"
#include "runtime/text.h"

#include <QTextStream>

#include "zephtor/zt_gpb/KioskProtocol.pb.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

using namespace fileset_keys;

namespace {

// Pairs an entry of the kRequirements list with the words the audit has for it.
struct Requirement {
    const char* label;
    QLatin1StringView token;
};
// A token that isn't listed here can come or go without a line. The order of the rows is the order
// of the lines.
constexpr Requirement kRequirementRows[] = {
    {"platform", kPlatformCheck},
    {"platform macOS", kOsxKey},
    {"platform iOS", kIos},
    {"platform windows", kWindows},
    {"platform Linux", kLinux},
    {"min. memory", kMinimumMemory},
    {"architecture", kArchCheck},
    {"architecture intel", kIntel},
    {"architecture ppc", kPpc},
    {"architecture silicon", kSilicon},
    {"architecture 32 bit", k32Bit},
    {"architecture 64 bit", k64Bit},
    {"system version", kSystemCheck},
    {"system version 27.x", kGoldenGate},
    {"system version 26.x", kTahoe},
    {"system version 15.x", kSequoia},
    {"system version 14.x", kSonoma},
    {"system version 13.x", kVentura},
    {"system version 12.x", kMonterey},
    {"system version 11.x", kBigSur},
    {"system version 10.15.x", kCatalina},
    {"system version 10.14.x", kMojave},
    {"system version 10.13.x", kHighSierra},
    {"system version 10.12.x", kSierra},
    {"system version 10.11.x", kElCapitan},
    {"system version windows xp", kXp},
    {"system version windows vista", kVista},
    {"system version windows 7", kSeven},
    {"system version windows 8", kEight},
    {"system version windows 8.1", kEightOne},
    {"system version windows 10.0", kWindows10},
    {"system version windows 11.0", kWindows11},
    {"system version windows server 2008 R2", kWinSrv2008r2},
    {"system version windows server 2012", kWinSrv2012},
    {"system version windows server 2012 R2", kWinSrv2012r2},
    {"system version windows server 2016", kWinSrv2016},
    {"system version windows server 2019", kWinSrv2019},
    {"system version windows server 2022", kWinSrv2022},
    {"system version windows server 2025", kWinSrv2025},
    {"use/install on newer os versions", kFutureCompat},
};

// One property, and where its lines go. An absent value is invalid.
struct Change {
    QTextStream& out;
    const char* label;
    QVariant now;
    QVariant before;
};

// The kinds of rows.

void integer(const Change& change)
{
    // An absent value converts to 0, so a key that turns up with 0 or false counts as unchanged.
    // From absent to 300 the row reads 300, with 0 as the previous value; true reads 1.
    writeRow(change.out, change.label, toText(change.now.toLongLong()),
             toText(change.before.toLongLong()));
}

void text(const Change& change)
{
    // An invalid value gives an empty string, so absent and empty are the same here.
    writeRow(change.out, change.label, change.now.toString(), change.before.toString());
}

void commandOptions(const Change& change)
{
    const QString now = change.now.toString();
    const QString before = change.before.toString();
    // The comparison comes before the secrets are taken out. Where only a password has changed,
    // both texts may end up as ADMINPASSWORD=***, and writeRow would take them for unchanged;
    // writePair still leaves the row that tells of the change.
    if (now != before)
        writePair(change.out, change.label, escapeForAudit(withoutSecrets(now)),
                  escapeForAudit(withoutSecrets(before)));
}

void storeSetting(const Change& change)
{
    // Absent means kStoreSettings. A key that turns up with that very value therefore writes no
    // line, and a change from absent to another value names kStoreSettings as the previous one.
    const auto setting = [](const QVariant& value) {
        return value.isValid() ? value.toString() : QString(kStoreSettings);
    };
    writeRow(change.out, change.label, setting(change.now), setting(change.before));
}

void textList(const Change& change)
{
    const QStringList now = change.now.toStringList();
    const QStringList before = change.before.toStringList();
    // Compared as lists, not as joined text: one entry "a,b" and the two entries "a" and "b" both
    // join to a,b but still differ, and writePair writes them though they look alike. The same
    // paths in another order count as a change too.
    if (now != before)
        writePair(change.out, change.label, escapeForAudit(now.join(QLatin1Char(','))),
                  escapeForAudit(before.join(QLatin1Char(','))));
}

void changed(const Change& change)
{
    // Tells that the value has changed and nothing of its content, neither old nor new.
    if (change.now.toByteArray() != change.before.toByteArray())
        change.out << "\n\t" << change.label << " changed.";
}

// Two modes share one number, and bits picks out the one wanted. The value isn't shifted, so name
// gets it in its original place. From 0x12 to 0x32, the mask 0x07 gives 2 on both sides and no
// row, while 0xF0 gives 0x10 and 0x30 and so a row.
void writeMode(const Change& change, quint32 bits, QString (*name)(quint32))
{
    const quint32 now = change.now.toUInt() & bits;
    const quint32 before = change.before.toUInt() & bits;
    if (now != before)
        writePair(change.out, change.label, name(now), name(before));
}

void verificationMode(const Change& change)
{
    // The lowest three bits. Bit 3 is in neither this mask nor that of overwriteMode, so a change
    // there writes no line.
    writeMode(change, 0x07, fileVerificationModeName);
}

void overwriteMode(const Change& change)
{
    writeMode(change, 0xF0, fileOverwriteModeName);
}

void requirements(const Change& change)
{
    const QStringList now = change.now.toStringList();
    const QStringList before = change.before.toStringList();
    // Each token is looked up on both sides and reads 1 or 0: one that was added gives 1 with a
    // previous 0, one that was removed the reverse. The order of the entries and duplicates make
    // no difference.
    for (const Requirement& row : kRequirementRows)
        writeRow(change.out, row.label, toText(int(now.contains(row.token))),
                 toText(int(before.contains(row.token))));
}

// Numbers and switches are no passwords, but rules for them.
QString configuredValue(const QString& key, const QVariant& value)
{
    const QString text = value.toString();
    // withoutSecrets goes by the name before a value, so the key is put in front and cut off again
    // afterwards. For the key password and the value x7 it sees password=x7, and mid(9) drops the
    // eight letters and the equals sign. This relies on the filter leaving the key at its length.
    return escapeForAudit(value.typeId() == QMetaType::QString
                              ? withoutSecrets(key + u'=' + text).mid(key.size() + 1)
                              : text);
}

// Keys that have gone aren't told.
void appConfiguration(const Change& change)
{
    const QVariantMap now = change.now.toMap();
    const QVariantMap before = change.before.toMap();
    // A QVariantMap is sorted by key, and so are these lines.
    for (auto entry = now.begin(); entry != now.end(); ++entry) {
        // For the text only; the look-up in before needs the key unescaped.
        const QString key = escapeForAudit(entry.key());
        const QString value = configuredValue(entry.key(), *entry);
        // The raw values are compared, not their filtered texts, so a changed password still
        // leaves a line even if both values in it read the same.
        const auto previous = before.find(entry.key());
        if (previous == before.end())
            change.out << "\n\tadded new key: " << key << ", value: " << value;
        else if (*previous != *entry)
            change.out << "\n\tchanged value for key: " << key << " value: " << value
                       << ", previous value: " << configuredValue(entry.key(), *previous);
    }
}

gpb_kiosk::KioskInfo kioskRecord(const QVariant& value)
{
    gpb_kiosk::KioskInfo record;
    // A failed parse can leave a record half filled, so a fresh, empty one is returned in its
    // place. An unreadable value thus compares like an absent one.
    return readProtobufFromByteArray(record, value.toByteArray()) ? record : gpb_kiosk::KioskInfo();
}

void kiosk(const Change& change)
{
    // Equal bytes hold the same record, and nothing needs to be parsed. Different bytes needn't
    // lead to a row: only title, icon, description and rating are compared below.
    if (change.now.toByteArray() == change.before.toByteArray())
        return;
    const gpb_kiosk::KioskInfo now = kioskRecord(change.now);
    const gpb_kiosk::KioskInfo before = kioskRecord(change.before);
    writeRow(change.out, "Kiosk title", toText(now.title()), toText(before.title()));
    // The image itself stays out of the text.
    if (now.icon_data() != before.icon_data())
        change.out << "\n\tKiosk icon changed ";
    writeRow(change.out, "Kiosk description", toText(now.description()),
             toText(before.description()));
    if (now.rating() != before.rating())
        writePair(change.out, "Kiosk rating", toText(now.rating()), toText(before.rating()));
}

struct PropertyRow {
    const char* label; // null where the kind has its own
    // Rows may share a key, as the two for kAtomicVerification do, each reading its own bits.
    QLatin1StringView key;
    // Gets both values, changed or not, and decides whether there is a line.
    void (*kind)(const Change&);
};
// Lines come out in this order. Programs read the labels, so changing one changes the format of
// the audit.
constexpr PropertyRow kPropertyRows[] = {
    {"evaluate requirements on change", kApplyToActive, integer},
    {nullptr, kRequirements, requirements},
    {"take management of this app", kItunesAppChangeManagementState, integer},
    {"automatic app updates", kAutomaticAppUpdates, storeSetting},
    {"allow downloads over cellular", kAllowDownloadsOverCellular, storeSetting},
    {"external version identifier", kEVID, integer},
    {nullptr, kIOSAppConfig, appConfiguration},
    {"requires reboot", kReboot, integer},
    {"reboot option:", kRebootOption, integer},
    {"reboot message", kGuiMessage, text},
    {"ignore permissions on existing folders", kIgnoreFolderPermissions, integer},
    {"verification settings", kAtomicVerification, verificationMode},
    {"overwrite settings", kAtomicVerification, overwriteMode},
    {"use package uninstaller", kUseMsiUninstaller, integer},
    {"installation priority", kPriority, integer},
    {"delete the paths upon fileset activation", kDeleteListActive, integer},
    {"execute at every verification", kDeleteAtVerify, integer},
    {"paths to delete", kDeleteList, textList},
    {"winget fileset description", kWingetDescription, text},
    {"winget fileset automatically upgrade", kWingetUpgradeAutomatically, integer},
    {"winget fileset uninstall when passive", kWingetUninstallWhenPassive, integer},
    {"autopkg fileset description", kAutopkgDescription, text},
    {"autopkg fileset uninstall when passive", kAutopkgUninstallWhenPassive, integer},
    {"Windows 64b ready", kIsWin64BitReady, text},
    {"Windows Redirection disabled", kDisableWinRedirection, integer},
    {"Custom MSI Install Options", kCustomMsiInstallOptions, commandOptions},
    {"Custom MSI Uninstall Options", kCustomMsiUninstallOptions, commandOptions},
    {"Requirement scripts", kRequirementScripts, changed},
    {"Preflight scripts", kPreflightScripts, changed},
    {"Activation scripts", kActivationScripts, changed},
    {"Postflight scripts", kPostflightScripts, changed},
    {"Verification scripts", kVerificationScripts, changed},
    {"PreUninstall scripts", kPreUninstallationScripts, changed},
    {"PostUninstall scripts", kPostUninstallationScripts, changed},
    {nullptr, kKioskInfo, kiosk},
};

} // namespace

void writeFilesetPropertyRows(const gpb_server::AuditChangePacket& audit, QTextStream& out)
{
    const gpb_server::ChangePacket& packet = audit.packet();
    if (packet.change_type() != gpb_server::ZTS_SET_FILESET_PROPERTIES)
        return;
    const QVariantMap now = parsePlist(QByteArray::fromStdString(packet.payload())).values;
    const QVariantMap before =
        parsePlist(QByteArray::fromStdString(packet.previous_payload())).values;
    // value() returns an invalid QVariant for a missing key, which is how a kind such as
    // storeSetting tells absent from empty.
    for (const PropertyRow& row : kPropertyRows)
        row.kind({out, row.label, now.value(row.key), before.value(row.key)});
}
