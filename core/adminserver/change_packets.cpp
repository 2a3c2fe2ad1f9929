/*
 * Fills the change packets that say which objects a request touched and how it ended.
 * collectRequestObjects takes the keys from the numbered fields of the request, and
 * lookUpRequestObjects gets from the database what those fields don't hold. The look-up has to
 * come second, since collecting sets all four keys and would overwrite what it found.
 * AdminRequestData keeps a packet as a template, which its setters fill and makeChangePacket
 * copies and completes. The copy takes the result the reply has at that moment, so it must be made
 * once the result is settled.
 */
#include "adminserver/change_packets.h"

#include "adminserver/admin_request.h"

using gpb_server::ChangePacket;

namespace {

void assign(gpb_server::ObjectKey& target, const ObjectKey& key)
{
    target.set_objecttype(key.type);
    target.set_objectid(key.id);
}

ObjectKey keyIn(const gpb_server::AdminRequest& request, const ObjectSlot& slot)
{
    // The slot's field number is the index, so 3 reads datafield3(). Index 0 holds a constant 0: a
    // slot without a field gets the id 0, which means no object. The number must lie between 0 and
    // 8.
    const quint64 fields[] = {0,
                              request.datafield1(),
                              request.datafield2(),
                              request.datafield3(),
                              request.datafield4(),
                              request.datafield5(),
                              request.datafield6(),
                              request.datafield7(),
                              request.datafield8()};
    // For other types than Device the upper half is dropped below: 0x100000005 becomes 5.
    const quint64 id = fields[slot.field];
    // Only the items of the clients' tree have more than 32 bits.
    return {slot.type, slot.type == KeyType::Device ? id : quint32(id)};
}

// Replaces object, parent, name and comment together, so nothing of an earlier object is left
// among them.
void describe(ChangePacket& packet, const NamedObject& object)
{
    setObjectID(packet, object.key);
    setParentID(packet, object.parent);
    packet.set_name(object.name);
    packet.set_comment(object.comment);
}

} // namespace

void setObjectID(ChangePacket& packet, const ObjectKey& key)
{
    // mutable_ creates the key if need be, so from here on has_objectid() is true even for the id
    // 0.
    assign(*packet.mutable_objectid(), key);
}

void setParentID(ChangePacket& packet, const ObjectKey& key)
{
    assign(*packet.mutable_parentid(), key);
}

void setFilesetID(ChangePacket& packet, const ObjectKey& key)
{
    assign(*packet.mutable_filesetid(), key);
}

void setFilesetRevision(ChangePacket& packet, const ObjectKey& key)
{
    assign(*packet.mutable_filesetrevision(), key);
}

void setNameAndComment(ChangePacket& packet, const gpb_server::NameComment& texts)
{
    packet.set_name(texts.name());
    packet.set_comment(texts.comment());
}

void setChangePacketPayload(ChangePacket& packet, const google::protobuf::MessageLite& state)
{
    // The partial form doesn't insist on required fields: a state that lacks some is stored all
    // the same.
    packet.set_payload(state.SerializePartialAsString());
}

void setChangePacketPreviousPayload(ChangePacket& packet,
                                    const google::protobuf::MessageLite& state)
{
    packet.set_previous_payload(state.SerializePartialAsString());
}

void collectRequestObjects(const gpb_server::AdminRequest& request, const ObjectSlots& objects,
                           ChangePacket& packet)
{
    setObjectID(packet, keyIn(request, objects.object));
    setParentID(packet, keyIn(request, objects.parent));
    setFilesetID(packet, keyIn(request, objects.fileset));
    setFilesetRevision(packet, keyIn(request, objects.revision));
}

