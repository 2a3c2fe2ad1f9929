/*
 * Collects change packets from any thread and publishes them in batches on the object's own
 * thread. Packets wait in `m_pending` until flush() moves them to `m_flushed`, from where
 * publishFlushed() takes them all and emits them. One mutex guards both lists and is released
 * before the signal.
 */
#include "messaging/change_data_manager.h"

#include "runtime/log.h"
#include "runtime/singleton.h"

ChangeDataManager& ChangeDataManager::instance()
{
    return mainThreadSingleton<ChangeDataManager>();
}

ChangeDataManager::ChangeDataManager()
{
    // Lets the signal's argument travel through queued connections to other threads.
    qRegisterMetaType<gpb_server::ChangeVectorResponse>("gpb_server::ChangeVectorResponse");
}

void ChangeDataManager::addChangeDataPacket(gpb_server::ChangePacket&& packet)
{
    if (!packet.IsInitialized()) {
        logMessage(kLogFatal,
                   "[%1] The packet (requestType: %2) is not initialized correctly, not adding it "
                   "in the queue. Missing fields: %3",
                   __func__,
                   packet.has_change_type()
                       ? gpb_server::AdminRequestType_Name(packet.change_type())
                       : "N.A.",
                   packet.InitializationErrorString());
        return;
    }
    const std::lock_guard lock(m_mutex);
    *m_pending.add_change() = std::move(packet);
}

void ChangeDataManager::addChangePacket(const gpb_server::ChangePacket& packet)
{
    // Copies the packet, as the other method moves from its argument.
    addChangeDataPacket(gpb_server::ChangePacket(packet));
}

void ChangeDataManager::clearQueue()
{
    const std::lock_guard lock(m_mutex);
    m_pending.Clear();
}

void ChangeDataManager::flush()
{
    {
        const std::lock_guard lock(m_mutex);
        // Appended, because an earlier flush may still be waiting there.
        for (gpb_server::ChangePacket& packet : *m_pending.mutable_change())
            *m_flushed.add_change() = std::move(packet);
        // Moving leaves emptied packets in the list; they would be sent with the next flush.
        m_pending.Clear();
    }
    // One thread alone publishes: two could overtake each other on the way to the bus.
    QMetaObject::invokeMethod(this, &ChangeDataManager::publishFlushed);
}

void ChangeDataManager::publishFlushed()
{
    gpb_server::ChangeVectorResponse packets;
    {
        const std::lock_guard lock(m_mutex);
        // Takes everything at once and leaves the list empty. The signal is emitted without the
        // lock, so a slot may queue further changes without a deadlock.
        packets.Swap(&m_flushed);
    }
    // After two quick flushes from another thread, the first call may publish both batches and the
    // second find nothing.
    if (packets.change_size() > 0)
        emit publishChangePackets(packets);
}
