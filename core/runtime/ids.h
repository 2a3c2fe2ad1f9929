#pragma once

#include <QtGlobal>

#include <unordered_set>

// Identifies a client, user, group or smart-group entry of the user-clone-group table; 0 is none.
using ucgid_t = quint64;

// Ids of files, folders, filesets and the like, which are 32 bits wide.
using IDSet = std::unordered_set<quint32>;
