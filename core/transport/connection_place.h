// How many connections the process holds, whoever opened them: the number that the cap of the
// listener is compared with. A connection takes its place when it is accepted, before its socket
// exists, so that a burst can't slip past the cap.
#pragma once

#include <functional>

class ConnectionPlace {
public:
    ConnectionPlace();
    ~ConnectionPlace();
    ConnectionPlace(ConnectionPlace&& other) noexcept;
    ConnectionPlace& operator=(ConnectionPlace&&) = delete;

    static int taken();

    // `listener` is called on any thread whenever a place becomes free; null ends that. It must not
    // take or give back a place itself.
    static void setListener(std::function<void()> listener);

private:
    bool m_held = true;
};
