/*
 * Holds the tables that say which values a booster's preferences and status consist of, and checks
 * new preferences against the first of them. The same rows steer the conversion between MiniXML
 * and JSON, which reaches them through the two spans, so a row's name is the key in both forms.
 * Validation looks up each key's row, then tests whether it may be changed, its type and its
 * range, and stops at the first value that fails.
 */
#include "peers/booster_fields.h"

#include "runtime/text.h"

#include <cmath>

namespace {

// Each row gives name, kind, changeable, min and max; what is left out takes the defaults of
// BoosterField, so a row with two members can't be changed. A max of 0 stands for the largest
// value of the kind. The changeable rows are texts or whole numbers; validate would treat a
// changeable Utf16 or Version as a number. A preference without a row is neither read nor written.
constexpr BoosterField kPreferences[] = {
    {"boosterName", BoosterField::Text, true},
    {"boosterLocation", BoosterField::Text, true},
    {"boosterPort", BoosterField::UInt16, true, 1024, 65535},
    {"ZTServerAddr", BoosterField::Text},
    {"ZTServerPort", BoosterField::UInt16},
    {"server1Addr", BoosterField::Text, true},
    {"server1Port", BoosterField::UInt16, true},
    {"server2Addr", BoosterField::Text, true},
    {"server2Port", BoosterField::UInt16, true},
    {"server3Addr", BoosterField::Text, true},
    {"server3Port", BoosterField::UInt16, true},
    {"server4Addr", BoosterField::Text, true},
    {"server4Port", BoosterField::UInt16, true},
    {"server5Addr", BoosterField::Text, true},
    {"server5Port", BoosterField::UInt16, true},
    {"deleteUnusedFilesets", BoosterField::UInt16, true},
    {"debugLevel", BoosterField::UInt16, true},
    {"filesetCheckInterval", BoosterField::UInt32, true},
    {"disableFilesetValidation", BoosterField::UInt16},
    {"disableDownloads", BoosterField::UInt16},
    {"bandwidthMaxKBps", BoosterField::UInt32},
    {"maxConnections", BoosterField::UInt16, true},
    {"maxConfigurableConnections", BoosterField::UInt16},
    {"maxActiveDownloadsPct", BoosterField::UInt16, true, 0, 100},
    {"maxFiles", BoosterField::UInt32, true},
    {"statsInterval", BoosterField::UInt64, true},
    {"sendToInventoryInterval", BoosterField::UInt64, true},
    {"sharedPrefsLoadInterval", BoosterField::UInt64, true},
    {"sharedPrefsLoadRetryInterval", BoosterField::UInt64, true},
    {"maxBytesPendingWrite", BoosterField::UInt64, true},
    {"fileWriterBufferSize", BoosterField::UInt64, true},
    {"freeDiskSpaceLimitMB", BoosterField::UInt64, true},
    {"serverIOThreads", BoosterField::UInt32, true},
    {"serverDedicatedHighPriorityIOThreads", BoosterField::UInt32, true},
    {"numForwardThreads", BoosterField::UInt32, true},
    {"incompatConnectRecoverySecs", BoosterField::UInt64, true},
    {"maxClientSvcSessions", BoosterField::UInt32, true},
    {"connectorProbeSecs", BoosterField::UInt32, true},
    {"connectorTimeoutSecs", BoosterField::UInt32, true},
    {"connectorRetrySecs", BoosterField::UInt32, true},
    {"connectorAttempts", BoosterField::UInt32, true},
    {"connectorAttemptDelaySecs", BoosterField::UInt32, true},
};

// No row is changeable, and validateBoosterPreferences doesn't look here. The order is that in
// which writeBoosterStatus writes the fields.
constexpr BoosterField kStatus[] = {
    {"numFreeBytesOnMyRoot", BoosterField::UInt64},
    {"msvSvcActiveConnections", BoosterField::UInt64},
    {"numFilesServed", BoosterField::UInt64},
    {"httpDataTransferred", BoosterField::UInt64},
    {"httpDataCacheSize", BoosterField::UInt64},
    {"numKBServed", BoosterField::UInt64},
    {"numFilesLoaded", BoosterField::UInt64},
    {"numKBLoaded", BoosterField::UInt64},
    {"num2FilesLoaded", BoosterField::UInt64},
    {"num2KBLoaded", BoosterField::UInt64},
    {"num3FilesLoaded", BoosterField::UInt64},
    {"num3KBLoaded", BoosterField::UInt64},
    {"num4FilesLoaded", BoosterField::UInt64},
    {"num4KBLoaded", BoosterField::UInt64},
    {"num5FilesLoaded", BoosterField::UInt64},
    {"num5KBLoaded", BoosterField::UInt64},
    {"numKBRemaining", BoosterField::UInt64},
    {"numFilesRemaining", BoosterField::UInt64},
    {"boosterLaunchTime", BoosterField::UInt32},
    {"lastServerConnectTime", BoosterField::UInt32},
    {"last2ServerConnectTime", BoosterField::UInt32},
    {"last3ServerConnectTime", BoosterField::UInt32},
    {"last4ServerConnectTime", BoosterField::UInt32},
    {"last5ServerConnectTime", BoosterField::UInt32},
    {"boosterVersion", BoosterField::Version},
    {"boosterRevision", BoosterField::Utf16},
    {"numfileID", BoosterField::UInt32},
    {"serverStatus", BoosterField::UInt32},
    {"serverRejectedSslConnectionCount", BoosterField::UInt32},
};

// Doubles, because JSON numbers are compared as such. 65535, 4294967295 and 2^63 are all exact in
// a double, while 2^63 - 1 would be rounded up to 2^63.
double largest(BoosterField::Kind kind)
{
    switch (kind) {
    case BoosterField::UInt16:
        return 65535;
    case BoosterField::UInt32:
        return 4294967295;
    default:
        return 9223372036854775808.0;
    }
}

// Empty when the value may be set, otherwise the text for people. Whether the field is changeable
// comes first, so a fixed one is refused even with the value it already has.
QString validate(const BoosterField& field, const QJsonValue& value)
{
    if (!field.changeable)
        return fillText("'%1' cannot be changed through the Zephtor Server", field.name);
    if (field.kind == BoosterField::Text) {
        const QString text = value.toString();
        // toString gives an empty text for anything but a string, which would pass the search for
        // brackets; isString rules that out.
        if (value.isString() && !text.contains('<') && !text.contains('>'))
            return {};
        return fillText("'%1' must be a string without '<' or '>'", field.name);
    }
    // maxActiveDownloadsPct brings its own 100, while maxConnections has 0 here and gets 65535.
    const double max = field.max ? field.max : largest(field.kind);
    const double number = value.toDouble();
    if (value.isDouble() && number >= field.min && number <= max && std::trunc(number) == number)
        return {};
    // Format 'f' without decimals writes large limits in full, as 4294967295, and not with an
    // exponent.
    return fillText("'%1' must be an integer between %2 and %3", field.name,
                    QString::number(field.min, 'f', 0), QString::number(max, 'f', 0));
}

} // namespace

// constinit has the spans set up at compile time, so static initialisers in other files can
// already use them.
constinit const std::span<const BoosterField> boosterPreferenceFields = kPreferences;
constinit const std::span<const BoosterField> boosterStatusFields = kStatus;

QString validateBoosterPreferences(const QJsonObject& preferences)
{
    // QJsonObject goes through its keys in sorted order, which decides the error that is reported:
    // with a boosterPort of 80 and a maxFiles of -1, it is the one about boosterPort.
    for (auto entry = preferences.begin(); entry != preferences.end(); ++entry) {
        const auto field = std::ranges::find_if(
            kPreferences, [&](const BoosterField& row) { return entry.key() == row.name; });
        // Writing goes by the table, so a key without a row never gets into the booster's
        // document.
        if (field == std::end(kPreferences))
            continue;
        if (const QString error = validate(*field, entry.value()); !error.isEmpty())
            return error;
    }
    return {};
}
