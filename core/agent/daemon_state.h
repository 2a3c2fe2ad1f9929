// Two values that the parts of a device's daemon share. Any thread may read and set them.
#pragma once

#include "runtime/snapshot.h"

#include <QString>

#include <atomic>

namespace daemon_state {

inline std::atomic<bool> isConnectionPermitted{false};
inline Snapshot<QString> text;

} // namespace daemon_state
