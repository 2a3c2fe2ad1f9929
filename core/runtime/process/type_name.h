// The readable name of a type, for log lines.
#pragma once

#include <QString>

#include <typeinfo>

// Falls back to the compiler's own form where that can't be decoded.
QString demangledTypeName(const std::type_info& type);
