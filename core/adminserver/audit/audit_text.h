// The text of a change's audit record: a header, and a line for each detail.
//
//     Request id: ZTS_SERVER_LOCK_UNLOCK_CLIENT, name: 'lock/unlock client', owner …, result: 0
//         id: 1004, name: 'lab-7', locked: 1
//
// Programs read these files: the text stays as it is, its unclosed quotes too.
#pragma once

#include "adminserver/audit/audit_file.h"

namespace gpb_server {
class AuditChangePacket;
}

QString changeRecordText(const gpb_server::AuditChangePacket& audit);
bool writeChangeRecord(ZT::AuditFileWriter& writer, const AuditContext& context,
                       const gpb_server::AuditChangePacket& audit);
