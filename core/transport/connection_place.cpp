#include "transport/connection_place.h"

#include "transport/entrance.h"

#include <atomic>

namespace {

std::atomic<int> places{0};

} // namespace

ConnectionPlace::ConnectionPlace()
{
    ++places;
}

ConnectionPlace::ConnectionPlace(std::shared_ptr<Entrance> entrance, quint64 address)
    : m_inHandshake(true), m_entrance(std::move(entrance)), m_address(address)
{
    ++places;
}

ConnectionPlace::ConnectionPlace(ConnectionPlace&& other) noexcept
    : m_held(std::exchange(other.m_held, false)), m_inHandshake(other.m_inHandshake),
      m_entrance(std::move(other.m_entrance)), m_address(other.m_address)
{}

ConnectionPlace::~ConnectionPlace()
{
    if (!m_held)
        return;
    --places;
    if (m_entrance)
        m_entrance->leave(m_address, m_inHandshake);
}

void ConnectionPlace::endHandshake()
{
    if (m_entrance && std::exchange(m_inHandshake, false))
        m_entrance->endHandshake(m_address);
}

quint64 ConnectionPlace::servedAtPort() const
{
    return m_entrance ? m_entrance->served() : 0;
}

int ConnectionPlace::taken()
{
    return places;
}
