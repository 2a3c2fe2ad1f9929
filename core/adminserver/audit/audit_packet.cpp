/*
 * Wraps a change packet in an audit packet and puts names beside its ids. makeAuditPacket goes
 * through the keys, then the moved, deleted and associated items, and finally what the change type
 * calls for. Steps that need names for a list collect its ids first and look them up together,
 * through one Names object that holds the connection and turns failures into empty results.
 * completeByType has to come last, because it clears and rewrites packet fields that nameKeys
 * still reads.
 */
#include "adminserver/audit/audit_packet.h"

#include "admindb/access/object_names.h"
#include "adminserver/audit/audit_rows.h"
#include "filesets/properties/scripts.h"
#include "inventory/ZTIClient.h"
#include "runtime/log.h"
#include "runtime/names/object_types.h"

#include <QCoreApplication>

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

using gpb_server::AuditChangePacket;
using gpb_server::ChangePacket;

namespace {

constexpr quint64 kTopFilesetGroup = 99;

std::string rootName()
{
    return QObject::tr("(root)").toStdString();
}

// Empty when there is none.
const std::string& nameIn(const ObjectNames& names, quint64 id)
{
    // Static because a reference is returned, which must outlive the call. For a name that is
    // found the reference points into the map, so the caller has to keep the map alive while using
    // it.
    static const std::string none;
    const auto found = names.find(id);
    return found == names.end() ? none : found->second;
}

// `id` is a pointer to the getter that yields the id, such as &MoveItem::pid, so one function
// serves lists of different messages.
template <typename List, typename Id>
ObjectIds idsOf(const List& list, Id id)
{
    ObjectIds ids;
    for (const auto& entry : list)
        ids.insert(std::invoke(id, entry));
    return ids;
}

// The lookups for one audit record. Callers get an empty map both when nothing was found and when
// reading failed, and leave the name out in either case, so a database failure doesn't stop the
// record from being made.
class Names {
public:
    explicit Names(ZT::DatabaseConnectionPtr connection) : m_connection(std::move(connection)) {}

    ObjectNames ofAll(quint32 keyType, const ObjectIds& ids)
    {
        return lookUp([&] { return dbObjectNames(m_connection, keyType, ids); });
    }
    // Returns a copy: the map that nameIn points into is a temporary and ends with this statement.
    std::string of(quint32 keyType, quint64 id) { return nameIn(ofAll(keyType, {id}), id); }
    RevisionNames revisionsOf(const ObjectIds& filesets)
    {
        return lookUp([&] { return dbRevisionNames(m_connection, filesets); });
    }

private:
    // Runs one read and gives its result, or an empty one of the same type if there is no
    // connection or the read throws.
    template <typename Read>
    std::invoke_result_t<Read> lookUp(Read read)
    {
        constexpr char kFailure[] = "Names for an audit record could not be read: %1";
        try {
            if (m_connection)
                return read();
        } catch (const ZT::DatabaseSQLException& exception) {
            // Only this statement's names are lost; the connection is kept and later lookups still
            // run.
            logMessage(kLogFatal, kFailure, exception.what());
        } catch (const ZT::DatabaseMgrException& exception) {
            logMessage(kLogFatal, kFailure, exception.what());
            // Drops this object's own pointer, not the caller's. From here on each lookup finds it
            // null and returns empty at once.
            m_connection.reset(); // each further attempt would keep the console waiting
        }
        return {};
    }

