// The audit trail of what administrators do: one file a day in the audit folder, one line a record.
#pragma once

#include <QDate>
#include <QHostAddress>
#include <QString>

// Who did what an audit line is about.
struct AuditContext {
    QString userName;
    QHostAddress address;
    QString sessionKeyHash;
};

namespace ZT {

// Any thread may write.
class AuditFileWriter {
public:
    // The first call of the process leaves a line that says so.
    static AuditFileWriter& instance();

    // False, with a line in the log, when the record couldn't be written.
    bool writeLine(const QString& user, const QHostAddress& address, const QString& message,
                   const QString& sessionKeyHash = {});
    bool writeRecord(const AuditContext& context, const QString& message)
    {
        return writeLine(context.userName, context.address, message, context.sessionKeyHash);
    }
};

} // namespace ZT
