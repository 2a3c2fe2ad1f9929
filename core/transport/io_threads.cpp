#include "transport/io_threads.h"

#include "runtime/log.h"
#include "runtime/process/crash_handler.h"
#include "runtime/process/process_end.h"
#include "transport/client_check.h"

#include <QDeadlineTimer>

namespace ZT {

namespace {

constexpr int kFinishMs = 5000;

} // namespace

void SocketCreator::createServerSocket(AcceptedConnection connection, ConnectionPlace place,
                                       SslSocketMode mode, ZtFunctorBase* functor)
{
    if (QThread::currentThread()->isInterruptionRequested())
        return; // thousands may wait behind this one
    auto* const socket = new SslSocket(mode, true, false, std::move(place));
    socket->setParent(this);
    if (!socket->setSocketDescriptor(connection.descriptor())) {
        delete socket;
        return;
    }
    connection.take();
    socket->setFunctor(functor);

    const QString peer = socket->peerAddress().toString();
    const auto reject = [this, peer](const QList<QSslError>& errors) {
        reportSslErrors(peer, errors);
        emit sslConnectionRejected();
    };
    // Of a certificate only the first one counts, which ends the handshake.
    connect(socket, &QSslSocket::handshakeInterruptedOnError, this,
            [reject](const QSslError& error) { reject({error}); });
    connect(socket, &QSslSocket::sslErrors, this, reject);
    connect(socket, &QSslSocket::encrypted, this, [this, peer, socket] {
        const int reasons = checkClientCertificate(peer, *socket);
        if (reasons > 0 || !socket->takeShareOfCertificate())
            socket->refuse();
        for (int i = 0; i < reasons; ++i)
            emit sslConnectionRejected();
    });
    m_tlsContext.startEncryption(*socket);
}

IOThread::IOThread(int number) : m_creator(new SocketCreator)
{
    setObjectName(fillText("IOThread_%1", number));
    m_creator->moveToThread(this);
    connect(this, &QThread::started, &reportStackOverflowsOfThisThread); // runs on the new thread
    connect(this, &QThread::finished, m_creator, &QObject::deleteLater);
}

IOThread::~IOThread() = default;

IOThreadMgr::IOThreadMgr(uint ioThreadCount, uint dedicatedHighPriorityIoThreadCount,
                         QObject* parent)
    : QObject(parent), m_dedicatedCount(dedicatedHighPriorityIoThreadCount)
{
    connect(&m_creator, &SocketCreator::sslConnectionRejected, this,
            &IOThreadMgr::sslConnectionRejected);
    for (uint number = 1; number <= ioThreadCount + dedicatedHighPriorityIoThreadCount; ++number) {
        const auto& thread = m_threads.emplace_back(std::make_unique<IOThread>(number));
        connect(thread->creator(), &SocketCreator::sslConnectionRejected, this,
                &IOThreadMgr::sslConnectionRejected);
        thread->start();
    }
}

IOThreadMgr::~IOThreadMgr()
{
    for (const auto& thread : m_threads) {
        thread->requestInterruption();
        thread->quit();
    }
    const QDeadlineTimer deadline(kFinishMs);
    for (auto& thread : m_threads) {
        if (thread->wait(deadline))
            continue;
        logMessage(kLogFatal, "IOThreadMgr: %1 did not finish in time, going on without it",
                   thread->objectName());
        thread->giveUp();
        leaveThreadBehind(std::move(thread));
    }
}

void IOThreadMgr::assignSocket(AcceptedConnection connection, ConnectionPlace place,
                               SslSocketMode mode, bool highPriority, ZtFunctorBase* functor)
{
    IOThread* const thread = pickThread(connection.descriptor(), highPriority);
    if (!thread)
        return m_creator.createServerSocket(std::move(connection), std::move(place), mode, functor);
    SocketCreator* const creator = thread->creator();
    QMetaObject::invokeMethod(
        creator,
        [=, connection = std::move(connection), place = std::move(place)]() mutable {
            creator->createServerSocket(std::move(connection), std::move(place), mode, functor);
        },
        Qt::QueuedConnection);
}

IOThread* IOThreadMgr::pickThread(qintptr descriptor, bool highPriority) const
{
    const size_t begin = highPriority ? 0 : m_dedicatedCount;
    const size_t count = highPriority ? m_dedicatedCount : m_threads.size() - m_dedicatedCount;
    if (count == 0)
        return nullptr;
    const size_t index = begin + static_cast<size_t>(descriptor) % count;
    if (!m_threads[index]->isBusy())
        return m_threads[index].get();
    // A high-priority connection may go to any idle thread, a normal one never to a dedicated one.
    for (size_t other = begin; other < m_threads.size(); ++other) {
        if (m_threads[other]->isBusy())
            continue;
        logMessage(kLogTrace, "Thread for socket %1 is busy. Reassigning to idle thread %2.",
                   descriptor, other);
        return m_threads[other].get();
    }
    return m_threads[index].get();
}

} // namespace ZT
