// The names that audit texts and metrics use for the kinds of catalogue objects.
#pragma once

#include <QtGlobal>

// "?" for a number without a name.
const char* objectTypeName(int type);
const char* permissionLevelName(quint64 level);
