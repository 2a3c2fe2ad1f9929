/*
 * Keeps the six texts in one map under the keys of a report definition. The constructor fills in
 * each key, and later inserts replace the values.
 */
#include "peers/schedule_data.h"

namespace {

constexpr QLatin1StringView kEvery("*");

} // namespace

ScheduleData::ScheduleData()
    : m_fields{{"minute", kEvery},      {"hour", kEvery},  {"day", kEvery},
               {"day_of_week", kEvery}, {"month", kEvery}, {"year", kEvery}}
{}

ScheduleData ScheduleData::fromVariantMap(const QVariantMap& schedule)
{
    ScheduleData data;
    // Overwrites the defaults that the map names; keys without a getter are kept as well.
    data.m_fields.insert(schedule);
    return data;
}

QString ScheduleData::field(const char* key) const
{
    return m_fields.value(key, QString(kEvery)).toString();
}

void ScheduleData::setField(const char* key, const QString& text)
{
    m_fields.insert(key, text.isEmpty() ? QString(kEvery) : text);
}
