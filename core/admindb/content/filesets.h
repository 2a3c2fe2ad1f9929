// The filesets and their revisions.
#pragma once

#include "runtime/db/connection.h"

#include <unordered_map>

using NamesById = std::unordered_map<quint32, QString>;

NamesById dbFilesetsGetNameHash(const ZT::DatabaseConnectionPtr& connection);
NamesById dbFilesetsGetRevisionNameHash(const ZT::DatabaseConnectionPtr& connection);
