// Held by every connection of the process, whoever opened it, and counted. One that came in through
// a port of the client server is known there, too: first in its handshake, then as one that is
// served.
#pragma once

#include <QtGlobal>

#include <memory>

class Entrance;

class ConnectionPlace {
public:
    ConnectionPlace();                                                    // of no port
    ConnectionPlace(std::shared_ptr<Entrance> entrance, quint64 address); // for the entrance itself
    ~ConnectionPlace();
    ConnectionPlace(ConnectionPlace&& other) noexcept;
    ConnectionPlace& operator=(ConnectionPlace&&) = delete;

    void endHandshake();
    quint64 servedAtPort() const; // 0 for one of no port

    static int taken();

private:
    bool m_held = true;
    bool m_inHandshake = false;
    std::shared_ptr<Entrance> m_entrance;
    quint64 m_address = 0;
};
