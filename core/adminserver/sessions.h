// The administrators who are logged on, by the SHA-256 hash of their session's key.
//
// The auth service alone knows which sessions there are and what they may do. A session enters here
// with its console's logon, or when the service announces it, and goes with its end there. Any
// thread may call everything here; readers get copies.
#pragma once

#include "adminserver/audit_file.h"

#include <QHostAddress>
#include <QSet>
#include <QVariantMap>

struct AdminRecord {
    QString sessionKeyHash; // empty: no session
    QHostAddress address;   // of the console; null until it has logged on
    QString userName;
    bool imagingUser = false;
    QSet<quint32> userIds;
    QSet<QString> permissions;

    bool isEmpty() const { return sessionKeyHash.isEmpty(); }
    bool mayUse(QLatin1StringView permissionKey) const
    {
        return permissions.contains(permissionKey);
    }
};

// Lower-case hexadecimal SHA-256 of the text's UTF-8 bytes.
QByteArray sha256Hex(const QString& text);

int adminRecordCount();
// Empty when the hash is unknown.
AdminRecord getAdminRecord(const QString& sessionKeyHash);
bool hasAdminRecord(const QString& sessionKey);
// Replaces a record with the same hash.
void addAdminRecord(const AdminRecord& record);
bool removeAdminRecord(const QString& sessionKeyHash);

// Takes what the auth service says of a session; the address stays.
void loadAdminRecord(AdminRecord& record, const QVariantMap& answer);

// A console's logon: asks the auth service, and stores the session when there is one. Waits.
[[nodiscard]] bool validateAdminSession(const QString& sessionKey, const QHostAddress& address,
                                        AdminRecord& record);

// These ask the auth service as well: for a session that it has announced, and for all that are
// known here. A session that the service refuses is logged off; while nobody answers, all stay as
// they are.
void refreshAdminRecord(const QString& sessionKeyHash);
void refreshAdminRecords();

// The end of a session: leaves an audit line, has the web application drop what the session still
// holds there, and removes the record. Does nothing for an unknown hash.
void forceAdminLogoff(const QString& sessionKeyHash);

// Reads the server's own token for the companion services anew and gives it to their clients.
// False when it can't be read; the clients then keep theirs.
bool renewOwnToken();

// Audit lines that don't name the session.
void auditRequestLine(const AuditContext& context, const QString& message);
void auditLogoff(const AdminRecord& record);
void auditUnknownSession(const AuditContext& context);
