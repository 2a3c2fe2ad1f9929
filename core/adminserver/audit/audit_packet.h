// Adds to the ids of a change packet the names that people know them by.
#pragma once

#include "runtime/db/connection.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

// `owner` is the administrator who made the change. The number of statements doesn't depend on the
// length of the packet's lists; they run outside any transaction. One that fails costs its names,
// and so does a null connection.
gpb_server::AuditChangePacket makeAuditPacket(const ZT::DatabaseConnectionPtr& connection,
                                              gpb_server::ChangePacket packet,
                                              const QString& owner);
