/*
 * Tells the time in whole seconds, from the system clock or a process-wide override, where 0 means
 * none.
 */
#include "runtime/clock.h"

#include <atomic>

namespace {
std::atomic<qint64> overrideSeconds{0};
}

qint64 currentTime()
{
    const qint64 seconds = overrideSeconds;
    return seconds ? seconds : QDateTime::currentSecsSinceEpoch();
}

QDateTime currentUtcDateTime()
{
    return QDateTime::fromSecsSinceEpoch(currentTime(), Qt::UTC);
}

void setCurrentTimeOverride(qint64 seconds)
{
    overrideSeconds = seconds;
}
