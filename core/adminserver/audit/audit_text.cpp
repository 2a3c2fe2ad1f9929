/*
 * Builds the text of an audit record from one AuditChangePacket and hands it to the writer.
 * changeRecordText runs the functions of kBlocks one after another over a single stream, so that
 * table alone sets the order of the text: the header first, then the details. The blocks share
 * nothing but the stream and the packet, which they only read, and a block with nothing to tell
 * leaves no trace. Names pass through auditValue or the quoted helpers, which escape them.
 */
#include "adminserver/audit/audit_text.h"

#include "adminserver/audit/audit_file.h"
#include "adminserver/audit/audit_rows.h"
#include "adminserver/audit/property_rows.h"
#include "adminserver/request_table.h"
#include "runtime/names/object_types.h"

#include <QTextStream>

using gpb_server::AuditChangePacket;
using gpb_server::ChangePacket;

namespace {

// The caller writes the separator or label first and passes the stream on, as in writeKey(out <<
// ", ", …). A key without a name ends after the key itself.
void writeKey(QTextStream& out, const gpb_server::ObjectKey& key, const std::string& name)
{
    writeObjectKey(out, objectKeyOf(key)) << quotedUnlessEmpty("name", name);
}

// None of the literals here holds a line break, while each detail starts with one and a tab. That
// is what keeps the header apart from the lines below it.
void writeHeader(const AuditChangePacket& audit, QTextStream& out)
{
    const ChangePacket& packet = audit.packet();
    out << "Request id: " << gpb_server::AdminRequestType_Name(packet.change_type()).c_str()
        << ", name: '" << adminRequestDescription(packet.change_type()) << "'";
    if (!packet.change_owner_session_key_hash().empty())
        out << ", owner session key hash: " << auditValue(packet.change_owner_session_key_hash());
    out << quotedUnlessEmpty("owner name", audit.ownerstr());
    // An id of 0 means no object. Asking has_objectid() wouldn't do, as
    // AdminRequestData::makeChangePacket creates all four keys, the unused ones too.
    if (packet.objectid().objectid() != 0)
        writeKey(out << ", objectID: ", packet.objectid(), audit.objectstr());
    // A revision is told only behind its fileset: with a fileset id of 0 it is left out, even if
    // it has an id itself.
    if (packet.filesetid().objectid() != 0) {
        writeKey(out << ", ", packet.filesetid(), audit.filesetstr());
        if (packet.filesetrevision().objectid() != 0)
            writeKey(out << ", ", packet.filesetrevision(), audit.revisionstr());
    }
    // Unlike the keys above, this counts by its presence, so an itemid of 0 is written as well.
    if (packet.has_fileset_data()) {
        const gpb_server::FilesetData& fileset = packet.fileset_data();
        out << ", " << objectTypeName(int(fileset.filesetsubtype())) << ':' << fileset.itemid()
            << quotedUnlessEmpty("name", fileset.name());
    }
    // makeChangePacket casts the result to quint32, and the cast here brings the sign back: -1
    // becomes 4294967295 there and reads -1 again here.
    out << ", result: " << qint32(packet.request_result())
        << quotedUnlessEmpty("name", packet.name())
        << quotedUnlessEmpty("comment", packet.comment());
}

// Also an empty one.
template <typename Entry>
QString nameIfSet(const Entry& entry)
{
    // A null QString adds nothing to a stream, so callers can chain this without asking for the
    // name first.
    return entry.has_name() ? quotedValue("name", entry.name()) : QString();
}

void writeItems(const AuditChangePacket& audit, QTextStream& out)
{
    // These are the items of the change packet itself; writeStatesAndModes reads the audit's own
    // ucg_data, a different list.
    for (const gpb_server::UserClientGroupCloneData& item : audit.packet().ucg_data())
        out << "\n\tid: '" << item.id() << quotedUnlessEmpty("name", item.name());
}

void writeAssociations(const AuditChangePacket& audit, QTextStream& out)
{
    // The ids come from the association inside the entry, the names from the entry around it.
    for (const gpb_server::AuditAssociation& entry : audit.associated_items().audit_association()) {
        const gpb_server::Association& association = entry.association();
        out << "\n\tclient id: '" << association.user_id()
            << quotedUnlessEmpty("name", entry.clientname())
            << ", fileset group id: " << association.fileset_or_group_id()
            << quotedUnlessEmpty("name", entry.filesetname());
        if (entry.has_filesetid())
            out << ", ID: '" << entry.filesetid() << "'";
        out << quotedUnlessEmpty("revision", entry.revisionname());
        if (entry.has_revisionid())
            out << ", revision ID: '" << entry.revisionid() << "'";
        out << ", association id: " << association.id();
    }
}

void writeMovedItems(const AuditChangePacket& audit, QTextStream& out)
{
    for (const gpb_server::AuditMoveItem& entry : audit.moved_items().audititems()) {
        out << "\n\tid: " << entry.moveitem().id();
        // Without a name for the item the line ends after its id, and the parent isn't told
        // either, even where pid is set.
        if (!entry.has_idstr())
            continue;
        out << quotedValue("name", entry.idstr()) << ", parent - id: " << entry.moveitem().pid();
        if (entry.has_pidstr())
            out << quotedValue("name", entry.pidstr());
    }
}

void writeDeletedItems(const AuditChangePacket& audit, QTextStream& out)
{
    for (const gpb_server::AuditDeleteItem& entry : audit.deleted_items().audit_delete_items()) {
        out << "\n\tid: " << entry.deleteitem().id();
        // An item whose name isn't set keeps its line, with the id alone.
        if (entry.has_idstr())
            out << quotedValue("name", entry.idstr());
    }
}

void writeLockedItems(const AuditChangePacket& audit, QTextStream& out)
{
    for (const gpb_server::AuditLockedItem& entry : audit.locked_items().audititems())
        out << "\n\tid: " << entry.id() << nameIfSet(entry) << ", locked: " << entry.locked();
}

void writeStatesAndModes(const AuditChangePacket& audit, QTextStream& out)
{
    for (const gpb_server::AuditUserClientGroupCloneData& entry : audit.ucg_data().audititems()) {
        out << "\n\tid: " << entry.id() << nameIfSet(entry);
        // State and mode are told independently: an entry with only one of them set has no word on
        // the other.
        if (entry.has_state())
            out << ", state: " << auditValue(entry.state());
        if (entry.has_management_mode())
            out << ", management mode: " << auditValue(entry.management_mode());
    }
}

// The scripts.
void formatAuditItemList(const AuditChangePacket& audit, QTextStream& out)
{
    for (const gpb_server::AuditScript& script : audit.script_items().audit_script()) {
        out << "\n\ttype: " << auditValue(script.type()) << ", id: " << script.id()
            << nameIfSet(script) << ", wait for executable to finish: " << int(script.wait())
            << (script.dos_window() ? ", interactive " : ", non-interactive ");
        QStringList arguments;
        for (const std::string& argument : script.arguments())
            arguments += QString::fromStdString(argument);
        // The order matters: joined, then filtered, then escaped. withoutSecrets gets the whole
        // list as one text, in which a name in one argument stands next to its value in the
        // following one, and it sees that text before escaping alters it.
        if (!arguments.isEmpty())
            out << ", arguments: " << escapeForAudit(withoutSecrets(arguments.join(u',')));
    }
}

void writeDependencies(const AuditChangePacket& audit, QTextStream& out)
{
    const auto list = [&](const char* label,
                          const gpb_server::AuditFilesetDependenciesResponse& filesets) {
        out << "\n\t" << label << ": ";
        // Empty before the first entry and a comma from then on, since exchange returns the old
        // value while storing the new one: " id: 4, name: …, id: 9, name: …".
        const char* separator = "";
        for (const gpb_server::AuditFilesetDependencies& fileset : filesets.dependencies())
            out << std::exchange(separator, ",") << " id: " << fileset.fsid()
                << ", name: " << auditValue(fileset.name());
    };
    // Presence decides, not length: a message that is set but has no entries still writes its
    // label, with nothing after it.
    if (audit.has_newdependencies())
        list("dependencies", audit.newdependencies());
    if (audit.has_olddependencies())
        list("previous dependencies", audit.olddependencies());
}

// Each writes nothing where the packet has nothing for it.
constexpr void (*kBlocks[])(const AuditChangePacket&, QTextStream&) = {
    writeHeader,         writeItems,          writeAssociations,        writeMovedItems,
    writeDeletedItems,   writePreferenceRows, writeAttributeRows,       writeLockedItems,
    writeStatesAndModes, formatAuditItemList, writeFilesetPropertyRows, writeDependencies,
};

} // namespace

QString changeRecordText(const AuditChangePacket& audit)
{
    QString text;
    QTextStream out(&text);
    for (const auto write : kBlocks)
        write(audit, out);
    // A QTextStream on a QString appends to it directly, so the text is complete here without a
    // flush.
    return text;
}

bool writeChangeRecord(ZT::AuditFileWriter& writer, const AuditContext& context,
                       const AuditChangePacket& audit)
{
    return writer.auditRequestLine(context, changeRecordText(audit));
}
