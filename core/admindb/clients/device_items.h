// Phones, tablets and Chromebooks in the tree. They don't log on: the web application tells which
// have enrolled, by the id that each got at that (an Apple device's UDID) and by its serial.
//
// A device is the item that has its id, else the one of its kind that has its serial: a device that
// was reset has a new id. Its name says nothing, since people change it, nor does a serial that
// many share (isFillerSerial).
//
// All of it runs in the caller's transaction, who holds kNewClientsLock.
#pragma once

#include "admindb/clients/client_context.h"
#include "admindb/clients/items.h"

#include <span>

struct MobileDevice {
    QString id{};                 // empty for one that hasn't enrolled yet
    DB_UserCloneGroupItem item{}; // as it would be made; then the one that the device has, or gets
    // When the web application first named the id, in seconds since 1970; 0 when a person does.
    qint64 firstAnnounced = 0;
    bool hasItem = false;

    int refusal = 0;         // why it gets none (result_codes.h)
    bool isOutdated = false; // an earlier enrolment: the item stays with a later one
    bool isWritten = false;
    QString platform{}; // of an Apple device, as the web application calls it: "IOS"
};
// All of one type, and with one state for new items.
using MobileDevices = std::span<MobileDevice* const>;

// Others who add clients wait for about a second meanwhile.
constexpr size_t kMostDevicesAtOnce = 5000;

// Finds their items. A new one of an Apple device is to have the id and the name that the web
// application has for it already.
//
// An item goes over to another id when the web application has no record of its present one any
// more, or has seen the other one later. An Android device may be announced before it has a record,
// but also for years after it was reset: its new id is seen meanwhile, which tells the two apart.
void dbFindDeviceItems(const ZT::DatabaseConnectionPtr& connection, MobileDevices devices);

// Makes the items that are missing, notes the ids of all, and queues their inventory records. For
// devices that have been found neither refused nor outdated.
void dbWriteDeviceItems(ClientContext& context, MobileDevices devices, bool areEnrolled);

// With the id that the device has, if any.
PendingClients::Client deviceRecord(const DB_UserCloneGroupItem& item, const QString& id,
                                    bool isEnrolled);
