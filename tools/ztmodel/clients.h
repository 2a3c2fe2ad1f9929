// What the web application does when administrators change clients and groups there. Only the tree
// changes: devices, and the rows of what they report, follow with the next update of the model.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <QString>

void renameClient(const ZT::DatabaseConnectionPtr& connection, ucgid_t id, const QString& name);
void moveClient(const ZT::DatabaseConnectionPtr& connection, ucgid_t id, ucgid_t group); // 0: root
// With its clones and associations.
void deleteClient(const ZT::DatabaseConnectionPtr& connection, ucgid_t id);
