/*
 * Keeps ids that lie close together as one bit each, counted from the lowest, and others in a hash
 * set.
 */
#include "smartgroups/rules/directory_members.h"

#include <algorithm>

DirectoryMembers::DirectoryMembers(const std::vector<quint32>& ids)
{
    constexpr size_t kMostBitsOfOneMember = 128; // about what it takes in a hash set
    if (ids.empty())
        return;
    const auto [lowest, highest] = std::ranges::minmax(ids);
    // Two ids may be up to 255 apart for bits: 1000 and 1255 take 256 bits, 1000 and 1256 go to
    // the set.
    if (highest - lowest >= std::min<size_t>(ids.size() * kMostBitsOfOneMember, INT_MAX)) {
        m_scattered = {ids.begin(), ids.end()};
        return;
    }
    m_lowest = lowest;
    m_bitCount = highest - lowest + 1;
    m_bits.resize(m_bitCount);
    for (const quint32 id : ids)
        m_bits.setBit(id - lowest);
}
