// Devices that come back all at once, as after an outage, and try until they are answered. Where
// this process may open fewer files than that, the others come as soon as these are done.
#pragma once

#include "bench/tls_yardsticks.h"

#include <QElapsedTimer>

#include <openssl/err.h>
#include <sys/epoll.h>
#include <sys/resource.h>

#include <future>
#include <vector>

// Drives many TLS clients from a few threads, each with an epoll loop of its own over its share of
// the devices. A device moves from `ready` to an open connection, and from there either out of the
// fleet, once the first bytes of an answer arrive, or to `refused`, from where it gets another
// try. The context, the port and the request function are shared by all threads, so the function
// must bear being called from several at once, and the context must outlive the fleet.
class ReturningFleet {
public:
    // What a device asks. It may take a certificate of its own for the connection.
    using Request = std::function<QByteArray(SSL* connection, int device)>;

    ReturningFleet(SSL_CTX* context, quint16 port, Request request)
        : m_context(context), m_port(port), m_request(std::move(request))
    {}

    // How many connections it took until all had the beginning of an answer.
    int comeBack(int devices, int threads) const
    {
        // Thread i takes every device whose number leaves i when divided by `threads`: of 10
        // devices on 4 threads, thread 1 has 1, 5 and 9.
        std::vector<std::future<int>> parts;
        for (int i = 0; i < threads; ++i)
            parts.push_back(std::async(std::launch::async,
                                       [=, this] { return comeBackEvery(threads, i, devices); }));
        int attempts = 0;
        // get() also passes on an exception thrown in that thread.
        for (auto& part : parts)
            attempts += part.get();
        return attempts;
    }

private:
    static constexpr size_t kFilesOfOthers = 1000;
    static constexpr int kPauseMs = 5000; // before a device tries again

    struct Device {
        int number = 0;
        int socket = -1;
        SSL* tls = nullptr;
        QByteArray request = {};
        bool hasAsked = false;
    };

    int comeBackEvery(int step, int first, int devices) const
    {
        const int poll = epoll_create1(0);
        std::vector<Device> fleet;
        // Complete before any pointer is taken: `ready`, `refused` and epoll all hold addresses of
        // these elements, which a later push_back could move.
        for (int number = first; number < devices; number += step)
            fleet.push_back({number});
        std::vector<Device*> ready, refused; // without a connection
        for (Device& device : fleet)
            ready.push_back(&device);
        rlimit files{};
        getrlimit(RLIMIT_NOFILE, &files);
        // This thread's share of the open files: a limit of 20,000 and 4 threads allow 4750
        // connections each. The limit must exceed kFilesOfOthers, as the subtraction is unsigned.
        const size_t most = (files.rlim_cur - kFilesOfOthers) / size_t(step);
        int attempts = 0;
        std::vector<epoll_event> events(512);
        QElapsedTimer pause, sinceAnswer;
        pause.start();
        sinceAnswer.start();
        for (size_t left = fleet.size(); left > 0;) {
            // One timer serves all refused devices, which come back together; one refused late in
            // the period waits less.
            if (pause.hasExpired(kPauseMs)) {
                ready.insert(ready.end(), refused.begin(), refused.end());
                refused.clear();
                pause.start();
            }
            // The difference is the number of open connections: with 100 left, 30 ready and 20
            // refused, 50 are open.
            for (; !ready.empty() && left - ready.size() - refused.size() < most;
                 ready.pop_back()) {
                open(*ready.back(), poll);
                ++attempts;
            }
            // The timeout wakes the loop even when no socket stirs, so that refused devices get
            // their turn.
            const int count = epoll_wait(poll, events.data(), int(events.size()), kPauseMs);
            if (count < 0 || sinceAnswer.hasExpired(600'000))
                throw std::runtime_error("devices wait in vain");
            for (int i = 0; i < count; ++i) {
                Device& device = *static_cast<Device*>(events[size_t(i)].data.ptr);
                const int result = goOn(device);
                if (result == SSL_ERROR_WANT_READ || result == SSL_ERROR_WANT_WRITE)
                    continue;
                // SSL_set_fd() leaves the socket to the caller, so it's closed separately; closing
                // also takes it out of epoll.
                SSL_free(device.tls);
                ::close(device.socket);
                if (result != SSL_ERROR_NONE) {
                    refused.push_back(&device);
                    continue;
                }
                --left;
                sinceAnswer.start();
            }
        }
        ::close(poll);
        return attempts;
    }

    void open(Device& device, int poll) const
    {
        device.socket = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
        device.tls = SSL_new(m_context);
        // Called on each attempt and before the handshake, so that a certificate set on the
        // connection still takes effect.
        device.request = m_request(device.tls, device.number);
        device.hasAsked = false;
        SSL_set_fd(device.tls, device.socket);
        SSL_set_connect_state(device.tls);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(m_port);
        // One address has too few ports for a large fleet.
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK + quint32(device.socket % 200));
        ::connect(device.socket, reinterpret_cast<sockaddr*>(&address), sizeof address);
        // Edge-triggered: an event comes only on a change, so goOn() must continue until OpenSSL
        // wants more. Adding a socket that is already ready still reports it once.
        epoll_event event{EPOLLIN | EPOLLOUT | EPOLLET, {.ptr = &device}};
        epoll_ctl(poll, EPOLL_CTL_ADD, device.socket, &event);
    }

    // SSL_ERROR_NONE when the answer has begun.
    int goOn(Device& device) const
    {
        // SSL_get_error() looks at the thread's error queue, where an error left by another device
        // would be taken for this one's.
        ERR_clear_error();
        if (!device.hasAsked) {
            if (const int result = SSL_do_handshake(device.tls); result != 1)
                return SSL_get_error(device.tls, result);
            // Later events for this connection go straight to reading, so the request isn't sent
            // twice.
            device.hasAsked = true;
            SSL_write(device.tls, device.request.constData(), int(device.request.size()));
        }
        char answer[64];
        const int count = SSL_read(device.tls, answer, sizeof answer);
        return count > 0 ? SSL_ERROR_NONE : SSL_get_error(device.tls, count);
    }

    SSL_CTX* const m_context;
    const quint16 m_port;
    const Request m_request;
};
