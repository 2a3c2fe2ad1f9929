/*
 * Gathers the preferences from three stores into one message and writes them back: the row with id
 * 1 in admin.preferences, named values in admin.name_value_pair and keys in
 * public.ios_preferences. getPreferences loads the named values at once into a StoredValues, lays
 * the keys, the row and the named configurations over an empty message in that order, and settles
 * the shared secrets after them. updateToDB goes the other way, value by value, mostly through
 * setConfiguration. Numbers, enumerations and flags are stored as text, so reading has to cope
 * with text that doesn't fit the field.
 */
#include "admindb/settings/preferences.h"

#include "admindb/settings/app_token.h"
#include "admindb/settings/name_value_pair.h"
#include "proto/messages.h"
#include "runtime/db/attempt.h"
#include "runtime/names/setting_keys.h"

#include <map>
#include <optional>

using namespace setting_keys;

namespace DB_Preferences {

namespace {

constexpr QLatin1StringView kIgnoreApnStatus("preferences/ignore_apn_status_notification");
constexpr QLatin1StringView kIgnoreFcmStatus("preferences/ignore_fcm_status_notification");
constexpr QLatin1StringView kUpgradeBatchSize("preferences/client_upgrade_batch_size");
constexpr QLatin1StringView kUpgradeErrorThreshold("preferences/client_upgrade_error_threshold");

// Taken only when no number is stored; a stored 0 is kept.
constexpr int kDefaultBoosterUpgradeDeadline = 7;

// Of reading as well.
constexpr char kConfigurationFailure[] =
    "DB_Preferences::setConfiguration() %1 failed, reason = %2";

// The named values that make up the preferences, read at once.
class StoredValues {
public:
    // Only the names listed here are loaded. One that is missing from the list looks to find() as
    // if it had never been stored, so a new named preference has to be added here as well as in
    // updateToDB.
    explicit StoredValues(const ZT::DatabaseConnectionPtr& connection)
    {
        QStringList names;
        for (const QLatin1StringView name :
             {kMdmServerConfiguration, kInventoryServerConfiguration, kImagingServerConfiguration,
              kDefaultLicenseDistributionModel, kDefaultDeviceState, kEnableAiChatbot,
              kBoosterUpgradeDeadline, kVppv2NotificationsStatus, kIgnoreApnStatus,
              kIgnoreFcmStatus, kUpgradeBatchSize, kUpgradeErrorThreshold})
            names += name;
        ZT::DatabaseQuery query(connection, "SELECT name, value FROM admin.name_value_pair "
                                            "WHERE name = ANY(?::text[])");
        // Builds an array literal such as {a,b,c} as a single parameter. The names go in without
        // quotes, which works as long as none contains a comma, a brace, a quote or a backslash.
        query.addBindValue(QLatin1Char('{') + names.join(QLatin1Char(',')) + QLatin1Char('}'));
        while (query.next()) {
            DB_NameValuePair pair(query.valueString(0));
            pair.value = query.valueByteArray(1);
            // A value that can't be decrypted is still entered, as empty bytes. find() then
            // returns a pointer to an empty value, not null, and number() returns nothing.
            m_values.emplace(pair.name, pair.decryptedValue());
        }
    }

