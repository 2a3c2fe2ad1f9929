// Numbers of the inventory that need a unit to be read. A QVariant that holds one of them converts
// to a text such as "1.5 kB" once registerInventoryValueTypes() has run.
#pragma once

#include <QDebug>
#include <QMetaType>

class ZTByteSize {
public:
    explicit ZTByteSize(quint64 bytes = 0) : m_value(bytes) {}
    quint64 value() const { return m_value; }
    QString toString() const;
    auto operator<=>(const ZTByteSize&) const = default;

private:
    quint64 m_value;
};

class ZTHertz {
public:
    explicit ZTHertz(quint64 hertz = 0) : m_value(hertz) {}
    quint64 value() const { return m_value; }
    QString toString() const;
    auto operator<=>(const ZTHertz&) const = default;

private:
    quint64 m_value;
};

class TimespanField {
public:
    explicit TimespanField(quint64 seconds = 0) : m_value(seconds) {}
    quint64 value() const { return m_value; }
    QString toString() const;
    auto operator<=>(const TimespanField&) const = default;

private:
    quint64 m_value;
};

QDebug operator<<(QDebug debug, ZTByteSize size);
QDebug operator<<(QDebug debug, ZTHertz frequency);
QDebug operator<<(QDebug debug, TimespanField timespan);

Q_DECLARE_METATYPE(ZTByteSize)
Q_DECLARE_METATYPE(ZTHertz)
Q_DECLARE_METATYPE(TimespanField)

void registerInventoryValueTypes();
