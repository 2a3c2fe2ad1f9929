// The readable trail of what administrators do: a file a day, never shortened by the system.
//
//     2025-03-01 14:07:31.042 [P:812] <ip:10.0.0.7> user:anna, session hash: 3f0c… - user logged
//     out
//
// A record may go on over more lines, which start with a tab. Nothing that comes from outside can
// begin a line of its own.
#pragma once

#include <QDate>
#include <QFile>
#include <QHostAddress>
#include <QList>
#include <QString>

#include <mutex>

// Who did what an audit line is about.
struct AuditContext {
    QString userName;
    QHostAddress address;
    QString sessionKeyHash;
};

// Makes line breaks and other control characters visible. For every value that goes into a message:
// the message's own line breaks can't be told from those of a value any more.
QString escapeForAudit(const QString& value);

namespace ZT {

class AuditFileManager {
public:
    AuditFileManager(const QString& folder, const QString& prefix);
    virtual ~AuditFileManager() = default;

    QString auditFileName(const QDate& day) const;
    QByteArray readAuditFile(const QDate& day, bool* exists = nullptr) const;
    QList<QDate> auditFileDates() const; // the days that have a file, in order

    // Adds a whole record to the day's file, or nothing. False after a line in the log.
    [[nodiscard]] bool append(const QDate& day, const QByteArray& record);

private:
    bool open(const QString& name);

    const QString m_folder;
    const QString m_prefix;
    std::mutex m_mutex; // of the file: which one it is, and one record at a time
    QFile m_file;
};

// The process has one; any thread may write. The answer to an administrator doesn't depend on the
// trail: callers may ignore that a record couldn't be written, the log tells.
class AuditFileWriter : private AuditFileManager {
public:
    static AuditFileWriter& instance();
    // Marks the start of a process.
    explicit AuditFileWriter(const QString& folder);

    using AuditFileManager::auditFileDates;
    using AuditFileManager::readAuditFile;

    bool writeLine(const QString& user, const QHostAddress& address, const QString& message,
                   const QString& sessionKeyHash = {});
    bool writeRecord(const AuditContext& context, const QString& message);

    // These don't name the session.
    bool auditRequestLine(const AuditContext& context, const QString& message);
    bool auditLogoff(const QString& user, const QHostAddress& address);
    bool auditUnknownSession(const AuditContext& context);
    // Without a name it is about all directory servers.
    bool auditLdapExtractionScheduled(const AuditContext& context, qint64 serverId,
                                      const QString& serverName);
};

} // namespace ZT
