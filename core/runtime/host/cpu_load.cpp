#include "runtime/host/cpu_load.h"

#include "runtime/log.h"

#include <QFile>

CpuLoadSampler::Ticks CpuLoadSampler::parseCpuStatLine(const QByteArray& line)
{
    // The name, then user, nice, system and idle.
    const QByteArrayList words = line.simplified().split(' ');
    const auto column = [&](int index) { return words.value(index).toULongLong(); };
    const quint64 busy = column(1) + column(2) + column(3);
    return {busy, busy + column(4)};
}

QList<quint32> CpuLoadSampler::sampleCpuLoad(const QByteArray& procStat)
{
    const QByteArrayList lines = procStat.split('\n');
    QList<Ticks> now;
    for (qsizetype i = 1; i < lines.size() && lines[i].startsWith("cpu"); ++i)
        now.append(parseCpuStatLine(lines[i]));
    if (now.isEmpty())
        now.append(parseCpuStatLine(lines.value(0))); // the sum of all

    const QList<Ticks> before = std::exchange(m_previous, now);
    QList<quint32> loads;
    for (qsizetype i = 0; before.size() == now.size() && i < now.size(); ++i) {
        // Counters go back when a processor was taken offline or the machine was moved.
        const bool hasRun = now[i].total > before[i].total && now[i].busy >= before[i].busy;
        const quint64 busy = now[i].busy - before[i].busy, total = now[i].total - before[i].total;
        loads.append(hasRun ? quint32(qMin(busy, total) * 100 / total) : 0);
    }
    return loads;
}

QList<quint32> CpuLoadSampler::sampleCpuLoad()
{
    QFile file(QStringLiteral("/proc/stat"));
    if (file.open(QIODevice::ReadOnly))
        return sampleCpuLoad(file.readAll());
    logMessage(kLogFatal, "Could not open /proc/stat to get CPU load info");
    return {};
}
