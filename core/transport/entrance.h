// What one port has accepted: the connections that wait, those in their handshake, and how many are
// served.
//
// Everybody can open connections, so nobody gets far by opening many: the next handshake is for the
// address that has the fewest of them, the last tenth of the places is only for addresses that have
// none, and where too many wait, the oldest one of the address that has most of them goes.
//
// Any thread may call.
#pragma once

#include "transport/accepted_connection.h"
#include "transport/connection_place.h"

#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <unordered_map>

class Entrance : public std::enable_shared_from_this<Entrance> {
public:
    static constexpr int kHandshakes = 500;
    static constexpr int kHandshakesForNewcomers = kHandshakes / 10;

    // `roomAgain` is called on any thread when next() or isFull() has turned somebody away and that
    // may have changed. It must not call back.
    explicit Entrance(std::function<void()> roomAgain, int handshakes = kHandshakes)
        : m_mostHandshakes(handshakes), m_roomAgain(std::move(roomAgain))
    {}

    // Closes those that wait. Calls `roomAgain` no more.
    void close();

    void add(ZT::AcceptedConnection connection);
    // Whoever may begin its handshake now, if anybody. Nobody while `mostServed` are served.
    std::optional<std::pair<ZT::AcceptedConnection, ConnectionPlace>> next(quint64 mostServed);
    // Closes one that waits.
    void turnAway();

    size_t waiting() const;
    bool isFull(quint64 mostServed);
    quint64 served() const;

private:
    friend ConnectionPlace;
    void endHandshake(quint64 address);
    void leave(quint64 address, bool wasInHandshake);

    struct Waiting {
        quint64 number; // in the order of their arrival
        ZT::AcceptedConnection connection;
    };
    struct Peer {
        std::deque<Waiting> waiting;
        int handshakes = 0;
    };
    // Both orders hold the addresses of which somebody waits.
    struct Turn { // the first one is next
        int handshakes;
        quint64 oldest;
        quint64 address;
        auto operator<=>(const Turn&) const = default;
    };
    struct Crowd { // the first one is the largest
        qint64 minusWaiting;
        quint64 oldest;
        quint64 address;
        auto operator<=>(const Crowd&) const = default;
    };
    template <typename Change>
    void change(quint64 address, Change change);
    ZT::AcceptedConnection takeOldest(quint64 address, int handshakes);
    void tellOfRoom();

    const int m_mostHandshakes;
    mutable std::mutex m_mutex;
    std::function<void()> m_roomAgain;
    bool m_isAwaited = false;
    std::unordered_map<quint64, Peer> m_peers;
    std::set<Turn> m_turns;
    std::set<Crowd> m_crowds;
    quint64 m_arrivals = 0;
    size_t m_waiting = 0;
    int m_handshakes = 0;
    quint64 m_served = 0;
};