void lookUpRequestObjects(const ZT::DatabaseConnectionPtr& connection,
                          const gpb_server::AdminRequest& request, const ObjectSlots& objects,
                          ChangePacket& packet)
{
    switch (objects.lookUp) {
    case ObjectSlots::Nothing:
        break;
    case ObjectSlots::FileOwner:
        // The request names just a file here. Where the database knows no owner, the fileset and
        // revision keys stay as they were.
        if (const auto owner =
                dbFileOwner(connection, quint32(keyIn(request, objects.object).id))) {
            setFilesetID(packet, {KeyType::Fileset, owner->fileset});
            setFilesetRevision(packet, {KeyType::FilesetRevision, owner->revision});
        }
        break;
    case ObjectSlots::FilesetOrGroup:
        // The number alone doesn't say which of the two it is. The fileset is tried first, and a
        // group is looked up only if there is none; describe then also puts the type that was
        // found into the packet.
        for (const quint32 type : {KeyType::Fileset, KeyType::FilesetGroup}) {
            if (const auto object = dbNamedObject(connection, {type, request.datafield2()}))
                return describe(packet, *object);
        }
        break;
    case ObjectSlots::Item:
        // If the item isn't found, the packet keeps the keys from the request and gets no name.
        if (const auto item = dbNamedObject(connection, {KeyType::Device, request.datafield2()})) {
            describe(packet, *item);
            packet.set_serialormacstr(item->serialOrMac);
        }
        break;
    }
}

namespace ZT {

void AdminRequestData::setChangedObjects(quint32 type, quint64 id, qint64 parent, qint64 fileset)
{
    setObjectID(changePacket, {type, id});
    // -1 means not given and leaves the key as it is, while 0 is written like any other id.
    if (parent != -1)
        setParentID(changePacket, {KeyType::FilesetGroup, quint64(parent)});
    if (fileset != -1)
        setChangedFileset(quint64(fileset));
}

void AdminRequestData::setChangedFileset(quint64 id)
{
    setFilesetID(changePacket, {KeyType::Fileset, id});
}

void AdminRequestData::setChangeUserData(qint32 value)
{
    // A negative value wraps around, -1 to 4294967295; a reader gets it back by casting to qint32.
    changePacket.set_user_data(quint32(value));
}

ChangePacket AdminRequestData::makeChangePacket() const
{
    return makeChangePacket(code());
}

ChangePacket AdminRequestData::makeChangePacket(gpb_server::AdminRequestType type) const
{
    // Works on a copy, so one request can make several packets, of different types too, from the
    // same template.
    ChangePacket packet = changePacket;
    packet.set_change_type(type);
    if (!session.isEmpty())
        packet.set_change_owner_session_key_hash(session.sessionKeyHash.toStdString());
    packet.set_request_result(quint32(reply.result()));
    // Readers count on these, also where nobody has set them.
    packet.set_user_data(packet.user_data());
    // mutable_ creates a missing key and assign sets its type and id, so all four are present
    // afterwards. Whether a key names an object can then be seen only from its id.
    for (gpb_server::ObjectKey* key :
         {packet.mutable_objectid(), packet.mutable_parentid(), packet.mutable_filesetid(),
          packet.mutable_filesetrevision()})
        assign(*key, objectKeyOf(*key));
    return packet;
}

void AdminRequestData::addChangePacket(ChangePacket packet)
{
    m_packets.push_back(std::move(packet));
}

void AdminRequestData::addAuditRecord(ChangePacket packet)
{
    m_auditRecords.push_back(std::move(packet));
}

void AdminRequestData::queueObjectChangePackets(const std::vector<NamedObject>& objects,
                                                const ObjectKey& filesetKey, qint32 userData)
{
    // Made once for all objects: type, session, result, fileset and user data are the same in each
    // packet, and describe replaces the rest in every copy. An empty list queues nothing.
    ChangePacket base = makeChangePacket();
    base.set_user_data(quint32(userData));
    setFilesetID(base, filesetKey);
    // Room for the whole batch at once, so adding the copies doesn't move the packets already
    // queued again.
    m_packets.reserve(m_packets.size() + objects.size());
    for (const NamedObject& object : objects)
        describe(m_packets.emplace_back(base), object);
}

} // namespace ZT
