// The administrators who are logged on, by the SHA-256 hash of their session's key.
//
// The auth service alone knows which sessions there are and what they may do. A session enters here
// with its console's logon, or when the service announces it, and goes with its end there. Readers
// get copies, on any thread.
#pragma once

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
    bool mayUse(QLatin1StringView permission) const { return permissions.contains(permission); }
};

// Lower-case hexadecimal SHA-256 of the text's UTF-8 bytes.
QByteArray sha256Hex(const QString& text);

int adminRecordCount();
// Empty when the hash is unknown.
AdminRecord getAdminRecord(const QString& sessionKeyHash);
bool hasAdminRecord(const QString& sessionKey);
// Replaces a record with the same hash.
void addAdminRecord(const AdminRecord& record);
// False when there was none.
bool removeAdminRecord(const QString& sessionKeyHash);

// Takes over what the auth service says of a session; hash and address stay.
void loadAdminRecord(AdminRecord& record, const QVariantMap& answer);

// A session that the service has announced. One background task asks about them, one after the
// other: anybody on the message bus can announce as many as they like.
void refreshAdminRecordSoon(const QString& sessionKeyHash);

// These ask the auth service and wait for its answer: not for the main thread.

// A console logs on. True when there is such a session; it is then known here, and in `record`.
[[nodiscard]] bool validateAdminSession(const QString& sessionKey, const QHostAddress& address,
                                        AdminRecord& record);
// All that are known here. One that the service refuses is logged off. False when it can't be
// reached: then the others stay as they are.
[[nodiscard]] bool refreshAdminRecords();

// The end of a session: leaves an audit line, has the web application drop what the session still
// holds there, and removes the record. Does nothing for an unknown hash. Called on the main thread.
void forceAdminLogoff(const QString& sessionKeyHash);

// Has the web application drop the locks of sessions that nobody will end any more. In the
// background, and again until it has succeeded. Any thread may call.
void removeLocksOfEndedSessions();
