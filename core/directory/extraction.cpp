/*
 * Takes one directory server through a whole import and turns whatever happens into a status.
 * extractFromServer is the way in: connectTo opens the session and settles the search base,
 * extract fills an ExtractTable from the directory, and store judges by the share of vanished
 * entries whether that table is written. The order matters, since the table is made with the
 * search base and the transaction opens after the last search. Failures travel as exceptions up to
 * a handler that logs them and picks the status, for which ldapExtractionStatusText has the words.
 */
#include "directory/extraction.h"

#include "directory/directory_kinds.h"
#include "directory/extract_table.h"
#include "runtime/db/transaction.h"
#include "runtime/log.h"
#include "runtime/process/process_end.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

using Status = LDAPExtractionStatus;

namespace {

// With Ok it leaves `directory` bound and its search base settled, and extract relies on both. An
// ldap_error becomes DirectoryError, be it a refused password or a host that can't be reached.
// ConnectionFailed is left for the unreadable password and for other exceptions.
Status connectTo(LDAPConnection& directory, const DB_LDAPServer& server)
try {
    // Many directories take an empty password for an anonymous login, and show less.
    if (server.isPasswordUnreadable && !server.username.isEmpty()) {
        // A server without a user name isn't stopped here, since authenticate then sends no
        // password at all.
        logMessage(kLogWarn,
                   "LDAP server %1:%2 isn't asked, since its stored password can't be decrypted: "
                   "enter the password again, or bring back the key file that it was stored with",
                   server.host, server.port);
        return Status::ConnectionFailed;
    }
    logMessage(kLogDebug, "connecting to LDAP server %1:%2...", server.host, server.port);
    directory.init();
    logMessage(kLogDebug, "authenticating with LDAP server %1:%2...", server.host, server.port);
    directory.authenticate(server.username, server.password);
    if (directory.findRootDN().empty()) {
        logMessage(kLogWarn, "no root found for LDAP server %1:%2, skipping...", server.host,
                   server.port);
        return Status::NoRoot;
    }
    // An entry that doesn't exist throws and ends as DirectoryError; BaseNotFound stands for an
    // answer without attributes.
    const KeyValues base = directory.findBaseDN(server.base_dn);
    if (base.empty()) {
        logMessage(kLogWarn, "baseDN \"%3\" not found for LDAP server %1:%2, skipping...",
                   server.host, server.port, server.base_dn);
        return Status::BaseNotFound;
    }
    // findRootDN may already have set the first naming context as the base. Active Directory
    // replaces it with the DN as the server spells it, and keeps it when the entry shows no
    // distinguishedName. Other types take the configured text as it is.
    if (server.server_type != gpb_server::ActiveDirectory)
        directory.setSearchBase(server.base_dn);
    else if (const QString dn = firstValue(base, "distinguishedName"); !dn.isEmpty())
        directory.setSearchBase(dn);
    logMessage(kLogDebug, "connected LDAP server %1:%2", server.host, server.port);
    return Status::Ok;
} catch (const ldap_error& error) {
    logMessage(kLogWarn,
               "caught an ldap_error exception during connect or authenticate to the LDAP server "
               "%1:%2, error = %3 (extraction will be skipped)",
               server.host, server.port, error.what());
    return Status::DirectoryError;
} catch (...) {
    logMessage(kLogWarn, "failed to connect or authenticate to the LDAP server %1:%2, skipping...",
               server.host, server.port);
    return Status::ConnectionFailed;
}

// Both counts are taken before table.write(), because the margin has to be judged ahead of the
// change. A refused import still goes through the transaction, for the sake of the disappearance
// counts.
Status store(const ZT::DatabaseConnectionPtr& connection, const DirectoryKind& kind,
             ExtractTable& table, const DB_LDAPServer& server)
{
    table.reportUnknownMembers();
    table.reportLDAPOrphans();
    const qint64 orphans = table.countNewOrphans(), total = table.countExtractRecords();
    const double percentage = total ? 100.0 * double(orphans) / double(total) : 0.0;
    logMessage(kLogInfo, "orphans found: %1, total counted: %2, pcnt change: %3", orphans, total,
               percentage);
    // The products are compared without a division; `percentage` serves only the messages. With a
    // margin of 10 and a total of 200, 20 orphans pass (2000 <= 2000) and 21 are refused (2100 >
    // 2000). With a total of 0 a single orphan is enough to refuse.
    const bool isWithinMargin = orphans * 100 <= server.orphan_limit_pcnt * total;
    if (!isWithinMargin) {
        logMessage(kLogWarn,
                   "the import from LDAP server %1:%2 is refused and changes nothing: %3 of %4 "
                   "entries are gone, that is %5 %, and the safety margin is %6 %. Check the base "
                   "DN \"%7\", the server type (%8) and what \"%9\" may read. If they were really "
                   "deleted, raise the server's safety margin for the next import",
                   server.host, server.port, orphans, total, QString::number(percentage, 'f', 1),
                   server.orphan_limit_pcnt, server.base_dn, directoryKindName(kind),
                   server.username);
    }
    // This warns and no more: an empty table is still written when it is within the margin.
    if (table.isEmpty()) {
        logMessage(
            kLogWarn,
            "LDAP server %1:%2 shows no group, computer or user below \"%3\": check the base "
            "DN, the server type (%4) and what \"%5\" may read",
            server.host, server.port, server.base_dn, directoryKindName(kind), server.username);
    }

    // Declared ahead of the transaction so that it outlives it: locals are destroyed in reverse
    // order.
    const UnfinishedWork work(QStringLiteral("storing what a directory holds"));
    ZT::DatabaseTransaction transaction("LDAP DB: Extraction", connection);
    if (isWithinMargin)
        table.write();
    // Shares the transaction with the write, and runs without one too. An exception before
    // commit() skips it for both, so neither is kept alone.
    table.updateDisappearedCounts();
    transaction.commit();
    return isWithinMargin ? Status::Ok : Status::TooManyOrphans;
}

// Adds the kind of directory to the log, which the caller's handler doesn't name, and throws the
// same exception on, so that extractFromServer can turn it into DatabaseError. An ldap_error from
// a search passes through untouched.
Status extract(const ZT::DatabaseConnectionPtr& connection, const DirectoryKind& kind,
               LDAPConnection& directory, const DB_LDAPServer& server)
try {
    ExtractTable table(connection, server.id, directory.searchBase());
    extractDataUsingConnection(kind, directory, table);
    return store(connection, kind, table, server);
} catch (const ZT::DatabaseSQLException& error) {
    logMessage(kLogFatal,
               "%1::extractDataUsingConnection: error during LDAP extraction, reason = %2",
               directoryExtractionName(kind), error.what());
    throw;
}

} // namespace

