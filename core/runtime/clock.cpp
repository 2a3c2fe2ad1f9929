#include "runtime/clock.h"

#include <QDateTime>

#include <atomic>

namespace {
std::atomic<qint64> overrideSeconds{0};
}

qint64 currentTime()
{
    const qint64 seconds = overrideSeconds;
    return seconds ? seconds : QDateTime::currentSecsSinceEpoch();
}

void setCurrentTimeOverride(qint64 seconds)
{
    overrideSeconds = seconds;
}
