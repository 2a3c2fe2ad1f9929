// The lines of an audit record that put a new value beside the one before it:
//
//     bandwidth limit: 100, previous bandwidth limit: 0
//
// What hasn't changed has no line.
#pragma once

#include <QString>

#include <string>

class QTextStream;

namespace gpb_server {
class AuditChangePacket;
class FileFolderInfo;
} // namespace gpb_server

void writePreferenceRows(const gpb_server::AuditChangePacket& audit, QTextStream& out);

// Of a file or folder. Takes from both sides the attributes that are the same or never audited.
void keepDifferingAttributes(gpb_server::FileFolderInfo& now, gpb_server::FileFolderInfo& before);
void writeAttributeRows(const gpb_server::AuditChangePacket& audit, QTextStream& out);

// The pieces of all lines. Values come out escaped.
void writeRow(QTextStream& out, const char* label, const QString& now, const QString& before);
QString auditValue(const std::string& value);
QString quotedValue(const char* label, const std::string& value); // ", name: 'lab-7'"
QString quotedUnlessEmpty(const char* label, const std::string& value);
// Apps, installers and scripts get passwords among other values, and the audit is kept for ever and
// has other readers than a fileset: what follows a name that speaks of one is left out.
QString withoutSecrets(const QString& text); // "/quiet ADMINPASSWORD=***"
// A row also where both texts are the same; the caller has escaped them.
void writePair(QTextStream& out, const char* label, const QString& now, const QString& before);
