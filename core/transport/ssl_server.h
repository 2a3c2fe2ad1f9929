// The client server's listeners: the normal port, whose connections are counted against a cap, and
// the high-priority port, which has none. Neither closes because of strangers: connections wait for
// their handshake in the port's Entrance.
//
// The acceptor has a thread of its own, so that the door stays open whatever the main thread waits
// for; the connections themselves live on IO threads.
#pragma once

#include "transport/io_threads.h"

#include <QTcpServer>

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

namespace ZT {

class Acceptor : public QObject {
    Q_OBJECT

public:
    Acceptor(uint ioThreadCount, uint dedicatedHighPriorityIoThreadCount, SslSocketMode mode,
             ZtFunctorBase* functor, QObject* parent = nullptr);
    ~Acceptor() override;

    // On every address; port 0 takes a free one. False when the normal port can't be had. The
    // servers do without the high-priority one, after a line in the log.
    bool listen(quint16 sslPort, quint16 highPriorityPort);
    quint16 sslPort() const;
    quint16 highPriorityPort() const;

    // Stops or resumes both ports on purpose; sockets that close in the meantime change nothing.
    // A pause ends by itself after ten minutes, unless the process is quitting.
    void pauseAccepting(bool pause);

    // Lets those in who wait and may begin their handshake. Returns whether the normal port has
    // room for more.
    bool checkNotifiers();

signals:
    void sslConnectionRejected();

protected:
    void timerEvent(QTimerEvent* event) override;

private:
    // Hands each accepted descriptor on; nothing waits in Qt's own list.
    class TcpServer;
    struct Port {
        const bool highPriority;
        std::unique_ptr<TcpServer> server;
        std::shared_ptr<Entrance> entrance;
    };

    Port makePort(bool highPriority);
    void accept(Port& port, qintptr descriptor);
    void letIn(Port& port, quint64 mostServed);
    void waitForFiles();
    bool hasFiles() const;

    const SslSocketMode m_mode;
    ZtFunctorBase* const m_functor;
    Port m_normal;
    Port m_priority;
    IOThreadMgr m_ioThreads;

    bool m_paused = false;
    QBasicTimer m_pauseTimer;
    QBasicTimer m_filesTimer;       // runs while both ports wait for others to close their files
    const qintptr m_lastDescriptor; // from here on they do
};

// init() and shutdown() are for the main thread, the rest is for any.
// The consoles' listener is ::SslServer (adminserver/console_connection.h).
class SslServer : public QObject {
    Q_OBJECT

public:
    // Lives until the process is gone; shuts down with the application object.
    static SslServer& instance();

    // Replaces what an earlier call has started, and listens as Acceptor::listen tells. `functor`
    // handles the requests of both ports.
    [[nodiscard]] bool init(uint ioThreadCount, uint dedicatedHighPriorityIoThreadCount,
                            std::unique_ptr<ZtFunctorBase> functor, quint16 sslPort,
                            quint16 highPriorityPort, SslSocketMode mode = SslSocketMode::Usual);
    // Ends all connections and waits for the threads that serve them.
    void shutdown();

    // Doesn't wait for the acceptor's thread. False while there is nothing to pause.
    bool pauseAccepting(bool pause);
    // How long ago a pause was asked for that nobody has ended since; 0 without one.
    std::chrono::milliseconds pausedFor() const;

    const Acceptor* acceptor() const; // to ask for its ports

    // Of the normal port, once their handshake is done; those in it come on top.
    void setMaxConnections(quint64 count) { m_maxConnections = count; }
    quint64 maxConnections() const { return m_maxConnections; }

    // Peers that the handshake or the look at their certificate has refused.
    int rejectedConnections() const { return m_rejectedConnections; }

signals:
    void sslConnectionRejected();

private:
    SslServer() = default;
    void setAcceptor(Acceptor* acceptor);
    void endAcceptor();

    std::unique_ptr<ZtFunctorBase> m_functor; // outlives the acceptor, whose threads call it
    std::thread m_thread;                     // makes, owns and destroys the acceptor
    mutable std::mutex m_mutex;               // guards the next two
    Acceptor* m_acceptor = nullptr;
    std::optional<std::chrono::steady_clock::time_point> m_pausedAt;
    std::atomic<quint64> m_maxConnections{100};
    std::atomic<int> m_rejectedConnections{0};
};

} // namespace ZT
