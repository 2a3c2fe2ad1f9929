// The lines of an audit record on a fileset's properties; see audit_rows.h.
#pragma once

class QTextStream;

namespace gpb_server {
class AuditChangePacket;
}

// Only the payloads of ZTS_SET_FILESET_PROPERTIES are property lists. One that can't be read counts
// as empty.
void writeFilesetPropertyRows(const gpb_server::AuditChangePacket& audit, QTextStream& out);
