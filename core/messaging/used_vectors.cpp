#include "messaging/used_vectors.h"

#include "transport/crypto/payload_cipher.h"

namespace msg {

namespace {

constexpr std::chrono::minutes kGeneration{5};
// In one generation. What a greedy device uses beyond it is remembered no more; it harms nobody
// else.
constexpr int kMostRequests = 2000;

} // namespace

bool UsedVectors::take(qint64 serial, const QByteArray& request, const QByteArray& reply)
{
    const auto hash = [serial](const QByteArray& vector) {
        // The cipher ignores what is beyond.
        return qHashMulti(QHashSeed::globalSeed(), serial, vector.left(kNatsIvSize));
    };
    const size_t vectors[] = {hash(request), hash(reply)};
    const std::lock_guard lock(m_mutex);
    if (const auto now = Clock::now(); now >= m_next) {
        m_older = std::exchange(m_newer, {});
        m_next = now + kGeneration;
    }
    if (vectors[0] == vectors[1])
        return false;
    for (const size_t vector : vectors) {
        if (m_newer.vectors.contains(vector) || m_older.vectors.contains(vector))
            return false;
    }
    if (int& count = m_newer.requests[serial]; count < kMostRequests) {
        ++count;
        for (const size_t vector : vectors)
            m_newer.vectors.insert(vector);
    }
    return true;
}

} // namespace msg
