// For calls to other services that devices cause: one at a time for each client. Otherwise a device
// that repeats itself, or a whole fleet while the service is slow, would fill the queue in which
// everybody's calls wait.
//
//     static CallsUnderWay calls;
//     if (calls.begin(id))
//         post(..., [id](const NetworkReply& reply) { calls.end(id); ... });
#pragma once

#include "runtime/ids.h"

#include <limits>
#include <mutex>
#include <unordered_set>

class CallsUnderWay {
public:
    explicit CallsUnderWay(size_t most = std::numeric_limits<size_t>::max()) : m_most(most) {}

    // False when this client's call is under way, or too many are. Any thread may call.
    [[nodiscard]] bool begin(ucgid_t client)
    {
        const std::lock_guard lock(m_mutex);
        return m_clients.size() < m_most && m_clients.insert(client).second;
    }

    bool isUnderWay(ucgid_t client)
    {
        const std::lock_guard lock(m_mutex);
        return m_clients.contains(client);
    }

    void end(ucgid_t client)
    {
        const std::lock_guard lock(m_mutex);
        m_clients.erase(client);
    }

private:
    const size_t m_most;
    std::mutex m_mutex;
    std::unordered_set<ucgid_t> m_clients;
};
