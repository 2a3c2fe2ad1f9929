/*
 * Runs one-off jobs on the admin database, the stored proxy settings and the schema service. A job
 * opens the database first, or right after checking its arguments, and gives up with kFailed on a
 * null connection, before it has changed anything. What a job finds goes out as log lines, and the
 * return value tells only whether it got through. Two jobs touch the proxy settings and differ
 * when the current key doesn't open them: repair leaves them alone, while renewDatabaseKey tries
 * the old key or, if none was named, empties them.
 */
#include "maintenance.h"

#include "admindb/clients/client_rows.h"
#include "admindb/clients/client_updates.h"
#include "admindb/content/fileset_tree.h"
#include "admindb/content/filesets.h"
#include "admindb/content/folder_repair.h"
#include "admindb/directories/directory_servers.h"
#include "admindb/groups/smart_filter.h"
#include "admindb/settings/app_token.h"
#include "admindb/settings/name_value_pair.h"
#include "admindb/settings/preferences.h"
#include "adminserver/model_revert.h"
#include "filesets/store/crc_reset.h"
#include "rest/clients.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/transaction.h"
#include "runtime/log.h"
#include "runtime/paths.h"
#include "smartgroups/rules/definition.h"
#include "transport/proxy_settings.h"

#include <map>

namespace maintenance {

namespace {

using Connection = ZT::DatabaseConnectionPtr;

constexpr int kDone = 0;
constexpr int kFailed = 1;

// Null, with the reason in the log, when the database can't be opened.
Connection openDatabase()
try {
    // A result other than 0 ends in the same null as an exception, so callers have one thing to
    // test.
    if (ZT::DatabaseMgr::openAdminDatabaseAtStartup() != 0)
        return {};
    return ZT::DatabaseMgr::getConnection();
} catch (const ZT::DatabaseMgrException& error) {
    logMessage(kLogFatal, "%1", error.what());
    return {};
}

// Gives no value, rather than 0, for empty text, letters, a minus sign or a number above
// 4294967295, so callers can tell a real 0 from a slip.
std::optional<quint32> numberIn(const QString& text)
{
    bool isNumber = false;
    const quint32 number = text.toUInt(&isNumber);
    return isNumber ? std::optional(number) : std::nullopt;
}

// Without a wanted ID every filter is listed. That is also what happens when the option's value
// isn't a number, as numberIn then gives none. An ID that no filter has prints nothing and still
// ends with kDone.
int listSmartFilters(std::optional<quint32> wantedId, bool ofServer)
{
    const Connection connection = openDatabase();
    if (!connection)
        return kFailed;
    for (const DB_SmartFilter& filter : DB_SmartFilter::getAll(connection, ofServer)) {
        if (wantedId && filter.id != *wantedId)
            continue;
        const RulePtr rule = deserializeSmartGroupDefinition(filter.filter_data);
        // A definition that yields no rule is still listed, with an empty description, so that its
        // ID shows up.
        logInFull(kLogInfo, fillText("Filter ID: %1, description: %2", filter.id,
                                     rule ? rule->toString() : QString()));
    }
    return kDone;
}

// Old installations hold the list unencrypted.
bool reencryptProxySettings()
{
    // Settings that the current key opens need no work, so a repeated repair doesn't write them
    // again.
    if (readProxyAuthentications(symmetricKeyFilePath()))
        return true;
    if (const auto plain = readProxyAuthentications(std::nullopt))
        return storeProxyConfig(*plain);
    logMessage(kLogFatal, "Failed to decrypt proxy settings, the current key doesn't open them. "
                          "Leaving them as they are.");
    // Unreadable settings don't fail the repair; only a store that goes wrong does.
    return true;
}

// The current key is tried first, so a second run after a successful one changes nothing, even if
// it names the old key again.
bool renewProxySettingsKey(const QString& oldKeyFile)
{
    if (readProxyAuthentications(symmetricKeyFilePath()))
        return true;
    if (oldKeyFile.isEmpty()) {
        logMessage(kLogFatal,
                   "Failed to decrypt proxy settings, the current key doesn't open them. "
                   "Resetting them.");
        // Stores an empty list: with no old key to try, the saved proxy logins are given up for
        // good.
        return storeProxyConfig({});
    }
    if (const auto list = readProxyAuthentications(oldKeyFile))
        return storeProxyConfig(*list);
    logMessage(kLogFatal, "Failed to renew proxy settings, neither key opens them");
    // Nothing has been written here, so the command can be repeated with the right key file.
    return false;
}

// The token lies under the same key, but its table is the web application's to write.
void warnOfUnreadableToken(const Connection& connection)
{
    // Only a warning: the exit code of the renewal doesn't depend on the token.
    if (QString token; !getInvSharedSecret(connection, token))
        logMessage(kLogWarn, "The current key doesn't open the web application's token. Until the "
                             "web application has renewed it, it will refuse the servers.");
}

} // namespace

int resetFileCrcs(const Call&)
{
    const Connection connection = openDatabase();
    if (!connection)
        return kFailed;
    dbFilesResetAllFileCRCValues(connection);
    return kDone;
}

int repair(const Call&)
{
    const Connection connection = openDatabase();
    if (!connection)
        return kFailed;
    logMessage(kLogInfo, "Checking for duplicate folders with the same parentID");
    // The result is kept for the end instead of returning at once, so a failure here doesn't keep
    // the later steps from running.
    const bool hasFolders = dbFoldersFindBadFolderAndFix(connection);
    logMessage(kLogInfo, "finished checking for duplicate folders with the same parentID");

    logMessage(kLogInfo, "Purge Admin permission table");
    dbObjectsPurgeAdminPermissions(connection);
    logMessage(kLogInfo, "finished purging Admin permission table");

    logMessage(kLogInfo, "Updating proxy settings.");
    const bool hasProxySettings = reencryptProxySettings();
    logMessage(kLogInfo, "finished updating proxy settings.");

    logMessage(kLogInfo, "Updating settings name value pairs.");
    DB_NameValuePair::encryptUnencryptedRows(connection);
    logMessage(kLogInfo, "finished settings name value pairs.");
    return hasFolders && hasProxySettings ? kDone : kFailed;
}

int printAdminFilters(const Call& call)
{
    return listSmartFilters(numberIn(call.value), false);
}

int printServerFilters(const Call& call)
{
    return listSmartFilters(numberIn(call.value), true);
}

int restoreModel(const Call& call)
{
    const std::optional<quint32> model = numberIn(call.value);
    // The revert takes an int, so the upper bound keeps the cast below from changing the number:
    // 2147483647 passes, while 2147483648 fits a quint32 but is refused.
    if (!model || *model > quint32(std::numeric_limits<int>::max())) {
        logMessage(kLogFatal, "-restore needs a version number to restore to");
        return kFailed;
    }
    SchemaRestClient& schema = SchemaRestClient::instance();
    // The connection's scope ends with this if statement, so nothing here still holds it when the
    // thread's connection is released below.
    if (const Connection connection = openDatabase())
        schema.configureFromPreferences(DB_Preferences::getPreferences(connection, true), false);
    else
        return kFailed;
    ZT::DatabaseMgr::releaseThreadConnection(); // the revert may take hours

    logMessage(kLogInfo, "Restoring committed model %1", *model);
    noteModelRevert(); // for the admin server; now, should this process be ended,
    // The whole command line is searched for -force, so it may stand before or after -restore.
    const NetworkReply reply = schema.revertToModel(int(*model), call.arguments.contains("-force"));
    noteModelRevert(); // and again, should the first have been taken before the revert began
    if (reply.failed()) {
        logMessage(kLogFatal, "Error while restore model number %1: %2", *model, reply.toString());
        return kFailed;
    }
    logMessage(kLogInfo, "Successfully restored committed model %1", *model);
    return kDone;
}

int resetInventory(const Call&)
{
    logMessage(kLogInfo, "Resetting Inventory flag...");
    const Connection connection = openDatabase();
    if (!connection)
        return kFailed;
    dbUsersResetInventoryFlag(connection);
    logMessage(kLogInfo, "Inventory flag reset for all clients");
    return kDone;
}

int printClientIdentifiers(const Call&)
{
    logMessage(kLogInfo, "Client Unique Identifier issue report...");
    const Connection connection = openDatabase();
    if (!connection)
        return kFailed;
    for (const QString& line : dbUsersIdentifierReport(connection))
        logMessage(kLogInfo, "%1", line);
    return kDone;
}

int printIosProperties(const Call&)
{
    const Connection connection = openDatabase();
    if (!connection)
        return kFailed;
    // Sorted by fileset ID, so the listing has the same order in each run.
    std::map<quint32, DB_Fileset> apps;
    for (auto& [id, fileset] : dbFilesetsGetAllItems(connection)) {
        if (fileset.subType == ItemType::ITunesFileset)
            apps.emplace(id, std::move(fileset));
    }
    for (const auto& [id, app] : apps) {
        // An app without a default revision is still printed, with an empty property list.
        const DB_FilesetRevision* revision = app.defaultRevision();
        logInFull(kLogInfo,
                  fillText("Fileset ID: %1, name: %2, comment: %3\nProperties: '%4'", id, app.name,
                           app.comment,
                           variantToPlistXml(revision ? revision->properties : PropertyMap())));
    }
    return kDone;
}

// The try block spans the whole function, so an exception from any step, the database as well as
// the proxy settings, ends as kFailed with a log line.
int renewDatabaseKey(const Call& call)
try {
    // The last -oldkey counts. When nothing follows it, value() gives an empty string instead of
    // reading past the end: with the option at index 1 of two arguments, value(2) is empty and the
    // check below refuses the call.
    const qsizetype option = call.arguments.lastIndexOf("-oldkey");
    const QString oldKeyFile = option < 0 ? QString() : call.arguments.value(option + 1);
    // Taken for no old key at all, this slip would give up every secret.
    if (option >= 0 && oldKeyFile.isEmpty()) {
        logMessage(kLogFatal, "-oldkey needs the path of the old key file");
        return kFailed;
    }
    const Connection connection = openDatabase();
    if (!connection)
        return kFailed;
    ZT::DatabaseTransaction transaction(QStringLiteral("renew the database key"), connection);
    const bool hasValues = DB_NameValuePair::upgradeEncryptedRows(connection, oldKeyFile);
    const bool hasPasswords = DB_LDAPServer::renewPasswords(connection, oldKeyFile);
    // Committed even if one of the two calls returned false: what could be renewed is kept, and
    // the exit code reports the rest.
    transaction.commit();
    warnOfUnreadableToken(connection);
    // The proxy settings must stay first in this chain. && stops at the first false, so behind
    // hasValues or hasPasswords they would be skipped whenever a database value couldn't be
    // renewed.
    return renewProxySettingsKey(oldKeyFile) && hasValues && hasPasswords ? kDone : kFailed;
} catch (const std::exception& error) {
    logMessage(kLogFatal, "Failed to renew proxy settings, %1", error.what());
    return kFailed;
}

} // namespace maintenance
