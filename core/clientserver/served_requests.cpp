/*
 * Adds up completed transfers under one mutex, so that a reader's copy holds a count and a size
 * that belong together.
 */
#include "clientserver/served_requests.h"

#include <mutex>

namespace {

std::mutex mutex;
ServedRequests served;

} // namespace

void countServedRequest(quint64 bytes)
{
    const std::lock_guard lock(mutex);
    ++served.count;
    served.kilobytes += bytes / 1024;
}

ServedRequests servedRequests()
{
    const std::lock_guard lock(mutex);
    return served;
}
