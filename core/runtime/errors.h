// Exceptions whose texts are filled as those of the log:
//
//     throw runtimeError("Cannot open %1", path);
#pragma once

#include "runtime/text.h"

#include <stdexcept>

template <typename... Values>
std::logic_error logicError(const char* pattern, const Values&... values)
{
    return std::logic_error(fillText(pattern, values...).toStdString());
}

template <typename... Values>
std::runtime_error runtimeError(const char* pattern, const Values&... values)
{
    return std::runtime_error(fillText(pattern, values...).toStdString());
}
