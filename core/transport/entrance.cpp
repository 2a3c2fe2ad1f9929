/*
 * Lets accepted connections wait by peer address and hands them out fairly. add() queues one,
 * next() picks from the address with the fewest running handshakes, and turnAway() drops one from
 * the address with the most waiting. A connection handed out counts as a handshake until
 * endHandshake() makes it a served one, and leave() takes it out of whichever count it is in. All
 * of this state is guarded by m_mutex.
 */
#include "transport/entrance.h"

#include <QtEndian>

#include <netinet/in.h>
#include <sys/socket.h>

using ZT::AcceptedConnection;

namespace {

// An IPv4 address, or the network of an IPv6 one: a single machine has all addresses of that.
quint64 addressOfPeer(qintptr descriptor)
{
    // Zeroed, so that the family matches neither kind if getpeername fails.
    sockaddr_storage storage{};
    socklen_t size = sizeof storage;
    ::getpeername(static_cast<int>(descriptor), reinterpret_cast<sockaddr*>(&storage), &size);
    if (storage.ss_family == AF_INET)
        return reinterpret_cast<const sockaddr_in&>(storage).sin_addr.s_addr;
    if (storage.ss_family != AF_INET6)
        return 0; // gone already
    const auto& address = reinterpret_cast<const sockaddr_in6&>(storage).sin6_addr;
    // An IPv4 peer that comes through an IPv6 socket gets the same number as over plain IPv4.
    if (IN6_IS_ADDR_V4MAPPED(&address))
        return qFromUnaligned<quint32>(address.s6_addr + 12);
    return qFromUnaligned<quint64>(address.s6_addr);
}

} // namespace

// Changes what is known of an address, and keeps both orders right.
template <typename Change>
void Entrance::change(quint64 address, Change change)
{
    const auto entry = m_peers.try_emplace(address).first;
    Peer& peer = entry->second;
    const auto turn = [&] { return Turn{peer.handshakes, peer.waiting.front().number, address}; };
    const auto crowd = [&] {
        return Crowd{-static_cast<qint64>(peer.waiting.size()), peer.waiting.front().number,
                     address};
    };
    // Both keys are computed from the peer's state, so they must be erased before it changes and
    // inserted anew after. With connections 5 and 8 waiting and no handshake they start with {0,
    // 5} and {-2, 5}; after next() takes one, with {1, 8} and {-1, 8}.
    if (!peer.waiting.empty()) {
        m_turns.erase(turn());
        m_crowds.erase(crowd());
    }
    change(peer);
    if (!peer.waiting.empty()) {
        m_turns.insert(turn());
        m_crowds.insert(crowd());
    } else if (peer.handshakes == 0) {
        // An address with nothing waiting and no handshake is forgotten, which keeps the map from
        // growing.
        m_peers.erase(entry);
    }
}

void Entrance::close()
{
    const std::lock_guard lock(m_mutex);
    // Dropped first, so that places given back later call nobody.
    m_roomAgain = nullptr;
    while (!m_crowds.empty())
        takeOldest(m_crowds.begin()->address, 0);
}

void Entrance::add(AcceptedConnection connection)
{
    // Asked before the lock is taken, and before the connection is moved away.
    const quint64 address = addressOfPeer(connection.descriptor());
    const std::lock_guard lock(m_mutex);
    change(address, [&](Peer& peer) {
        peer.waiting.push_back({m_arrivals++, std::move(connection)});
    });
    ++m_waiting;
}

// The caller holds m_mutex and knows that a connection waits at this address. `handshakes` is 1
// when the connection is let in and 0 when it is dropped.
AcceptedConnection Entrance::takeOldest(quint64 address, int handshakes)
{
    std::optional<AcceptedConnection> connection;
    change(address, [&](Peer& peer) {
        connection.emplace(std::move(peer.waiting.front().connection));
        peer.waiting.pop_front();
        peer.handshakes += handshakes;
    });
    --m_waiting;
    return std::move(*connection);
}

std::optional<std::pair<AcceptedConnection, ConnectionPlace>> Entrance::next(quint64 mostServed)
{
    const std::lock_guard lock(m_mutex);
    if (m_turns.empty())
        return {};
    // A copy, as takeOldest() erases the element it came from.
    const Turn turn = *m_turns.begin();
    // The last tenth is kept for addresses without a running handshake. With m_mostHandshakes at
    // 100, others are held back from 90 on; below 10 the division leaves no reserve.
    const int forNewcomers = turn.handshakes == 0 ? 0 : m_mostHandshakes / 10;
    if (m_served >= mostServed || m_handshakes >= m_mostHandshakes - forNewcomers) {
        // Makes the next endHandshake() or leave() report room.
        m_isAwaited = true;
        return {};
    }
    ++m_handshakes;
    return std::pair(takeOldest(turn.address, 1),
                     ConnectionPlace(shared_from_this(), turn.address));
}

void Entrance::turnAway()
{
    const std::lock_guard lock(m_mutex);
    // The sizes are stored negated, so the largest crowd comes first, and among equals the one
    // whose oldest connection came earliest.
    if (!m_crowds.empty())
        takeOldest(m_crowds.begin()->address, 0);
}

size_t Entrance::waiting() const
{
    const std::lock_guard lock(m_mutex);
    return m_waiting;
}

bool Entrance::isFull(quint64 mostServed)
{
    const std::lock_guard lock(m_mutex);
    // Or-ed in, so that a wait noted by next() isn't lost.
    m_isAwaited |= m_served >= mostServed;
    return m_served >= mostServed;
}

quint64 Entrance::served() const
{
    const std::lock_guard lock(m_mutex);
    return m_served;
}

void Entrance::endHandshake(quint64 address)
{
    const std::lock_guard lock(m_mutex);
    // Must match the count that next() added, or the address would keep a wrong turn.
    change(address, [](Peer& peer) { --peer.handshakes; });
    --m_handshakes;
    ++m_served;
    tellOfRoom();
}

void Entrance::leave(quint64 address, bool wasInHandshake)
{
    const std::lock_guard lock(m_mutex);
    if (wasInHandshake) {
        change(address, [](Peer& peer) { --peer.handshakes; });
        --m_handshakes;
    } else {
        --m_served;
    }
    tellOfRoom();
}

void Entrance::tellOfRoom()
{
    // The flag is reset before the call, so one wait brings one call. It runs with m_mutex held.
    if (std::exchange(m_isAwaited, false) && m_roomAgain)
        m_roomAgain();
}
