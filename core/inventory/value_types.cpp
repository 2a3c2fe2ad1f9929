/*
 * Writes byte sizes, frequencies and timespans as translated texts with units. Sizes and
 * frequencies share scaledText(), which divides by a step until the number suits its unit;
 * timespans are split into days, hours and minutes instead. registerInventoryValueTypes() makes
 * these texts available to QVariant, so it has to run before variants of these types are
 * converted. The unit words and the locale are kept from their first use on.
 */
#include "inventory/value_types.h"

#include <QCoreApplication>
#include <QLocale>

#include <array>

namespace {

using UnitTexts = std::array<QString, 5>;

// The context is fixed, so translations of the units must be filed under "QObject".
QString unitText(const char* text, const char* disambiguation = nullptr)
{
    return QCoreApplication::translate("QObject", text, disambiguation);
}

// With one decimal unless it is 0. The unit is chosen before the number is rounded, so the largest
// kilobytes read "1024 kB".
QString scaledText(quint64 value, double step, const UnitTexts& units)
{
    // Qt's system locale groups digits even where the system's own C locale doesn't.
    static const QLocale locale =
        QLocale::system().language() == QLocale::C ? QLocale::c() : QLocale::system();
    double scaled = double(value);
    std::size_t unit = 0;
    // With a step of 1024, 1536 is divided once and gives "1.5 kB". The second condition stops at
    // the last unit, however large the number: 1024 terabytes stay "1024 TB".
    while (scaled >= step && unit + 1 < units.size()) {
        scaled /= step;
        ++unit;
    }
    QString text = locale.toString(scaled, 'f', 1);
    // There is exactly one decimal here, so a final 0 is that decimal, and two characters go with
    // it, the locale's separator included: "2.0" becomes "2".
    if (text.endsWith(QLatin1Char('0')))
        text.chop(2);
    return text + QLatin1Char(' ') + units[unit];
}

} // namespace

QString ZTByteSize::toString() const
{
    // Translated once, at the first call; a translator installed later doesn't change these texts.
    static const UnitTexts units{unitText("B", "bytes"), unitText("kB", "kilobytes"),
                                 unitText("MB", "megabytes"), unitText("GB", "gigabytes"),
                                 unitText("TB", "terabytes")};
    return scaledText(m_value, 1024, units);
}

QString ZTHertz::toString() const
{
    static const UnitTexts units{unitText("Hz", "hertz"), unitText("kHz", "kilohertz"),
                                 unitText("MHz", "megahertz"), unitText("GHz", "gigahertz"),
                                 unitText("THz", "terahertz")};
    return scaledText(m_value, 1000, units);
}

QString TimespanField::toString() const
{
    struct Step {
        quint64 seconds;
        QString word;
    };
    // Largest first, as each step works on what the previous one left over.
    static const std::array<Step, 3> steps{{
        {86400, unitText("days")},
        {3600, unitText("hours")},
        {60, unitText("minutes")},
    }};
    static const QString secondsWord = unitText("seconds");

    // Seconds are named only below a minute. This also covers 0, which would otherwise give an
    // empty text.
    if (m_value < 60)
        return QString::number(m_value) + QLatin1Char(' ') + secondsWord;
    QStringList parts;
    quint64 rest = m_value;
    for (const Step& step : steps) {
        if (rest >= step.seconds)
            parts << QString::number(rest / step.seconds) << step.word;
        // 183930 seconds give 2 days and leave 11130, then 3 hours and leave 330, then 5 minutes;
        // the last 30 seconds are dropped.
        rest %= step.seconds;
    }
    return parts.join(QLatin1Char(' '));
}

QDebug operator<<(QDebug debug, ZTByteSize size)
{
    // Restores the caller's spacing, which nospace() changes.
    QDebugStateSaver saver(debug);
    return debug.nospace() << "ZTByteSize(" << size.value() << ")";
}

QDebug operator<<(QDebug debug, ZTHertz frequency)
{
    QDebugStateSaver saver(debug);
    return debug.nospace() << "ZTHertz(" << frequency.value() << ")";
}

QDebug operator<<(QDebug debug, TimespanField timespan)
{
    return debug << timespan.value();
}

void registerInventoryValueTypes()
{
    QMetaType::registerConverter(&ZTByteSize::toString);
    QMetaType::registerConverter(&ZTHertz::toString);
    QMetaType::registerConverter(&TimespanField::toString);
}