QString ldapExtractionStatusText(Status status)
{
    // There is no default branch, so a compiler can warn when a new status lacks its text. A
    // stored number that matches no status falls through to the empty string.
    switch (status) {
    case Status::NotAvailable:
        return QObject::tr("Status not available yet");
    case Status::Ok:
        return QObject::tr("OK");
    case Status::NoRoot:
        return QObject::tr(
            "No root found for LDAP server, please check network and/or LDAP configuration");
    case Status::BaseNotFound:
        return QObject::tr("Base DN not found");
    case Status::DirectoryError:
        return QObject::tr("LDAP Exception during extraction, please check ztldap.log");
    case Status::ConnectionFailed:
        return QObject::tr("Connection to LDAP Server failed, please check ztldap.log");
    case Status::UnknownServerType:
        return QObject::tr("Could not create LDAP Extractor");
    case Status::DatabaseError:
        return QObject::tr("DB Exception during extraction, please check ztldap.log");
    case Status::OtherError:
        return QObject::tr("Generic Exception during extraction, please check ztldap.log");
    case Status::TooManyOrphans:
        return QObject::tr("A large number of LDAP deletions was detected - import results were "
                           "not committed to the DB, please check ztldap.log");
    }
    return {};
}

// When a handler runs, `directory` has already gone out of scope, and its session with it.
// ldap_error has to be caught ahead of std::exception, its base, or it would end as OtherError.
Status extractFromServer(const ZT::DatabaseConnectionPtr& connection, const DB_LDAPServer& server,
                         LDAPTimeouts timeouts)
try {
    logMessage(kLogDebug, "creating connection to LDAP server %1:%2...", server.host, server.port);
    LDAPConnection directory(server, timeouts);
    if (const Status status = connectTo(directory, server); status != Status::Ok)
        return status;
    // Looked up after connecting, so a server that can't be reached reports that first, even if
    // its type is unknown too.
    const DirectoryKind* const kind = directoryKind(server.server_type);
    if (!kind) {
        logMessage(kLogWarn, "LDAP server %1:%2 is of the type %3, which isn't known", server.host,
                   server.port, server.server_type);
        return Status::UnknownServerType;
    }
    return extract(connection, *kind, directory, server);
} catch (const ldap_error& error) {
    logMessage(kLogFatal, "LDAP extraction failed with ldap_error: %1", error.what());
    return Status::DirectoryError;
} catch (const ZT::DatabaseSQLException& error) {
    logMessage(kLogFatal, "LDAP extraction failed with a DB error: %1", error.what());
    return Status::DatabaseError;
} catch (const std::exception& error) {
    logMessage(kLogFatal, "LDAP extraction failed with exception: %1", error.what());
    return Status::OtherError;
} catch (...) {
    logMessage(kLogFatal, "caught general exception when extracting");
    return Status::OtherError;
}
