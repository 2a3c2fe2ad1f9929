/*
 * Appends audit records to one text file per day and reads those files back. The audit methods end
 * in writeLine, which builds the line from time, process, address, user and session and passes it
 * to append. Under the mutex, append makes sure the right day's file is open and then writes the
 * record whole or cuts the file back. The open file is what threads share; the reading methods use
 * only the constant folder and prefix and take no lock.
 */
#include "adminserver/audit/audit_file.h"

#include "runtime/host/files.h"
#include "runtime/log_throttle.h"
#include "runtime/paths.h"
#include "runtime/text/control_characters.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QDir>

namespace {

// Year first, so that the order of file names is the order of days; auditFileDates relies on it.
constexpr QLatin1StringView kDayFormat("yyyyMMdd");
// Has to match the length of what kDayFormat produces.
constexpr qsizetype kDayLength = 8;

} // namespace

QString escapeForAudit(const QString& value)
{
    return escapeControlCharacters(value);
}

namespace ZT {

AuditFileManager::AuditFileManager(const QString& folder, const QString& prefix)
    : m_folder(folder), m_prefix(prefix)
{}

QString AuditFileManager::auditFileName(const QDate& day) const
{
    return QDir(m_folder).filePath(fillText("%1-%2.txt", m_prefix, day.toString(kDayFormat)));
}

QByteArray AuditFileManager::readAuditFile(const QDate& day, bool* exists) const
{
    return readFileContents(auditFileName(day), exists);
}

QList<QDate> AuditFileManager::auditFileDates() const
{
    QList<QDate> days;
    for (const QString& name : QDir(m_folder).entryList(QDir::Files, QDir::Name)) {
        // With the prefix "ztaaudit", "ztaaudit-20250301.txt" is cut at 9, past the dash, which
        // leaves "20250301".
        const QDate day = QDate::fromString(name.mid(m_prefix.size() + 1, kDayLength), kDayFormat);
        // Building the name again from the day rejects what merely looks similar:
        // "ztaaudit-20250301.txt.bak" gives a valid date too, but isn't the name of that day's
        // file.
        if (day.isValid() && QDir(m_folder).filePath(name) == auditFileName(day))
            days.append(day);
    }
    return days;
}

bool AuditFileManager::append(const QDate& day, const QByteArray& record)
{
    const QString name = auditFileName(day);
    const std::lock_guard lock(m_mutex);
    // An operator may have moved the file away: the record would vanish with it.
    const bool isCurrent = m_file.isOpen() && m_file.fileName() == name && m_file.exists();
    if (!isCurrent && !open(name))
        return false;
    // Taken before writing, as the point to cut back to if only part of the record gets out.
    const qint64 size = m_file.size();
    if (m_file.write(record) == record.size())
        return true;
    // Logged before the clean-up, because resize() and close() may replace the error text.
    logMessage(kLogFatal, "AuditFileManager could not write to file %1: %2", name,
               m_file.errorString());
    // Half a line would run into the next record.
    m_file.resize(size);
    // With the file closed, the next record opens it afresh instead of going on with a handle that
    // has failed.
    m_file.close();
    return false;
}

bool AuditFileManager::open(const QString& name)
{
    // Called with m_mutex held. The name of a QFile may only be changed while it is closed.
    m_file.close();
    m_file.setFileName(name);
    // Unbuffered: what has been written is in the file, or the write has failed.
    if (m_file.open(QIODevice::ReadWrite | QIODevice::Append | QIODevice::Unbuffered))
        return true;
    logMessage(kLogFatal, "AuditFileManager could not open file %1: %2", name,
               m_file.errorString());
    return false;
}

AuditFileWriter& AuditFileWriter::instance()
{
    // Created on first use, once even if several threads arrive together; the start lines are
    // written at that moment.
    static AuditFileWriter writer(serverPaths().auditFolder);
    return writer;
}

AuditFileWriter::AuditFileWriter(const QString& folder)
    : AuditFileManager(folder, QStringLiteral("ztaaudit"))
{
    const QString user = QStringLiteral("audit system");
    writeLine(user, QHostAddress(QHostAddress::LocalHost), QString(85, QLatin1Char('=')));
    writeLine(user, QHostAddress(QHostAddress::LocalHost),
              QStringLiteral("audit system has been started"));
}

bool AuditFileWriter::writeLine(const QString& user, const QHostAddress& address,
                                const QString& message, const QString& sessionKeyHash)
{
    // Read once, so that the date in the line and the day of the file agree even when midnight
    // passes in between.
    const QDateTime now = QDateTime::currentDateTime();
    const QString line = fillText(
        "%1 %2 [P:%3] <ip:%4> user:%5, session hash: %6 - %7\r\n", now.date().toString(Qt::ISODate),
        now.time().toString(QStringLiteral("hh:mm:ss.zzz")), QCoreApplication::applicationPid(),
        address.toString(), escapeForAudit(user),
        sessionKeyHash.isEmpty() ? QStringLiteral("<unknown>") : escapeForAudit(sessionKeyHash),
        escapeControlCharacters(message, true));
    return append(now.date(), line.toUtf8());
}

bool AuditFileWriter::writeRecord(const AuditContext& context, const QString& message)
{
    return writeLine(context.userName, context.address, message, context.sessionKeyHash);
}

bool AuditFileWriter::auditRequestLine(const AuditContext& context, const QString& message)
{
    // Without a hash the line says "<unknown>" in its place.
    return writeLine(context.userName, context.address, message);
}

bool AuditFileWriter::auditLogoff(const QString& user, const QHostAddress& address)
{
    return writeLine(user, address, QStringLiteral("user logged out"));
}

bool AuditFileWriter::auditUnknownSession(const AuditContext& context)
{
    // Static, so that all callers share one limit.
    static LogThrottle throttle; // anybody can send these, until the disk is full
    const auto text = throttle.admit(QStringLiteral("unknown session request received"));
    // A line held back by the throttle counts as success; false means only that writing failed.
    return !text || writeLine(QStringLiteral("unknown"), context.address, *text);
}

bool AuditFileWriter::auditLdapExtractionScheduled(const AuditContext& context, qint64 serverId,
                                                   const QString& serverName)
{
    return auditRequestLine(context,
                            serverName.isEmpty()
                                ? QStringLiteral("LDAP extraction scheduled for all servers")
                                : fillText("LDAP extraction scheduled for server '%1' (ID: %2)",
                                           escapeForAudit(serverName), serverId));
}

} // namespace ZT
