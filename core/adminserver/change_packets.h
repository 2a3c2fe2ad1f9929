// Filling change packets. How they leave a request is told in admin_request.h.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/names/object_key.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

void setObjectID(gpb_server::ChangePacket& packet, const ObjectKey& key);
void setParentID(gpb_server::ChangePacket& packet, const ObjectKey& key);
void setFilesetID(gpb_server::ChangePacket& packet, const ObjectKey& key);
void setFilesetRevision(gpb_server::ChangePacket& packet, const ObjectKey& key);
void setNameAndComment(gpb_server::ChangePacket& packet, const gpb_server::NameComment& texts);
// Preferences lose their secrets by themselves when the packet leaves its request.
void setChangePacketPayload(gpb_server::ChangePacket& packet,
                            const google::protobuf::MessageLite& state);
void setChangePacketPreviousPayload(gpb_server::ChangePacket& packet,
                                    const google::protobuf::MessageLite& state);

inline ObjectKey objectKeyOf(const gpb_server::ObjectKey& key)
{
    return {key.objecttype(), key.objectid()};
}

// Where a request says what it is about.
struct ObjectSlot {
    quint32 type = 0;
    int field = 0; // the data field with the id; 0: none
};

struct ObjectSlots {
    // What the database adds.
    enum LookUp {
        Nothing,
        FileOwner,      // fileset and revision of the object
        FilesetOrGroup, // these two: object, parent and texts of what the second data field names
        Item,
    };

    ObjectSlot object = {};
    ObjectSlot parent = {};
    ObjectSlot fileset = {};
    ObjectSlot revision = {};
    LookUp lookUp = Nothing;
};

// The keys that the request's data fields give, and then those that are looked up.
void collectRequestObjects(const gpb_server::AdminRequest& request, const ObjectSlots& objects,
                           gpb_server::ChangePacket& packet);
void lookUpRequestObjects(const ZT::DatabaseConnectionPtr& connection,
                          const gpb_server::AdminRequest& request, const ObjectSlots& objects,
                          gpb_server::ChangePacket& packet);
