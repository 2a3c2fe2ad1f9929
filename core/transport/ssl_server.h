// The client server's listeners: the normal port, whose connections are counted against a cap, and
// the high-priority port, which has none.
//
// The acceptor has a thread of its own, so that the door stays open whatever the main thread waits
// for; the connections themselves live on IO threads.
#pragma once

#include "transport/io_threads.h"

#include <QTcpServer>

#include <atomic>
#include <chrono>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

namespace ZT {

class Acceptor : public QObject {
    Q_OBJECT

public:
    // Hands each accepted descriptor on; nothing waits in Qt's own list.
    class TcpServer;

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

    // Compares the process's connections with the cap: accepts again, starting with those that
    // wait already, or stops accepting. Returns whether there is room.
    bool checkNotifiers();

signals:
    void sslConnectionRejected();

protected:
    void timerEvent(QTimerEvent* event) override;

private:
    void accept(qintptr descriptor, bool highPriority);
    void waitForFiles();
    bool hasFiles() const;

    const SslSocketMode m_mode;
    ZtFunctorBase* const m_functor;
    std::unique_ptr<TcpServer> m_sslServer;
    std::unique_ptr<TcpServer> m_prioritySslServer;
    IOThreadMgr m_ioThreads;

    // Accepted beyond the cap: the system hands over its whole backlog at once.
    std::deque<AcceptedConnection> m_waiting;
    std::atomic<bool> m_checkWanted{false};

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
    // How long ago the pause was last asked for that nobody has ended; 0 without one.
    std::chrono::milliseconds pausedFor() const;

    const Acceptor* acceptor() const; // to ask for its ports

    // For the normal port; all sockets of the process count.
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
