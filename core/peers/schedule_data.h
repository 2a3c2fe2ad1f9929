// When a report is due, as six texts in the manner of a crontab: "*" stands for every value.
#pragma once

#include <QMetaType>
#include <QVariant>

class ScheduleData {
public:
    ScheduleData();
    // The schedule of a report definition; what it doesn't name stays "*".
    static ScheduleData fromVariantMap(const QVariantMap& schedule);

    QString minute() const { return field("minute"); }
    QString hour() const { return field("hour"); }
    QString day() const { return field("day"); }
    QString dayOfWeek() const { return field("day_of_week"); }
    QString month() const { return field("month"); }
    QString year() const { return field("year"); }

    // An empty text stands for every value too.
    void setMinute(const QString& minute) { setField("minute", minute); }
    void setHour(const QString& hour) { setField("hour", hour); }
    void setDay(const QString& day) { setField("day", day); }
    void setDayOfWeek(const QString& dayOfWeek) { setField("day_of_week", dayOfWeek); }
    void setMonth(const QString& month) { setField("month", month); }
    void setYear(const QString& year) { setField("year", year); }

private:
    QString field(const char* key) const;
    void setField(const char* key, const QString& text);

    QVariantMap m_fields;
};
Q_DECLARE_METATYPE(ScheduleData)
