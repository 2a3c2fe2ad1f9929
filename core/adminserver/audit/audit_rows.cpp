/*
 * Writes the difference between two states as lines of an audit record. Tables pair a label with a
 * protobuf field number, fieldText reads such a field through reflection, and writeRow stays
 * silent when both texts are equal. Rows begin with a line break and a tab, which makes them a
 * continuation of the record. Values are escaped once: writeRow does it for its arguments,
 * auditValue for what is put straight into text, and writePair expects text that is already
 * escaped.
 */
#include "adminserver/audit/audit_rows.h"

#include "adminserver/audit/audit_file.h"
#include "adminserver/handlers/toolkit.h"
#include "runtime/text.h"

#include <QRegularExpression>
#include <QTextStream>

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using gpb_server::AuditPreferences;
using gpb_server::FileFolderInfo;
using gpb_server::LDAPServer;
using gpb_server::Preferences;

namespace {

// A field that is a text, a whole number or a switch.
struct FieldRow {
    const char* label;
    // Has to be the number of a single, not repeated, field of the message the table is used with,
    // because fieldText uses the descriptor it finds without a check.
    int field;
};

// clang-format off
constexpr FieldRow kAttributeRows[] = {
    {"fileset id", FileFolderInfo::kFilesetIdFieldNumber},
    {"zephtor flags", FileFolderInfo::kZephtorFlagsFieldNumber},
    {"finder flags", FileFolderInfo::kFinderFlagsFieldNumber},
    {"unix group", FileFolderInfo::kUnixGroupFieldNumber},
    {"unix owner", FileFolderInfo::kUnixOwnerFieldNumber},
    {"unix mode", FileFolderInfo::kUnixModeFieldNumber},
    {"mac file type", FileFolderInfo::kMacFileTypeFieldNumber},
    {"mac creator", FileFolderInfo::kMacCreatorFieldNumber},
    {"creation date", FileFolderInfo::kCreationDateFieldNumber},
    {"modification date", FileFolderInfo::kModificationDateFieldNumber},
    {"data size", FileFolderInfo::kDataSizeFieldNumber},
    {"resource size", FileFolderInfo::kResourceSizeFieldNumber},
    {"data crc", FileFolderInfo::kDataCrcFieldNumber},
    {"resource crc", FileFolderInfo::kResourceCrcFieldNumber},
};

using Mdm = gpb_server::MdmServerConfiguration;
constexpr FieldRow kMdmRows[] = {
    {"mdm server address", Mdm::kHostFieldNumber},
    {"mdm server port", Mdm::kAdminSslPortFieldNumber},
    {"device inventory poll interval (hours)", Mdm::kInventoryIntervalFieldNumber},
    {"smart groups refresh period (minutes)", Mdm::kSmartGroupInventoryRefreshPeriodFieldNumber},
    {"fast smart groups refresh period (minutes)", Mdm::kFastSmartGroupInventoryRefreshPeriodFieldNumber},
};

constexpr FieldRow kInventoryRows[] = {
    {"inventory server address", gpb_server::DjangoServerData::kHostFieldNumber},
    {"inventory server port", gpb_server::DjangoServerData::kServerSslPortFieldNumber},
};

// A directory server's password has no row, so neither its old nor its new value reaches the text.
constexpr FieldRow kDirectoryRows[] = {
    {"ldap server address", LDAPServer::kHostFieldNumber},
    {"ldap server port", LDAPServer::kPortFieldNumber},
    {"ldap server base dn", LDAPServer::kBaseDNFieldNumber},
    {"ldap user dn", LDAPServer::kUsernameFieldNumber},
    {"change limit", LDAPServer::kOrphanChangeLimitFieldNumber},
    {"refresh interval", LDAPServer::kExtractionIntervalFieldNumber},
    {"enable automatic group updates", LDAPServer::kFlagsFieldNumber},
};

// By ConflictResolutionType.
constexpr const char* kConflictResolutions[] = {
    "don't resolve conflicts automatically",
    "resolve conflicts automatically by ignoring of new conflicting clients",
    "resolve conflicts automatically by removing old clients and enrolling new clients",
    "resolve conflicts automatically by replacing old clients with new clients",
};
// The texts are indexed by the enum value. A value added at the end of the enum stops the build
// here until it has a text.
static_assert(std::size(kConflictResolutions) == gpb_server::ConflictResolutionType_ARRAYSIZE);
// clang-format on

// A field that isn't set reads as its default.
QString fieldText(const Message& message, int number)
{
    const FieldDescriptor* field = message.GetDescriptor()->FindFieldByNumber(number);
    const google::protobuf::Reflection& read = *message.GetReflection();
    switch (field->cpp_type()) {
    case FieldDescriptor::CPPTYPE_STRING:
        return toText(read.GetString(message, field));
    case FieldDescriptor::CPPTYPE_BOOL:
        // A switch reads as 1 or 0.
        return toText(int(read.GetBool(message, field)));
    case FieldDescriptor::CPPTYPE_INT32:
        return toText(read.GetInt32(message, field));
    case FieldDescriptor::CPPTYPE_UINT32:
        return toText(read.GetUInt32(message, field));
    // Meant for int64 alone. Protobuf's reflection getters abort on a field of another type, so a
    // row for an enum or uint64 field needs its own case first.
    default:
        return toText(read.GetInt64(message, field));
    }
}

// Taking the array by reference lets the compiler count the rows, also for a list written in
// braces at the call.
template <size_t count>
void writeRows(QTextStream& out, const FieldRow (&rows)[count], const Message& now,
               const Message& before)
{
    for (const FieldRow& row : rows)
        writeRow(out, row.label, fieldText(now, row.field), fieldText(before, row.field));
}

// Null if there is none. The pointer leads into `preferences` and holds only as long as that list
// isn't changed.
const LDAPServer* directoryIn(const Preferences& preferences, qint64 id)
{
    const auto found = std::ranges::find(preferences.ldapserver(), id, &LDAPServer::id);
    return found == preferences.ldapserver().end() ? nullptr : &*found;
}

// Servers are matched by id, so their order doesn't matter. With 1 and 2 before and 2 and 3 now, 3
// is added, 2 is compared row by row and 1 is removed.
void writeDirectories(QTextStream& out, const Preferences& now, const Preferences& before)
{
    const auto writeWhole = [&](const char* what, const LDAPServer& server) {
        out << "\n\t" << what << " ldap server\n\tname: " << auditValue(server.displayname())
            << "\n\thost/ip: " << auditValue(server.host());
    };
    for (const LDAPServer& server : now.ldapserver()) {
        const LDAPServer* previous = directoryIn(before, server.id());
        if (!previous) {
            writeWhole("added", server);
            continue;
        }
        QString rows;
        // The rows are collected apart, because the heading with the server's name must come first
        // but is wanted only if at least one row differs.
        QTextStream rowStream(&rows);
        writeRows(rowStream, kDirectoryRows, server, *previous);
        if (!rows.isEmpty())
            out << "\n\tldap server '" << auditValue(server.displayname()) << "' changed" << rows;
    }
    for (const LDAPServer& server : before.ldapserver()) {
        if (!directoryIn(now, server.id()))
            writeWhole("removed", server);
    }
}

// An id that matches no server, such as one that was removed, reads as None. The name is escaped
// here, since the result goes to writePair.
QString loginServerName(const Preferences& preferences)
{
    const LDAPServer* server = directoryIn(preferences, preferences.ldap_auth_server_id());
    return server ? auditValue(server->displayname()) : QStringLiteral("None");
}

QString deviceStateName(const Preferences& preferences)
{
    return QLatin1String(
        preferences.default_device_state() == gpb_server::kTracked ? "'Tracked'" : "'Untracked'");
}

// Gives "7, name: 'Sales'", or just "7" for a group whose name wasn't found.
QString groupText(quint64 id, const std::string& name)
{
    return toText(id) + quotedUnlessEmpty("name", name);
}

} // namespace

