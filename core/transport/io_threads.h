// The threads that accepted connections live on. Each has an event loop and serves many sockets;
// some are reserved for the high-priority port.
#pragma once

#include "transport/entrance.h"
#include "transport/shared_tls_context.h"
#include "transport/ssl_socket.h"

#include <QMutex>
#include <QThread>

#include <atomic>

namespace ZT {

// Makes the sockets of one thread and owns them until somebody else takes or deletes them.
class SocketCreator : public QObject {
    Q_OBJECT

public:
    void createServerSocket(AcceptedConnection connection, ConnectionPlace place,
                            SslSocketMode mode, ZtFunctorBase* functor);

signals:
    void sslConnectionRejected();

private:
    SharedTlsContext m_tlsContext;
};

class IOThread : public QThread {
    Q_OBJECT

public:
    explicit IOThread(int number);
    ~IOThread() override;

    // Null on any other thread.
    static IOThread* current() { return qobject_cast<IOThread*>(QThread::currentThread()); }

    SocketCreator* creator() const { return m_creator; }

    // Whether a request is being handled. Any thread may ask.
    bool isBusy() const { return m_busy; }
    void setBusy(bool busy) { m_busy = busy; }

    // Nobody waits for the thread any more: from now on it sends nothing, so that a device doesn't
    // take a report for delivered that is too late to be written. Any thread may ask.
    bool isGivenUp() const { return m_givenUp; }
    void giveUp() { m_givenUp = true; }

    // How long requests have held the thread so far, in milliseconds; for the thread itself.
    qint64 busyTime() const { return m_busyTime; }
    void addBusyTime(qint64 msecs) { m_busyTime += msecs; }

private:
    SocketCreator* const m_creator; // lives on the thread and goes with its end
    std::atomic<bool> m_busy{false};
    std::atomic<bool> m_givenUp{false};
    qint64 m_busyTime = 0;
};

class IOThreadMgr : public QObject {
    Q_OBJECT

public:
    IOThreadMgr(uint ioThreadCount, uint dedicatedHighPriorityIoThreadCount, QObject* parent);
    // Lets each thread finish the request that it is handling, for a few seconds.
    ~IOThreadMgr() override;

    void assignSocket(AcceptedConnection connection, ConnectionPlace place, SslSocketMode mode,
                      bool highPriority, ZtFunctorBase* functor);

    // The thread that a descriptor belongs to, or an idle one in its place. Null when there is no
    // thread for this port: its sockets then live on the listener's thread.
    IOThread* pickThread(qintptr descriptor, bool highPriority) const;

    const std::vector<std::unique_ptr<IOThread>>& threads() const { return m_threads; }

signals:
    void sslConnectionRejected();

private:
    SocketCreator m_creator;
    std::vector<std::unique_ptr<IOThread>> m_threads; // the dedicated ones first
    const size_t m_dedicatedCount;
};

} // namespace ZT
