/*
 * Packs change packets into JSON messages of bounded size. changeMessages() hands the packets in
 * order to one Messages object, which gathers their JSON texts in m_packets, closes a message when
 * the next text no longer fits, and gives out the list through take(). A packet that exceeds the
 * room is reduced in add(), which calls itself with smaller packets until they fit or only the
 * keys of the head are left.
 */
#include "messaging/change_messages.h"

#include "proto/messages.h"
#include "runtime/log.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

using gpb_server::ChangePacket;

namespace {

constexpr QByteArrayView kOpening("{\"change\": [\n");
constexpr QByteArrayView kClosing("]}\n");

// Calls `visit` with each list of `from`, and with a function that gives the same list of a packet.
template <typename Visit>
void forEachList(const ChangePacket& from, Visit visit)
{
    visit(from.ucg_data(), [](ChangePacket& to) { return to.mutable_ucg_data(); });
    visit(from.ucg_status_data(), [](ChangePacket& to) { return to.mutable_ucg_status_data(); });
    visit(from.moved_item_response().items(),
          [](ChangePacket& to) { return to.mutable_moved_item_response()->mutable_items(); });
    visit(from.delete_item_response().items(),
          [](ChangePacket& to) { return to.mutable_delete_item_response()->mutable_items(); });
    visit(from.associations().associations(),
          [](ChangePacket& to) { return to.mutable_associations()->mutable_associations(); });
}

qsizetype entryCount(const ChangePacket& packet)
{
    qsizetype count = 0;
    forEachList(packet, [&](const auto& list, auto) { count += list.size(); });
    return count;
}

// Must clear the same lists that forEachList() visits. One that is cleared only here would be lost
// when a packet is split, and one that is only visited there would come in full with every share.
ChangePacket headOf(ChangePacket packet)
{
    packet.clear_ucg_data();
    packet.clear_ucg_status_data();
    packet.clear_moved_item_response();
    packet.clear_delete_item_response();
    packet.clear_associations();
    return packet;
}

// The entries from `begin` to before `end`, counted through all lists.
ChangePacket shareOf(const ChangePacket& packet, ChangePacket head, qsizetype begin, qsizetype end)
{
    forEachList(packet, [&](const auto& list, auto listOf) {
        // Both bounds are relative to the current list. With lists of 3 and 4 entries, the range 2
        // to 5 takes entry 2 of the first, then becomes -1 to 2 and takes entries 0 and 1 of the
        // second.
        const qsizetype size = list.size();
        for (qsizetype i = std::max<qsizetype>(begin, 0); i < std::min(end, size); ++i)
            *listOf(head)->Add() = list[int(i)];
        begin -= size;
        end -= size;
    });
    return head;
}

class Messages {
public:
    explicit Messages(qsizetype limit) : m_room(limit - kOpening.size() - kClosing.size()) {}

    void add(const ChangePacket& packet)
    {
        const QByteArray json = protobufToJson(packet);
        if (json.size() <= m_room)
            return append(json);

        const ChangePacket head = headOf(packet);
        const qsizetype entries = entryCount(packet);
        if (entries > 1 && protobufToJson(head).size() < m_room) {
            // A text of 250 bytes in a room of 100 gives 3 shares, and 7 entries are then cut at 2
            // and 4. There are at least two shares here, each with fewer entries than the packet,
            // so the recursion ends.
            const qsizetype shares = std::min(entries, json.size() / m_room + 1);
            for (qsizetype i = 0; i < shares; ++i)
                add(shareOf(packet, head, entries * i / shares, entries * (i + 1) / shares));
        } else if (packet.has_payload() || packet.has_previous_payload()) {
            logTooLarge(packet, json, "payloads");
            ChangePacket lighter = packet;
            lighter.clear_payload();
            lighter.clear_previous_payload();
            // Can't come back to this branch, as both payloads are gone, but the packet may now be
            // split by its entries.
            add(lighter);
        } else {
            logTooLarge(packet, json, "contents");
            ChangePacket keys = head;
            keys.clear_name();
            keys.clear_comment();
            keys.clear_serialormacstr();
            keys.clear_fileset_data();
            append(protobufToJson(keys));
        }
    }

    QByteArrayList take()
    {
        finishMessage();
        return std::move(m_messages);
    }

private:
    static void logTooLarge(const ChangePacket& packet, const QByteArray& json, const char* what)
    {
        logMessage(kLogWarn,
                   "A change packet of type %1 is too large for the message bus (%2 bytes), "
                   "publishing it without its %3",
                   gpb_server::AdminRequestType_Name(packet.change_type()), json.size(), what);
    }

    void append(const QByteArray& json)
    {
        // The 1 is for the comma. The first text needs none, but then there is nothing to finish
        // either, so a text that fills the room exactly still goes in.
        if (m_packets.size() + 1 + json.size() > m_room)
            finishMessage();
        if (!m_packets.isEmpty())
            m_packets += ',';
        m_packets += json;
    }

    void finishMessage()
    {
        if (!m_packets.isEmpty())
            m_messages.append(std::exchange(m_packets, {}).prepend(kOpening).append(kClosing));
    }

    const qsizetype m_room; // for the packets of one message
    QByteArray m_packets;
    QByteArrayList m_messages;
};

} // namespace

QByteArrayList changeMessages(const gpb_server::ChangeVectorResponse& packets, qsizetype limit)
{
    Messages messages(limit);
    for (const ChangePacket& packet : packets.change())
        messages.add(packet);
    return messages.take();
}