QString auditValue(const std::string& value)
{
    return escapeForAudit(QString::fromStdString(value));
}

QString quotedValue(const char* label, const std::string& value)
{
    return QLatin1String(", ") + QLatin1String(label) + QLatin1String(": '") + auditValue(value) +
           QLatin1Char('\'');
}

QString quotedUnlessEmpty(const char* label, const std::string& value)
{
    return value.empty() ? QString() : quotedValue(label, value);
}

// Cuts a text after the first word that announces a secret and puts three asterisks in place of
// all the rest. "user=anna Password=abc port=1" becomes "user=anna Password=***"; what follows the
// secret goes too, as its end can't be told.
QString withoutSecrets(const QString& text)
{
    // Up to 40 more word characters or hyphens may follow the key word before the separator, so
    // "api_key_id: 5" is cut after its colon. A word with no separator behind it doesn't match.
    static const QRegularExpression name(
        QStringLiteral("(pass(word|wd|phrase|code)|pwd|secret|token|credential|"
                       "(api|access|private|product|licen[cs]e|pid)[-_]?key)[\\w-]{0,40}[=:,\\s]"),
        QRegularExpression::CaseInsensitiveOption);
    const QRegularExpressionMatch found = name.match(text);
    return found.hasMatch() ? text.left(found.capturedEnd()) + QLatin1String("***") : text;
}

// Writes without comparing; callers decide whether there is a change. For a limit raised from 100
// to 200 the line reads "bandwidth limit: 200, previous bandwidth limit: 100".
void writePair(QTextStream& out, const char* label, const QString& now, const QString& before)
{
    out << "\n\t" << label << ": " << now << ", previous " << label << ": " << before;
}

