// The entries of a directory group by their ids: a set that is asked once for every client and
// rule. Copies share it, and any number of threads may ask.
#pragma once

#include <QBitArray>
#include <QSet>

#include <vector>

class DirectoryMembers {
public:
    DirectoryMembers() = default;
    // In any order; an id may come twice.
    explicit DirectoryMembers(const std::vector<quint32>& ids);

    bool contains(quint32 id) const
    {
        const quint32 place = id - m_lowest;
        return place < m_bitCount ? m_bits.testBit(place) : m_scattered.contains(id);
    }

private:
    // Only one of the two holds anything. Large groups are bits, which stay in the processor's
    // cache.
    quint32 m_lowest = 0;
    quint32 m_bitCount = 0;
    QBitArray m_bits;
    QSet<quint32> m_scattered;
};