    // Null when there is none.
    const QByteArray* find(QLatin1StringView name) const
    {
        // The pointer leads into the map, which doesn't change after construction, so it is good
        // for as long as this object lives.
        const auto value = m_values.find(name);
        return value == m_values.end() ? nullptr : &value->second;
    }
    std::optional<int> number(QLatin1StringView name) const
    {
        // Missing, empty and non-numeric values all end as nullopt, and so does a number too large
        // for int: "7" gives 7, "0" gives 0, "abc" and "3000000000" give nothing.
        const QByteArray* value = find(name);
        bool isNumber = false;
        const int number = value ? value->toInt(&isNumber) : 0;
        return isNumber ? std::optional(number) : std::nullopt;
    }

private:
    std::map<QString, QByteArray> m_values;
};

// An enumeration from a number that may have been written by another version.
template <typename Enum>
std::optional<Enum> enumFrom(std::optional<int> number, bool (*isValid)(int))
{
    // The check has to come before the cast, which would accept any number. Callers leave their
    // field unset on nullopt.
    return number && isValid(*number) ? std::optional(Enum(*number)) : std::nullopt;
}

// Text that isn't an int counts as 0 here, since toInt() reports no failure; whether that 0 is a
// value is then up to the enumeration's own check.
std::optional<gpb_server::ConflictResolutionType> conflictResolution(const QString& value)
{
    return enumFrom<gpb_server::ConflictResolutionType>(value.toInt(),
                                                        gpb_server::ConflictResolutionType_IsValid);
}

// Newer servers store a list, older ones a single server.
gpb_server::DjangoServerDataList imagingServers(const QByteArray& value)
{
    gpb_server::DjangoServerDataList servers;
    if (readProtobufFromByteArray(servers, value))
        return servers;
    // A failed parse can leave some fields behind. Without clearing them, the single server would
    // be added after the remains of a list.
    servers.Clear();
    // The old format becomes a list with one entry. When that fails too, the half-filled entry
    // must go, so the result is an empty list.
    if (!readProtobufFromByteArray(*servers.add_items(), value))
        servers.Clear();
    return servers;
}

// Reads four of the web application's keys. They are collected in a message of their own and
// merged only when the whole read succeeds, so a failure halfway leaves the caller's message as it
// was.
void getAutoEnrollmentAndResolutionSettings(const ZT::DatabaseConnectionPtr& connection,
                                            gpb_server::Preferences& preferences)
{
    gpb_server::Preferences found;
    const bool read = ZT::attempt(
        connection,
        [&] {
            ZT::DatabaseQuery query(connection, "SELECT key, value FROM public.ios_preferences "
                                                "WHERE key IN (?, ?, ?, ?) AND value IS NOT NULL");
            query.bindValues(QString(kAutoConflictResolutionType),
                             QString(kCommittedAutoConflictResolutionType),
                             QString(kCommittedAutoAddNewDesktopClients),
                             QString(kCommittedAutoAddNewMobileClients));
            while (query.next()) {
                const QString key = query.valueString(0);
                const QString value = query.valueString(1);
                bool isNumber = false;
                // All four keys hold numbers, the resolution types too, so this one check serves
                // every branch below. With "12" the group is 12; with "abc" the row is skipped and
                // its field stays unset.
                const quint64 group = value.toULongLong(&isNumber);
                if (!isNumber)
                    continue; // 0 would stand for the root
                // The query returns four keys and the first two branches take the groups, so
                // whatever reaches the last branch is one of the two resolution types. An unknown
                // type, or the one for "not set", leaves its field absent.
                if (key == kCommittedAutoAddNewDesktopClients)
                    found.set_committed_auto_add_new_desktop_clients(group);
                else if (key == kCommittedAutoAddNewMobileClients)
                    found.set_committed_auto_add_new_mobile_clients(group);
                else if (const auto type = conflictResolution(value);
                         type.value_or(gpb_server::kConflictResolutionNotSet) !=
                         gpb_server::kConflictResolutionNotSet) {
                    if (key == kAutoConflictResolutionType)
                        found.set_auto_conflict_resolution_type(*type);
                    else
                        found.set_committed_auto_conflict_resolution_type(*type);
                }
            }
        },
        "%1: unable to get preferences for auto enrollment and auto resolution: %2", __func__);
    // Merging overwrites only the fields that were found.
    if (read)
        preferences.MergeFrom(found);
}

void readConfigurations(const StoredValues& values, gpb_server::Preferences& preferences)
{
    // Marks the MDM configuration as present even when nothing is stored, so that the reader of
    // the message gets one with the defaults.
    preferences.mutable_mdm();
    if (const QByteArray* value = values.find(kMdmServerConfiguration))
        (void)readProtobufFromByteArray(*preferences.mutable_mdm(), *value);
    if (const QByteArray* value = values.find(kInventoryServerConfiguration))
        (void)readProtobufFromByteArray(*preferences.mutable_inventorysettings(), *value);
    // Replaced as a whole, because the bytes may be in either of two formats and imagingServers()
    // has to try both.
    if (const QByteArray* value = values.find(kImagingServerConfiguration))
        *preferences.mutable_imagingsettings() = imagingServers(*value);
    // A number that this version's enumeration doesn't know is treated like a missing one: the
    // field stays unset and reads as its default.
    if (const auto assignment = enumFrom<gpb_server::LicenseAssignmentType>(
            values.number(kDefaultLicenseDistributionModel),
            gpb_server::LicenseAssignmentType_IsValid))
        preferences.set_default_license_assignment(*assignment);
    if (const auto state = enumFrom<gpb_server::DeviceState>(values.number(kDefaultDeviceState),
                                                             gpb_server::DeviceState_IsValid))
        preferences.set_default_device_state(*state);
    // QVariant takes empty text, "0" and "false" for false and any other text for true. That fits
    // what boolText() writes, and a value that couldn't be decrypted, being empty, reads as false.
    if (const QByteArray* value = values.find(kIgnoreApnStatus))
        preferences.set_ignore_apn_status_notification(
            QVariant(QString::fromUtf8(*value)).toBool());
    if (const QByteArray* value = values.find(kIgnoreFcmStatus))
        preferences.set_ignore_fcm_status_notification(
            QVariant(QString::fromUtf8(*value)).toBool());
    if (const auto size = values.number(kUpgradeBatchSize))
        preferences.set_client_upgrade_batch_size(*size);
    if (const auto threshold = values.number(kUpgradeErrorThreshold))
        preferences.set_client_upgrade_error_threshold(*threshold);
}

// Decides what the shared secrets in both companion configurations are, whatever the stored
// configurations brought along. It must therefore run after readConfigurations(), which would
// otherwise put a stored secret back.
void fillSecrets(const ZT::DatabaseConnectionPtr& connection, bool withSecret,
                 gpb_server::Preferences& preferences)
{
    // The mutable accessors create both configurations where they are absent, so they are present
    // in the message after this even without a secret.
    if (!withSecret) {
        preferences.mutable_inventorysettings()->clear_shared_secret();
        preferences.mutable_mdm()->clear_shared_secret();
        return;
    }
    // The same token serves both servers. When it can't be read, the call is repeated without
    // secrets, which clears them. A token that is read but empty changes nothing.
    QString token;
    if (!getInvSharedSecret(connection, token))
        return fillSecrets(connection, false,
                           preferences); // what is stored may be long out of date
    if (!token.isEmpty()) {
        preferences.mutable_inventorysettings()->set_shared_secret(token.toStdString());
        preferences.mutable_mdm()->set_shared_secret(token.toStdString());
    }
}

// This table is the web application's, and nothing else that is saved depends on it.
void setAdminAutoConflictResolutionType(const ZT::DatabaseConnectionPtr& connection, int type)
{
    (void)ZT::attempt(
        connection,
        [&] {
            const QString key = kAutoConflictResolutionType;
            // Update first, insert only when no row has the key. PostgreSQL counts a matching row
            // as affected even if the value was the same already, so saving an unchanged type
            // doesn't lead to a second row.
            ZT::DatabaseQuery update(connection,
                                     "UPDATE public.ios_preferences SET value = ? WHERE key = ?");
            update.bindValues(type, key);
            update.exec();
            if (update.numRowsAffected() > 0)
                return;
            ZT::DatabaseQuery insert(
                connection, "INSERT INTO public.ios_preferences (value, key) VALUES (?, ?)");
            insert.bindValues(type, key);
            insert.exec();
        },
        "%1 failed to set preference for auto_conflict_resolution_type_key: %2", __func__);
}

// The counterpart of the QVariant conversion in readConfigurations(); other words for false, such
// as "no", would be read back as true.
QByteArray boolText(bool value)
{
    return value ? "true" : "false";
}

} // namespace

gpb_server::Preferences getPreferences(const ZT::DatabaseConnectionPtr& connection, bool withSecret)
{
    return ZT::logFailure(
        [&] {
            gpb_server::Preferences preferences;
            // Loaded before the row is looked at, because the chatbot, the deadline and the
            // notifications are taken from here even when there is no row.
            const StoredValues values(connection);
            ZT::DatabaseQuery row(
                connection, "SELECT bandwidth_limit, auto_add_new_clients, ios_add_new_device, "
                            "ldap_auth_server, extract_from_ldap_auth "
                            "FROM admin.preferences WHERE id = 1");
            // Without the row, neither the web application's keys nor the stored companion
            // configurations are used.
            if (row.next()) {
                getAutoEnrollmentAndResolutionSettings(connection, preferences);
                // 0 stands for no limit being set: the field stays absent, and updateToDB() writes
                // an absent limit as 0 again.
                if (const int limit = row.valueInt(0))
                    preferences.set_bandwidthlimit(limit);
                // NULL and 0 differ here: NULL means that no group was chosen and leaves the field
                // absent, while 0 is the root. updateToDB() keeps the difference by writing NULL
                // for an absent field.
                if (!row.isNull(1))
                    preferences.set_auto_add_new_desktop_clients(row.valueULongLong(1));
                if (!row.isNull(2))
                    preferences.set_auto_add_new_mobile_clients(row.valueULongLong(2));
                if (!row.isNull(3))
                    preferences.set_ldap_auth_server_id(row.valueLongLong(3));
                preferences.set_extract_from_ldap_auth(row.valueBool(4));
                readConfigurations(values, preferences);
            } else {
                // A server that was never configured talks to companions on its own machine.
                const auto& defaults = gpb_server::MdmServerConfiguration::default_instance();
                preferences.mutable_inventorysettings()->set_host(defaults.host());
                preferences.mutable_inventorysettings()->set_server_ssl_port(
                    defaults.admin_ssl_port());
            }
            // Has to follow readConfigurations(), since the configurations parsed there may
            // contain a secret of their own.
            fillSecrets(connection, withSecret, preferences);
            // On unless something else is stored: a missing or unreadable value counts as 1, "0"
            // and any number but 1 turn it off.
            preferences.set_enable_ai_chatbot(values.number(kEnableAiChatbot).value_or(1) == 1);
            preferences.set_booster_upgrade_deadline(
                values.number(kBoosterUpgradeDeadline).value_or(kDefaultBoosterUpgradeDeadline));
            // Incomplete, it would make the whole message unreadable for consoles.
            if (const QByteArray* value = values.find(kVppv2NotificationsStatus);
                value && !readProtobufFromByteArray(
                             *preferences.mutable_vppv2_notifications_status(), *value))
                preferences.clear_vppv2_notifications_status();
            return preferences;
        },
        "DB_Preferences::getPreferences() error while fetching prefs, reason = %1");
}

void updateToDB(const ZT::DatabaseConnectionPtr& connection,
                const gpb_server::Preferences& preferences)
{
    logMessage(kLogInfo, "[%1] begin", __func__);
    ZT::logFailure(
        [&] {
            // An empty QVariant is bound as NULL. Passing the bare id would turn an absent group
            // into 0, the root.
            const auto groupOrNull = [](bool isSet, quint64 id) {
                return isSet ? QVariant(qulonglong(id)) : QVariant();
            };
            // The 1 is the id of the only row that getPreferences() reads.
            ZT::DatabaseQuery query(connection,
                                    "SELECT admin.atomic_upsert_preferences(1, ?, ?, ?, ?, ?)");
            query.bindValues(preferences.bandwidthlimit(),
                             groupOrNull(preferences.has_auto_add_new_desktop_clients(),
                                         preferences.auto_add_new_desktop_clients()),
                             groupOrNull(preferences.has_auto_add_new_mobile_clients(),
                                         preferences.auto_add_new_mobile_clients()),
                             preferences.has_ldap_auth_server_id()
                                 ? QVariant(qlonglong(preferences.ldap_auth_server_id()))
                                 : QVariant(),
                             int(preferences.extract_from_ldap_auth()));
            query.exec();

            // Of the four keys in public.ios_preferences that getPreferences() reads, this is the
            // only one written; those for the committed state are left alone.
            setAdminAutoConflictResolutionType(connection,
                                               preferences.auto_conflict_resolution_type());

            // The type of the value picks the overload: messages are serialized first, bytes are
            // stored as they are.
            const auto store = [&](QLatin1StringView name, const auto& value) {
                setConfiguration(connection, name, value);
            };
            // An absent configuration is stored as its default instance. With no field set it
            // serializes to empty bytes, and then the check in setConfiguration() decides whether
            // the stored value is replaced.
            store(kMdmServerConfiguration, preferences.mdm());
            store(kInventoryServerConfiguration, preferences.inventorysettings());
            store(kImagingServerConfiguration, preferences.imagingsettings());
            // Digits, not boolText(), because getPreferences() reads this one as a number and
            // compares it with 1.
            store(kEnableAiChatbot, QByteArray(preferences.enable_ai_chatbot() ? "1" : "0"));
            store(kBoosterUpgradeDeadline,
                  QByteArray::number(preferences.booster_upgrade_deadline()));
            store(kDefaultLicenseDistributionModel,
                  QByteArray::number(preferences.default_license_assignment()));
            // This goes past the check for empty values in setConfiguration(), which doesn't
            // matter for a number: its text is never empty.
            setDefaultDeviceState(connection, preferences.default_device_state());
            store(kIgnoreApnStatus, boolText(preferences.ignore_apn_status_notification()));
            store(kIgnoreFcmStatus, boolText(preferences.ignore_fcm_status_notification()));
            store(kUpgradeBatchSize, QByteArray::number(preferences.client_upgrade_batch_size()));
            store(kUpgradeErrorThreshold,
                  QByteArray::number(preferences.client_upgrade_error_threshold()));
        },
        "DB_Preferences::updateToDB() failed to insert preferences record, reason = %1");
}

// Returns the configuration as stored. fillSecrets() isn't involved, so a shared secret in it is
// the stored one and not the web application's current token.
gpb_server::MdmServerConfiguration getMdmConfiguration(const ZT::DatabaseConnectionPtr& connection)
{
    gpb_server::MdmServerConfiguration configuration;
    ZT::logFailure(
        [&] { getConfiguration(connection, kMdmServerConfiguration, configuration); },
        "DB_Preferences::getMdmConfiguration() failed to get mdm configuration, reason = %1");
    return configuration;
}

bool getDefaultDeviceState(const ZT::DatabaseConnectionPtr& connection,
                           gpb_server::DeviceState& state)
{
    DB_NameValuePair pair;
    if (!ZT::logFailure([&] { return pair.getFromDB(connection, kDefaultDeviceState); },
                        "%1 failed to get configuration for %2, reason = %3", __PRETTY_FUNCTION__,
                        kDefaultDeviceState))
        return false;
    bool isNumber = false;
    // Takes the bytes as stored, without decrypting, and so relies on this name being one whose
    // value is kept readable. `state` is written only after both checks, so the caller's value
    // survives when false is returned.
    const int stored = pair.value.toInt(&isNumber);
    if (!isNumber || !gpb_server::DeviceState_IsValid(stored))
        return false;
    state = gpb_server::DeviceState(stored);
    return true;
}

void setDefaultDeviceState(const ZT::DatabaseConnectionPtr& connection,
                           gpb_server::DeviceState state)
{
    DB_NameValuePair pair(kDefaultDeviceState);
    pair.setValue(QByteArray::number(state));
    ZT::logFailure([&] { pair.upsert(connection); },
                   "%1 failed to set configuration for %2, reason = %3", __PRETTY_FUNCTION__,
                   kDefaultDeviceState);
}

// Doesn't log a failure itself as the overload below does; getMdmConfiguration() wraps the call
// for that.
void getConfiguration(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                      google::protobuf::MessageLite& message)
{
    DB_NameValuePair pair;
    if (pair.getFromDB(connection, name))
        (void)pair.parseValueInto(message);
}

// Empty bytes can mean that nothing is stored, that the stored value is empty or that it can't be
// decrypted. The caller can't tell these apart, which is why setConfiguration() looks again before
// it stores an empty value.
QByteArray getConfiguration(const ZT::DatabaseConnectionPtr& connection, const QString& name)
{
    DB_NameValuePair pair;
    return ZT::logFailure([&] { return pair.getFromDB(connection, name); }, kConfigurationFailure,
                          name)
               ? pair.decryptedValue()
               : QByteArray();
}

void setConfiguration(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                      const google::protobuf::MessageLite& message)
{
    setConfiguration(connection, name, serializeToByteArray(message));
}

void setConfiguration(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                      const QByteArray& value)
{
    ZT::logFailure(
        [&] {
            // Tested first, `value.isEmpty()` spares ordinary values the extra query. Say 80 bytes
            // are stored: if they don't decrypt, an empty value is dropped and the 80 bytes stay
            // for when the key is back; if they decrypt to "abc", the empty value replaces them.
            // When there is no row, or an empty one, the empty value is stored as well.
            if (DB_NameValuePair stored; value.isEmpty() && stored.getFromDB(connection, name) &&
                                         !stored.value.isEmpty() &&
                                         stored.decryptedValue().isEmpty())
                return;
            // The name must be set before setValue(), which goes by it to decide whether to
            // encrypt.
            DB_NameValuePair pair(name);
            pair.setValue(value);
            pair.upsert(connection);
        },
        kConfigurationFailure, name);
}

} // namespace DB_Preferences
