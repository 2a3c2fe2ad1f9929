#pragma once

#include <QtGlobal>

// Identifies a client, user, group or smart-group entry of the user-clone-group table; 0 is none.
using ucgid_t = quint64;