void writeRow(QTextStream& out, const char* label, const QString& now, const QString& before)
{
    // Compared before escaping, so the decision rests on the values themselves.
    if (now != before)
        writePair(out, label, escapeForAudit(now), escapeForAudit(before));
}

void writePreferenceRows(const gpb_server::AuditChangePacket& audit, QTextStream& out)
{
    const AuditPreferences& newSide = audit.newprefs();
    const AuditPreferences& oldSide = audit.oldprefs();
    // Without such a block newprefs() returns the empty default instance. A side that lacks
    // required fields writes no rows.
    if (!newSide.IsInitialized())
        return;
    const Preferences& now = newSide.prefs();
    const Preferences& before = oldSide.prefs();

    writeRows(out, {{"bandwidth limit", Preferences::kBandwidthLimitFieldNumber}}, now, before);
    writeRow(out, "default device state", deviceStateName(now), deviceStateName(before));
    // The ids decide, not the names: a group that was merely renamed gives no row.
    if (now.auto_add_new_desktop_clients() != before.auto_add_new_desktop_clients())
        writePair(out, "automatically add new desktop clients to the group",
                  groupText(now.auto_add_new_desktop_clients(), newSide.desktopgroup()),
                  groupText(before.auto_add_new_desktop_clients(), oldSide.desktopgroup()));
    if (now.auto_conflict_resolution_type() != before.auto_conflict_resolution_type())
        out << "\n\t" << kConflictResolutions[now.auto_conflict_resolution_type()] << ", previous "
            << kConflictResolutions[before.auto_conflict_resolution_type()];
    if (now.auto_add_new_mobile_clients() != before.auto_add_new_mobile_clients())
        writePair(out, "automatically add new mobile devices to the group",
                  groupText(now.auto_add_new_mobile_clients(), newSide.mobilegroup()),
                  groupText(before.auto_add_new_mobile_clients(), oldSide.mobilegroup()));
    writeRows(
        out,
        {{"ignore APN status notifications", Preferences::kIgnoreApnStatusNotificationFieldNumber}},
        now, before);
    // A block that is missing on one side reads as its defaults, so it is compared with those.
    writeRows(out, kMdmRows, now.mdm(), before.mdm());
    writeRows(out, kInventoryRows, now.inventorysettings(), before.inventorysettings());
    writeDirectories(out, now, before);
    if (now.ldap_auth_server_id() != before.ldap_auth_server_id())
        writePair(out, "authentication server", loginServerName(now), loginServerName(before));
    writeRows(out,
              {{"use auth server for extraction", Preferences::kExtractFromLdapAuthFieldNumber}},
              now, before);
}

// Clears attributes that are equal from both messages, so that the stored record holds only
// differences. Id, name, parent and type aren't touched, since writeAttributeRows needs them to
// say which item it is about.
void keepDifferingAttributes(FileFolderInfo& now, FileFolderInfo& before)
{
    const auto clear = [&](int number) {
        for (FileFolderInfo* side : {&now, &before})
            side->GetReflection()->ClearField(side,
                                              side->GetDescriptor()->FindFieldByNumber(number));
    };
    for (const FieldRow& row : kAttributeRows) {
        // The texts are compared, not presence: a field that is unset on one side and set to its
        // default on the other counts as equal and is cleared on both.
        if (fieldText(now, row.field) == fieldText(before, row.field))
            clear(row.field);
    }
    if (now.comment() == before.comment())
        clear(FileFolderInfo::kCommentFieldNumber);
    else
        now.mutable_comment(); // one that has been removed shows as empty
    // These two go in any case, so a change of them doesn't show in the record.
    clear(FileFolderInfo::kFilesetRevisionFieldNumber);
    clear(FileFolderInfo::kSecurityDescriptorFieldNumber);
}

// Attributes cleared by keepDifferingAttributes read as the same default on both sides and so give
// no row.
void writeAttributeRows(const gpb_server::AuditChangePacket& audit, QTextStream& out)
{
    const FileFolderInfo& now = audit.filefolderinfo();
    const FileFolderInfo& before = audit.oldfilefolderinfo();
    if (!now.IsInitialized())
        return;
    out << "\n\tid: " << now.id() << quotedValue("name", now.name());
    // Presence is what counts: a removed comment is set but empty and is written as ''.
    if (now.has_comment())
        out << quotedValue("comment", now.comment());
    out << ", parent id: " << now.parent_id() << ", type: " << now.type();
    for (const FieldRow& row : kAttributeRows) {
        // The mode is written in its own notation instead of as a plain number. writePair doesn't
        // compare, so the numbers are compared here.
        if (row.field != FileFolderInfo::kUnixModeFieldNumber)
            writeRow(out, row.label, fieldText(now, row.field), fieldText(before, row.field));
        else if (now.unix_mode() != before.unix_mode())
            writePair(out, row.label, modeTextOrDefault(now.unix_mode()),
                      modeTextOrDefault(before.unix_mode()));
    }
}
