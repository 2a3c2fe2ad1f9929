// The time as seconds, and the two ways of telling the hour.
#pragma once

#include <QDateTime>

#include <utility>

// Seconds since the epoch; an override stands for every caller of the process until it is set to 0.
qint64 currentTime();
QDateTime currentUtcDateTime(); // the same time, override included
void setCurrentTimeOverride(qint64 seconds);

// The hour from 1 to 12, and whether it is after noon.
constexpr std::pair<int, bool> to12HourClock(int hour)
{
    return {hour % 12 == 0 ? 12 : hour % 12, hour >= 12};
}
constexpr int from12HourClock(int hour, bool isAfternoon)
{
    return hour % 12 + (isAfternoon ? 12 : 0);
}

inline int minutesOfTime(const QTime& time)
{
    return time.hour() * 60 + time.minute();
}
inline QTime timeFromMinutes(int minutes)
{
    return {minutes / 60, minutes % 60};
}
