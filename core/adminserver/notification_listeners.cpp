/*
 * Takes notices from the message bus and passes them on to the audit file or to the consoles.
 * Audit messages are written directly in the subscription's callback. Notices of a Chromebook
 * synchronization first go through queueNotice, which bounds the memory that waiting ones may
 * take; chromebooksSynchronized then loads the items and queues change packets for units, new
 * users, modified users and removed items, in this order, before it flushes them.
 */
#include "adminserver/notification_listeners.h"

#include "admindb/clients/items.h"
#include "adminserver/admin_threads.h"
#include "adminserver/audit/audit_file.h"
#include "messaging/change_data_manager.h"
#include "messaging/messaging_controller.h"
#include "rest/json.h"
#include "runtime/budget.h"
#include "runtime/db/database_mgr.h"
#include "runtime/log_throttle.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/names/object_key.h"
#include "runtime/names/object_types.h"

#include <QJsonArray>

#include <list>

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

using gpb_server::ChangePacket;
using Item = gpb_server::UserClientGroupCloneData;

namespace {

// A value that isn't an array gives an empty list, and an element that isn't an integer becomes 0.
std::vector<ucgid_t> idsOf(const QJsonValue& value)
{
    std::vector<ucgid_t> ids;
    for (const QJsonValue& id : value.toArray())
        ids.push_back(ucgid_t(id.toInteger()));
    return ids;
}

// Whoever adds the units one after the other finds each one's parent.
std::list<const Item*> parentsFirst(std::list<const Item*> units)
{
    std::unordered_set<ucgid_t> ids;
    for (const Item* unit : units)
        ids.insert(unit->id());
    // A list, because its iterators stay valid while other units are inserted; `places` keeps one
    // for each unit that has been placed.
    std::list<const Item*> ordered;
    std::unordered_map<ucgid_t, std::list<const Item*>::iterator> places;
    // Puts a unit right behind its parent, or at the end when its parent isn't among the units.
    // False means that the parent is among them but has no place yet.
    const auto place = [&](const Item* unit) {
        auto next = ordered.end();
        if (ids.contains(unit->parent_id())) {
            const auto parent = places.find(unit->parent_id());
            if (parent == places.end())
                return false;
            // A sibling that is placed later comes to stand before the earlier ones: B and then C
            // under A gives A, C, B.
            next = std::next(parent->second);
        }
        places[unit->id()] = ordered.insert(next, unit);
        return true;
    };
    // remove_if takes out the units that could be placed, and a pass that places none ends the
    // loop. For C under B under A, given in the order C, B, A, the first pass places A, the second
    // B and the third C.
    while (units.remove_if(place) > 0) {
    }
    // Units below such a circle are left over as well. All are appended in the order they had, so
    // none is lost.
    ordered.splice(ordered.end(), units); // these are their own ancestors
    return ordered;
}

// The unit's name, comment and ids stand in the packet's own fields as well as in its single item.
ChangePacket unitPacket(const Item& unit, bool isNew)
{
    ChangePacket packet;
    packet.set_change_type(isNew ? gpb_server::ZTS_NEW_GROUP : gpb_server::ZTS_CHANGE_GROUP);
    packet.set_name(unit.name());
    packet.set_comment(unit.comment());
    packet.set_serialormacstr(unit.serialormac());
    packet.mutable_objectid()->set_objecttype(KeyType::Device);
    packet.mutable_objectid()->set_objectid(unit.id());
    packet.mutable_parentid()->set_objecttype(KeyType::Device);
    packet.mutable_parentid()->set_objectid(unit.parent_id());
    *packet.add_ucg_data() = unit;
    return packet;
}

// All users of one kind share a packet, whereas each unit gets its own.
void queueUsers(const std::vector<const Item*>& users, gpb_server::AdminRequestType change)
{
    if (users.empty())
        return;
    ChangePacket packet;
    packet.set_change_type(change);
    for (const Item* user : users)
        *packet.add_ucg_data() = *user;
    ChangeDataManager::instance().addChangePacket(packet);
}

void queueRemoved(const std::vector<ucgid_t>& ids)
{
    if (ids.empty())
        return;
    ChangePacket packet;
    packet.set_change_type(gpb_server::ZTS_UCG_BATCH_DELETE);
    for (const ucgid_t id : ids) {
        gpb_server::DeleteItem& item = *packet.mutable_delete_item_response()->add_items();
        item.set_id(id);
        // A notice gives only the ids of what was removed, and nothing here looks up their types.
        item.set_type(0);
    }
    ChangeDataManager::instance().addChangePacket(packet);
}

// Notices wait for as long as the database is away. Each counts as 8 KiB at least.
void queueNotice(const msg::Message& message, void (*handle)(const msg::Message&))
{
    constexpr qint64 kSmallestShare = 8 << 10;
    // One budget of 64 MiB for all calls. At the smallest share of 8 KiB, that is room for 8192
    // waiting notices.
    static constinit Budget waiting(64 << 20);
    // The queued function holds the share, so it stays taken until the notice has been handled.
    const auto share = std::make_shared<Budget::Share>(
        waiting.take(std::max(message.memorySize(), kSmallestShare)));
    static LogThrottle throttle;
    // A notice that gets no share is dropped, not put off. The throttle is static, so that it
    // works across calls.
    if (*share)
        admin_threads::runInOrder(message.subjectText(),
                                  [message, handle, share] { handle(message); });
    else
        throttle.log(kLogFatal, "Too many notices on <%1> wait: consoles won't learn of this one",
                     message.subject);
}

} // namespace

