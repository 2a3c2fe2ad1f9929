// Limits what each of many peers may hold of one thing: connections, bytes, places in a queue. What
// all of them hold together is for a Budget.
//
//     static PeerShares<QByteArray> connections;
//     PeerShares<QByteArray>::Share share = connections.take(certificate, 1, 64);
//     if (!share)
//         return refuse();
#pragma once

#include <QtGlobal>

#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>

template <typename Peer>
class PeerShares {
    struct State {
        std::mutex mutex;
        std::unordered_map<Peer, qint64> held; // by peers that hold something
    };

public:
    // Gives its amount back when it ends, on any thread, also after the end of the PeerShares.
    class Share {
    public:
        Share() = default;
        Share(Share&& other) noexcept { *this = std::move(other); }
        Share& operator=(Share&& other) noexcept
        {
            std::swap(m_state, other.m_state);
            std::swap(m_peer, other.m_peer);
            std::swap(m_amount, other.m_amount);
            return *this;
        }
        ~Share()
        {
            if (!m_state)
                return;
            const std::lock_guard lock(m_state->mutex);
            const auto entry = m_state->held.find(*m_peer);
            if ((entry->second -= m_amount) == 0)
                m_state->held.erase(entry);
        }

        explicit operator bool() const { return m_state != nullptr; }

    private:
        friend class PeerShares;
        Share(std::shared_ptr<State> state, const Peer& peer, qint64 amount)
            : m_state(std::move(state)), m_peer(peer), m_amount(amount)
        {}

        std::shared_ptr<State> m_state;
        std::optional<Peer> m_peer;
        qint64 m_amount = 0;
    };

    // An empty share when the peer would then hold more than `limit`. Any thread may call.
    [[nodiscard]] Share take(const Peer& peer, qint64 amount, qint64 limit)
    {
        if (amount <= 0 || amount > limit)
            return {};
        const std::lock_guard lock(m_state->mutex);
        const auto [entry, _] = m_state->held.try_emplace(peer, 0);
        if (entry->second > limit - amount)
            return {}; // an entry that is new has room
        entry->second += amount;
        return {m_state, peer, amount};
    }

private:
    const std::shared_ptr<State> m_state = std::make_shared<State>();
};
