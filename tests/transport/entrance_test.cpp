/*
 * Drives an Entrance with real loopback connections and observes its choices by which client's
 * socket it hands out or closes. arrive() connects a client from a chosen source address and
 * passes the accepted end to the entrance; next() takes an admitted connection and maps it back to
 * the client by peer address and port. The place that comes with it must be held for as long as
 * the connection should count: ending its handshake or destroying it changes who may enter next,
 * and can trigger the callback that increments `calls`.
 */
#include "transport/entrance.h"

#include <gtest/gtest.h>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

// Far above the handful of connections a test opens, so the limit on served ones plays no part
// unless a test passes its own.
constexpr quint64 kAnyNumber = 1'000'000;

// Connections from chosen addresses.
class EntranceTest : public testing::Test {
protected:
    EntranceTest()
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        // The port stays zero, so the kernel picks a free one; arrive() asks the listener for it.
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        EXPECT_EQ(::bind(m_listener, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(::listen(m_listener, 16), 0);
    }
    ~EntranceTest() override
    {
        entrance->close();
        for (const auto& client : clients)
            ::close(client.descriptor);
        ::close(m_listener);
    }

    // Returns the client's place in `clients`.
    size_t arrive(const char* from)
    {
        const int client = ::socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        inet_pton(AF_INET, from, &address.sin_addr);
        EXPECT_EQ(::bind(client, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        sockaddr_in server{};
        socklen_t size = sizeof server;
        ::getsockname(m_listener, reinterpret_cast<sockaddr*>(&server), &size);
        EXPECT_EQ(::connect(client, reinterpret_cast<sockaddr*>(&server), sizeof server), 0);
        ::getsockname(client, reinterpret_cast<sockaddr*>(&address), &size);
        // getsockname() has just filled in the chosen port. Address and port stay in network byte
        // order, as next() compares them with getpeername() unconverted.
        clients.push_back({client, address.sin_addr.s_addr, address.sin_port});
        entrance->add(ZT::AcceptedConnection(::accept(m_listener, nullptr, nullptr)));
        return clients.size() - 1;
    }

    struct Admitted {
        size_t client;
        ConnectionPlace place;
    };
    std::optional<Admitted> next(quint64 mostServed = kAnyNumber)
    {
        auto admitted = entrance->next(mostServed);
        if (!admitted)
            return {};
        sockaddr_in peer{};
        socklen_t size = sizeof peer;
        ::getpeername(int(admitted->first.descriptor()), reinterpret_cast<sockaddr*>(&peer), &size);
        const auto client = std::ranges::find_if(clients, [&](const Client& one) {
            return one.port == peer.sin_port && one.address == peer.sin_addr.s_addr;
        });
        // Without a match the place equals clients.size(), which no expected client has. The
        // connection goes when this returns; the caller keeps only its place.
        return Admitted{size_t(client - clients.begin()), std::move(admitted->second)};
    }

    bool isClosed(size_t client)
    {
        char byte;
        // Zero means the other end has closed. A quiet open connection gives -1 here, since
        // MSG_DONTWAIT doesn't wait for data.
        return ::recv(clients[client].descriptor, &byte, 1, MSG_DONTWAIT) == 0;
    }

    struct Client {
        int descriptor;
        in_addr_t address;
        in_port_t port;
    };
    // Tests name a client by its index, so entries are never removed.
    std::vector<Client> clients;
    int calls = 0;
    const std::shared_ptr<Entrance> entrance = std::make_shared<Entrance>([this] { ++calls; });

private:
    const int m_listener = ::socket(AF_INET, SOCK_STREAM, 0);
};

TEST_F(EntranceTest, LetsInWhoeverHasTheFewestHandshakes)
{
    const size_t first = arrive("127.0.0.2"), second = arrive("127.0.0.2"),
                 third = arrive("127.0.0.2"), other = arrive("127.0.0.3");
    std::vector<Admitted> admitted;
    for (const size_t expected : {first, other, second, third}) {
        admitted.push_back(next().value());
        EXPECT_EQ(admitted.back().client, expected);
    }
    EXPECT_FALSE(next());

    // Whoever is served or gone holds no handshake.
    for (size_t i : {0, 2})
        admitted[i].place.endHandshake();
    admitted.pop_back();
    const size_t busy = arrive("127.0.0.3"), idle = arrive("127.0.0.2");
    EXPECT_EQ(next().value().client, idle);
    EXPECT_EQ(next().value().client, busy);
}

TEST_F(EntranceTest, KeepsTheLastPlacesForNewcomers)
{
    std::vector<Admitted> admitted;
    // One address asks for all handshakes. Once it holds kHandshakes - kHandshakesForNewcomers,
    // next() gives nothing and the rest stay waiting.
    for (int i = 0; i < Entrance::kHandshakes; ++i) {
        arrive("127.0.0.2");
        if (auto one = next())
            admitted.push_back(std::move(*one));
    }
    EXPECT_EQ(admitted.size(), Entrance::kHandshakes - Entrance::kHandshakesForNewcomers);
    // A different address each time, so each is a newcomer and gets one of the reserved places.
    for (int i = 0; i < Entrance::kHandshakesForNewcomers; ++i) {
        arrive(("127.0.1." + std::to_string(i)).c_str());
        admitted.push_back(next().value());
    }
    const size_t late = arrive("127.0.0.3");
    EXPECT_FALSE(next());
    EXPECT_EQ(calls, 0);
    // Dropping one place produces exactly one call, and `late` gets it although clients from the
    // crowded address have waited longer.
    admitted.pop_back();
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(next().value().client, late);
}

TEST_F(EntranceTest, LetsNobodyInWhileEnoughAreServed)
{
    arrive("127.0.0.2");
    arrive("127.0.0.2");
    std::optional<Admitted> served = next(1);
    served->place.endHandshake();
    EXPECT_FALSE(next(1));
    EXPECT_TRUE(entrance->isFull(1));
    // The handshake was already over, so it is the end of the served connection that makes room
    // and causes the call.
    served.reset();
    EXPECT_EQ(calls, 1);
    EXPECT_FALSE(entrance->isFull(1));
    EXPECT_TRUE(next(1));
}

TEST_F(EntranceTest, TurnsAwayTheOldestOfTheLargestCrowd)
{
    const size_t lone = arrive("127.0.0.3"), oldest = arrive("127.0.0.2"),
                 later = arrive("127.0.0.2");
    // `lone` has waited longest, but its address has one waiting against two, and the size of the
    // crowd decides before age does.
    entrance->turnAway();
    EXPECT_TRUE(isClosed(oldest));
    EXPECT_FALSE(isClosed(later));
    EXPECT_FALSE(isClosed(lone));
    entrance->turnAway(); // both have one: the older one
    EXPECT_TRUE(isClosed(lone));
    EXPECT_EQ(entrance->waiting(), 1u);
    // Closing also ends the connections that were still waiting.
    entrance->close();
    EXPECT_TRUE(isClosed(later));
}

} // namespace