MDMAuditLogReceiver::MDMAuditLogReceiver(QObject* parent, msg::MessagingControllerBase* controller)
    : QObject(parent)
{
    if (controller)
        msg::nats::subscribe(*controller, {{}, {}, nats_subjects::kApiAuditlog}, this,
                             [this](const msg::Message& message) { writeToAuditFile(message); });
}

void MDMAuditLogReceiver::writeToAuditFile(const msg::Message& message)
{
    const QJsonObject body = jsonObjectFromBytes(message.data);
    if (body.isEmpty()) // any device can have the bus send these, until the disk is full
        return;
    // Text that is no address gives a null address, and the record is written all the same.
    QHostAddress address(body["ip"].toString());
    address.setScopeId({}); // any text at all, which would stand first in the line
    // Fields that the message lacks become empty strings. The administrator's id is stored where
    // other records have a session key hash.
    const AuditContext administrator{.userName = body["admin_name"].toString(),
                                     .address = address,
                                     .sessionKeyHash = body["admin_id"].toString()};
    ZT::AuditFileWriter::instance().writeRecord(administrator, body["message"].toString());
}

InventoryNotificationListener::InventoryNotificationListener(
    QObject* parent, msg::MessagingControllerBase* controller)
    : QObject(parent)
{
    if (controller)
        msg::nats::subscribe(
            *controller, {{}, {}, nats_subjects::kChromebooksSync}, this,
            [](const msg::Message& message) { queueNotice(message, chromebooksSynchronized); });
}

// The notice brings only ids; names, parents and types are read from the database when it is
// handled, so consoles get the state of that moment, not of the synchronization.
void InventoryNotificationListener::chromebooksSynchronized(const msg::Message& message)
{
    constexpr char function[] =
        "void InventoryNotificationListener::chromebooksSynchronized(const msg::Message&)";
    logMessage(kLogDebug, "[%1], Start.", function);
    const QJsonObject body = jsonObjectFromBytes(message.data);
    const std::vector<ucgid_t> added = idsOf(body["new"]);
    const std::vector<ucgid_t> modified = idsOf(body["modified"]);
    const std::vector<ucgid_t> removed = idsOf(body["removed"]);

    const std::unordered_set<ucgid_t> newIds(added.begin(), added.end());
    // New and modified items are loaded together. An id that stands in both lists is treated as
    // new, because only newIds is asked below.
    std::unordered_set<ucgid_t> ids = newIds;
    ids.insert(modified.begin(), modified.end());
    const std::map<ucgid_t, Item> items =
        dbUserClientsGroupsData(ZT::DatabaseMgr::getConnection(), ids);

    // These lists point into `items`, which has to stay unchanged until the packets have been
    // queued.
    std::list<const Item*> units;
    std::vector<const Item*> newUsers;
    std::vector<const Item*> modifiedUsers;
    for (const auto& [id, item] : items) {
        if (item.type() == ItemType::Group) // an organisational unit
            units.push_back(&item);
        else
            (newIds.contains(id) ? newUsers : modifiedUsers).push_back(&item);
    }

    // A new user may belong to a new unit, so the units are queued before the users.
    logMessage(kLogTrace, "[%1], Send Change packets for %2 groups.", function, units.size());
    for (const Item* unit : parentsFirst(std::move(units))) {
        const bool isNew = newIds.contains(unit->id());
        logMessage(kLogDebug, "Generating change packet for GSuite OU (%1, %2, %3)",
                   isNew ? "create" : "modify", unit->id(), unit->name());
        ChangeDataManager::instance().addChangePacket(unitPacket(*unit, isNew));
    }
    logMessage(kLogTrace, "[%1], Send Change packet for %2 new users.", function, newUsers.size());
    queueUsers(newUsers, gpb_server::ZTS_NEW_USERS);
    logMessage(kLogTrace, "[%1], Send Change packet for %2 modified users.", function,
               modifiedUsers.size());
    queueUsers(modifiedUsers, gpb_server::ZTS_CHANGE_USER);
    queueRemoved(removed);
    logMessage(kLogTrace, "[%1], Send Change packets for %2 deleted ucgs.", function,
               removed.size());
    // Nobody may make a request for hours.
    ChangeDataManager::instance().flush();
}
