// The changes of the model that nobody has been told of yet.
//
// Whoever changes the model queues a packet for each change, and flushes the queue once the changes
// are in the database. Any thread may call everything here.
#pragma once

#include <QObject>

#include <mutex>

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

class ChangeDataManager : public QObject {
    Q_OBJECT
public:
    static ChangeDataManager& instance(); // on the main thread
    ChangeDataManager();

    // A packet that lacks a required field is logged and left out.
    void addChangeDataPacket(gpb_server::ChangePacket&& packet);
    void addChangePacket(const gpb_server::ChangePacket& packet);
    void clearQueue(); // what has been flushed is published all the same
    void flush();

signals:
    // Packets in the order in which they were queued, at least one; emitted on the object's thread.
    void publishChangePackets(const gpb_server::ChangeVectorResponse& packets);

private:
    void publishFlushed();

    std::mutex m_mutex;
    gpb_server::ChangeVectorResponse m_pending;
    gpb_server::ChangeVectorResponse m_flushed; // on their way to the object's thread
};
