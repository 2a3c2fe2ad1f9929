// The descriptor of an accepted connection while no socket owns it. Closed unless somebody takes
// it.
#pragma once

#include <QtGlobal>

#include <utility>

#include <unistd.h>

namespace ZT {

class AcceptedConnection {
public:
    explicit AcceptedConnection(qintptr descriptor) : m_descriptor(descriptor) {}
    ~AcceptedConnection()
    {
        if (m_descriptor >= 0)
            ::close(static_cast<int>(m_descriptor));
    }
    AcceptedConnection(AcceptedConnection&& other) noexcept
        : m_descriptor(std::exchange(other.m_descriptor, -1))
    {}
    AcceptedConnection& operator=(AcceptedConnection&& other) noexcept
    {
        std::swap(m_descriptor, other.m_descriptor);
        return *this;
    }

    qintptr descriptor() const { return m_descriptor; }
    qintptr take() { return std::exchange(m_descriptor, -1); }

private:
    qintptr m_descriptor;
};

} // namespace ZT
