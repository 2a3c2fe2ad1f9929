// One request on its worker's thread, and the three kinds of answers to it.
#pragma once

#include "runtime/budget.h"
#include "runtime/peer_shares.h"
#include "transport/worker_pool.h"

class QFile;

class Transfer {
public:
    explicit Transfer(const ServerWorkItemNetwork& item);

    const ServerWorkItemNetwork& item;
    ZT::SslSocket& socket;
    const QString peer; // its address

    // What follows the request's header; fewer bytes when the peer stops or dawdles. None is read
    // when there are more than a frame may hold, or when the other requests, or those of the same
    // device, leave no room for `timesInMemory` times as many. Unless all have come, the connection
    // is closed.
    QByteArray read(quint64 size, int timesInMemory);

    BoosterReply header() const; // of success, with nothing to follow
    [[nodiscard]] bool write(const BoosterReply& header);
    [[nodiscard]] bool write(const QByteArray& bytes);

    enum class Sent { All, FileFailed, PeerFailed };
    // The bytes of the open file from `offset` up to `size`: none when `offset` lies beyond.
    [[nodiscard]] Sent write(QFile& file, quint64 offset, quint64 size);

private:
    PeerShares<quint64>::Share m_memoryOfDevice;
    Budget::Share m_memory;
};

void workerThreadSendFile(Transfer& transfer);
void workerThreadSendAllFilesetFiles(Transfer& transfer);
void workerThreadSendAllFilesetProperties(Transfer& transfer);