    ZT::DatabaseConnectionPtr m_connection;
};

// False when they are the same, or no such messages.
template <typename State>
bool readChangedStates(const ChangePacket& packet, State& now, State& before)
{
    // The payloads are compared first, which spares parsing when nothing changed.
    // ParsePartialFromString followed by IsInitialized() accepts the same data as ParseFromString,
    // but writes no protobuf error to the log when required fields are missing. An absent previous
    // payload reads as empty bytes and passes only if the message has no required fields.
    return packet.payload() != packet.previous_payload() &&
           now.ParsePartialFromString(packet.payload()) && now.IsInitialized() &&
           before.ParsePartialFromString(packet.previous_payload()) && before.IsInitialized();
}

// Names the object, the fileset and its revision, as far as the packet has them. An id of 0 stands
// for no key and gets no name.
void nameKeys(AuditChangePacket& audit, Names& names)
{
    const ChangePacket& packet = audit.packet();
    const gpb_server::ObjectKey& object = packet.objectid();
    // This group is shown as the root and isn't looked up; the same id with another key type goes
    // the normal way.
    if (object.objecttype() == KeyType::FilesetGroup && object.objectid() == kTopFilesetGroup)
        audit.set_objectstr(rootName());
    else if (object.objectid() != 0)
        audit.set_objectstr(names.of(object.objecttype(), object.objectid()));

    // A key of type AdminUniqueId in this field is not a fileset id, so looking it up among
    // filesets could give the name of an unrelated one.
    const quint64 fileset = packet.filesetid().objectid();
    if (fileset == 0 || packet.filesetid().objecttype() == KeyType::AdminUniqueId)
        return;
    audit.set_filesetstr(names.of(KeyType::Fileset, fileset));
    // If the fileset has no name, its revision isn't asked for either.
    if (audit.filesetstr().empty() || packet.filesetrevision().objectid() == 0)
        return;
    // Not const, since operator[] below adds an empty list for a fileset that wasn't found, and
    // the loop then does nothing.
    RevisionNames revisions = names.revisionsOf({fileset});
    for (const RevisionName& revision : revisions[fileset]) {
        if (revision.id == packet.filesetrevision().objectid())
            audit.set_revisionstr(revision.name);
    }
}

void addMovedItems(AuditChangePacket& audit, Names& names)
{
    const auto& moves = audit.packet().moved_item_response().items();
    // Items and their parents are both named from the Device keys, so one lookup covers the two id
    // lists.
    ObjectIds ids = idsOf(moves, &gpb_server::MoveItem::id);
    ids.merge(idsOf(moves, &gpb_server::MoveItem::pid));
    const ObjectNames items = names.ofAll(KeyType::Device, ids);
    for (const gpb_server::MoveItem& move : moves) {
        gpb_server::AuditMoveItem& entry = *audit.mutable_moved_items()->add_audititems();
        *entry.mutable_moveitem() = move;
        // The raw move is kept even if the item has no name; only the texts are left out, the
        // parent's included.
        if (nameIn(items, move.id()).empty())
            continue;
        entry.set_idstr(nameIn(items, move.id()));
        // Parent 0 is the top level. A move of item 12 to parent 0 gets the name of 12 and
        // "(root)"; with an unknown parent the parent's text stays unset.
        if (move.pid() == 0)
            entry.set_pidstr(rootName());
        else if (items.contains(move.pid()))
            entry.set_pidstr(nameIn(items, move.pid()));
    }
}

// Needs no lookup: the name comes with the deleted item in the packet. It goes to idstr alone,
// while the inner item gets just the id, so the name isn't there twice.
void addDeletedItems(AuditChangePacket& audit)
{
    for (const gpb_server::DeleteItem& item : audit.packet().delete_item_response().items()) {
        gpb_server::AuditDeleteItem& entry =
            *audit.mutable_deleted_items()->add_audit_delete_items();
        entry.mutable_deleteitem()->set_id(item.id());
        if (item.has_name())
            entry.set_idstr(item.name());
    }
}

// The last of the pinned revisions, or else the default one.
void nameRevision(gpb_server::AuditAssociation& entry, const std::vector<RevisionName>& revisions)
{
    const auto& pinned = entry.association().pinned_fileset_revisions();
    for (const quint32 id : pinned) {
        const auto found = std::ranges::find(revisions, id, &RevisionName::id);
        if (found == revisions.end())
            continue;
        // No break here, so a later match overwrites an earlier one: with 3 and 7 pinned and both
        // known, 7 remains. If 7 is unknown, it is skipped and 3 stays.
        entry.set_revisionname(found->name);
        entry.set_revisionid(id);
    }
    const auto standard = std::ranges::find(revisions, true, &RevisionName::isDefault);
    // The default stands in only when nothing is pinned. If revisions are pinned but none of them
    // is known, the entry gets no revision at all rather than a wrong one.
    if (pinned.empty() && standard != revisions.end()) {
        entry.set_revisionname("<default> " + standard->name);
        entry.set_revisionid(standard->id);
    }
}

// Names the client and the target of each association. The lookups are done before the loop, so
// their number is the same for one association and for a thousand.
void addAssociations(AuditChangePacket& audit, Names& names)
{
    const auto& associations = audit.packet().associations().associations();
    // The id alone doesn't tell whether the target is a group or a fileset, so all targets are
    // looked up as both.
    const ObjectIds targets = idsOf(associations, &gpb_server::Association::fileset_or_group_id);
    const ObjectNames clients =
        names.ofAll(KeyType::Device, idsOf(associations, &gpb_server::Association::user_id));
    const ObjectNames groups = names.ofAll(KeyType::FilesetGroup, targets);
    const ObjectNames filesets = names.ofAll(KeyType::Fileset, targets);
    RevisionNames revisions = names.revisionsOf(targets);
    for (const gpb_server::Association& association : associations) {
        gpb_server::AuditAssociation& entry =
            *audit.mutable_associated_items()->add_audit_association();
        *entry.mutable_association() = association;
        entry.set_clientname(nameIn(clients, association.user_id()));
        const quint32 target = association.fileset_or_group_id();
        // The group is tried first, so an id found under both kinds counts as a group. Revisions
        // exist for filesets only; a target found under neither kind keeps just the copied
        // association.
        if (!nameIn(groups, target).empty()) {
            entry.set_filesetname(nameIn(groups, target));
            entry.set_filesetid(target);
        } else if (!nameIn(filesets, target).empty()) {
            entry.set_filesetname(nameIn(filesets, target));
            nameRevision(entry, revisions[target]);
        }
    }
}

void addAttributes(AuditChangePacket& audit)
{
    gpb_server::FileFolderInfo now, before;
    if (!readChangedStates(audit.packet(), now, before))
        return;
    // Has to happen before the moves below, which leave both local messages without their
    // contents.
    keepDifferingAttributes(now, before);
    *audit.mutable_filefolderinfo() = std::move(now);
    *audit.mutable_oldfilefolderinfo() = std::move(before);
}

void addLockedItems(AuditChangePacket& audit, Names& names)
{
    const auto& statuses = audit.packet().ucg_status_data();
    const ObjectNames clients =
        names.ofAll(KeyType::Device, idsOf(statuses, &gpb_server::UserStatusData::ucgid));
    for (const gpb_server::UserStatusData& status : statuses) {
        gpb_server::AuditLockedItem& entry = *audit.mutable_locked_items()->add_audititems();
        // Id and lock state are recorded even when the client has no name.
        entry.set_id(status.ucgid());
        entry.set_locked(status.locked());
        if (clients.contains(status.ucgid()))
            entry.set_name(nameIn(clients, status.ucgid()));
    }
}

// Accepts null for a value without a display name. The context has to be the one under which the
// choices were translated, or the text stays untranslated.
std::string choiceText(const char* text)
{
    return text ? QCoreApplication::translate("ZTIFieldChoice", text).toStdString() : std::string();
}

void addStatesOrModes(AuditChangePacket& audit, Names& names)
{
    const auto& items = audit.packet().ucg_data();
    const ObjectNames clients =
        names.ofAll(KeyType::Device, idsOf(items, &gpb_server::UserClientGroupCloneData::id));
    for (const gpb_server::UserClientGroupCloneData& item : items) {
        auto& entry = *audit.mutable_ucg_data()->add_audititems();
        entry.set_id(item.id());
        if (clients.contains(item.id()))
            entry.set_name(nameIn(clients, item.id()));
        // completeByType sends just two change types here, so whatever isn't a change of state is
        // one of management mode. An entry gets one of the two fields.
        if (audit.packet().change_type() == gpb_server::ZTS_UCG_BATCH_CHANGE_STATE)
            entry.set_state(
                choiceText(ZTIClient::stateDisplayName(ucgStateFromDbValue(item.state()))));
        else
            entry.set_management_mode(choiceText(ZTIClient::managementModeDisplayName(
                ZTIClient::managementModeFromInt(item.management_mode()))));
    }
}

// All scripts of each kind whose list has changed.
void addScripts(AuditChangePacket& audit, Names& names)
{
    ChangePacket& packet = *audit.mutable_packet();
    // Without a previous state there is nothing to compare with, and the packet stays as it is,
    // its object id included.
    if (!packet.has_previous_payload() || packet.payload() == packet.previous_payload())
        return;
    packet.clear_objectid(); // the fileset is named once
    const PropertyMap now = parsePlist(QByteArray::fromStdString(packet.payload()));
    const PropertyMap before = parsePlist(QByteArray::fromStdString(packet.previous_payload()));
    // A reference into the audit packet, so entries added in the loop are already in place; names
    // follow once the ids of all kinds are known.
    auto& entries = *audit.mutable_script_items()->mutable_audit_script();
    for (const ScriptKind kind : allExecutionTypes()) {
        gpb_client::FileToExecuteArray scripts, previous;
        getScriptsFromProperties(kind, now, scripts);
        getScriptsFromProperties(kind, before, previous);
        // Comparing the bytes makes the order of scripts count, so a mere swap is a change. The
        // partial form is used because it tolerates missing required fields. A kind whose last
        // script was removed differs too, but adds no entry, since only the current scripts are
        // listed.
        if (scripts.SerializePartialAsString() == previous.SerializePartialAsString())
            continue;
        for (const gpb_client::FileToExecute& script : scripts.filestoexecute()) {
            gpb_server::AuditScript& entry = *entries.Add();
            entry.set_type(scriptKindDisplayName(kind).toStdString());
            entry.set_id(script.id());
            entry.set_wait(script.wait());
            entry.set_dos_window(script.dos_window());
            *entry.mutable_arguments() = script.arguments();
        }
    }
    // One lookup for the files of all kinds together.
    const ObjectNames files =
        names.ofAll(KeyType::File, idsOf(entries, &gpb_server::AuditScript::id));
    for (gpb_server::AuditScript& entry : entries) {
        if (files.contains(entry.id()))
            entry.set_name(nameIn(files, entry.id()));
    }
}

void addDependencies(AuditChangePacket& audit, Names& names)
{
    gpb_server::FilesetDependencies now, before;
    if (!readChangedStates(audit.packet(), now, before))
        return;
    // Both sides are needed: a dependency that was removed is only in the old list, a new one only
    // in the current list.
    ObjectIds ids = idsOf(now.dependencies(), &gpb_server::FilesetAndRevisionId::filesetid);
    ids.merge(idsOf(before.dependencies(), &gpb_server::FilesetAndRevisionId::filesetid));
    const ObjectNames filesets = names.ofAll(KeyType::Fileset, ids);
    const auto list = [&](const gpb_server::FilesetDependencies& from,
                          gpb_server::AuditFilesetDependenciesResponse& to) {
        for (const gpb_server::FilesetAndRevisionId& needed : from.dependencies()) {
            gpb_server::AuditFilesetDependencies& entry = *to.add_dependencies();
            entry.set_fsid(needed.filesetid());
            // A fileset that is no longer known is still listed, with its id and an empty name.
            entry.set_name(nameIn(filesets, needed.filesetid()));
        }
    };
    // A side without any has no line.
    if (!now.dependencies().empty())
        list(now, *audit.mutable_newdependencies());
    // mutable_olddependencies() would create the block even for an empty list, hence the check.
    if (!before.dependencies().empty())
        list(before, *audit.mutable_olddependencies());
}

void addPreferences(AuditChangePacket& audit, Names& names)
{
    gpb_server::Preferences now, before;
    if (!readChangedStates(audit.packet(), now, before))
        return;
    ObjectNames groups =
        names.ofAll(KeyType::Device,
                    {now.auto_add_new_desktop_clients(), now.auto_add_new_mobile_clients(),
                     before.auto_add_new_desktop_clients(), before.auto_add_new_mobile_clients()});
    // Group 0 is the top level. It is entered after the lookup, so this text holds whatever the
    // database returned for 0.
    groups[0] = rootName();
    const auto fill = [&](gpb_server::AuditPreferences& side, gpb_server::Preferences& values) {
        // The group names are read before the values are moved into the side; afterwards the ids
        // in `values` can't be relied on.
        side.set_desktopgroup(nameIn(groups, values.auto_add_new_desktop_clients()));
        side.set_mobilegroup(nameIn(groups, values.auto_add_new_mobile_clients()));
        *side.mutable_prefs() = std::move(values);
    };
    fill(*audit.mutable_newprefs(), now);
    fill(*audit.mutable_oldprefs(), before);
}

// Adds what only certain changes have. Where a name moves from the packet to a field of the audit
// packet, the original is cleared after it has been copied, so that the record states it once.
void completeByType(AuditChangePacket& audit, Names& names, const QString& owner)
{
    ChangePacket& packet = *audit.mutable_packet();
    switch (packet.change_type()) {
    case gpb_server::ZTS_SET_FOLDER_ATTRIBUTES:
    case gpb_server::ZTS_SET_FILE_ATTRIBUTES:
        return addAttributes(audit);
    case gpb_server::ZTS_SERVER_LOCK_UNLOCK_CLIENT:
        return addLockedItems(audit, names);
    case gpb_server::ZTS_UCG_BATCH_CHANGE_STATE:
    case gpb_server::ZTS_UCG_BATCH_CHANGE_MANAGEMENT_MODE:
        return addStatesOrModes(audit, names);
    case gpb_server::ZTS_SET_FILESET_PROPERTIES:
        return addScripts(audit, names);
    case gpb_server::ZTS_SET_FILESET_DEPENDENCIES:
        return addDependencies(audit, names);
    case gpb_server::ZTS_ADMIN_SET_PREFERENCES:
        return addPreferences(audit, names);
    case gpb_server::ZTS_NEW_FILESET_GROUP:
        if (!packet.has_fileset_data())
            return;
        if (packet.fileset_data().has_name())
            audit.set_filesetstr(packet.fileset_data().name());
        // The id of the new group has to be copied before its data is cleared in the next step.
        packet.mutable_filesetid()->set_objectid(packet.fileset_data().itemid());
        packet.clear_fileset_data();
        return packet.clear_name();
    case gpb_server::ZTS_NEW_GROUP:
        audit.set_objectstr(packet.name());
        return packet.clear_name();
    case gpb_server::ZTS_DELETE_FILESET:
    case gpb_server::ZTS_DELETE_FILESET_GROUP:
        // The name is taken from the packet itself, so it doesn't depend on the deleted object
        // still being in the database.
        packet.clear_objectid();
        audit.set_filesetstr(packet.name());
        return packet.clear_name();
    case gpb_server::ZTS_USERADMIN_SET_FILESETS_GROUPS_PERMISSION:
    case gpb_server::ZTS_USERADMIN_SET_CLIENTS_GROUP_PERMISSION:
        // For these two changes user_data holds the permission level; its name replaces the
        // packet's own, and the administrator's name goes into the fileset text.
        packet.set_name(permissionLevelName(packet.user_data()));
        return audit.set_filesetstr(owner.toStdString());
    default:
        return;
    }
}

} // namespace

// Takes the packet by value and moves it into the result, so the caller's copy is untouched by the
// fields cleared here.
AuditChangePacket makeAuditPacket(const ZT::DatabaseConnectionPtr& connection, ChangePacket packet,
                                  const QString& owner)
{
    AuditChangePacket audit;
    *audit.mutable_packet() = std::move(packet);
    audit.set_ownerstr(owner.toStdString());
    Names names(connection);
    nameKeys(audit, names);
    // The list steps run for each packet, whatever its type. They create their blocks inside the
    // loops, so an empty list leaves no trace in the result.
    addMovedItems(audit, names);
    addDeletedItems(audit);
    addAssociations(audit, names);
    completeByType(audit, names, owner);
    return audit;
}
