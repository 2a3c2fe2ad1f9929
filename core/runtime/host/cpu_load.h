// How busy each processor has been between two looks at the kernel's counters.
#pragma once

#include <QByteArray>
#include <QList>

class CpuLoadSampler {
public:
    // A load from 0 to 100 for each processor, since the previous call. Empty for the first call
    // and whenever the number of processors has changed.
    QList<quint32> sampleCpuLoad(const QByteArray& procStat);
    // The same with the machine's "/proc/stat"; empty when that can't be read.
    QList<quint32> sampleCpuLoad();

private:
    struct Ticks {
        quint64 busy = 0;
        quint64 total = 0;
    };
    static Ticks parseCpuStatLine(const QByteArray& line);

    QList<Ticks> m_previous;
};
