/*
 * Reads rows of admin.association into DB_Association records and converts these to and from
 * protobuf messages. A condition becomes one WHERE text with its bound values in clauseOf;
 * selectAssociations and readDrivers take the same text, so both statements pick the same
 * associations. dbAssociationsVisit reads the rows by ascending id, adds the drivers to images and
 * hands each record on; dbAssociationsGetAllItems collects from it, and the lookups for filesets,
 * images and clients build on that map. Nothing is kept between calls, and the statements run on
 * the caller's connection.
 */
#include "admindb/associations/associations.h"

#include "admindb/content/filesets.h"
#include "runtime/db/attempt.h"
#include "runtime/db/read_row.h"
#include "runtime/db/row_stream.h"
#include "runtime/names/object_types.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <ranges>

namespace {

// A peer may name any 64-bit number. As signed ones they all fit the column, and match nothing.
template <typename Ids>
QString itemArray(const Ids& ids)
{
    // The conversion wraps: 18446744073709551615 goes out as -1, while ids up to 2^63 - 1 stay as
    // they are.
    return ZT::idArray(std::vector<qint64>(ids.begin(), ids.end()));
}

// A WHERE text and the values for its placeholders. Binding is by position, so each condition must
// bring its values in the order of its question marks, and a statement must use the text once and
// bind all of the values. It starts as "true", so that no condition at all still gives a valid
// WHERE and each further one can begin with AND.
struct Clause {
    QString text = QStringLiteral("true");
    QVariantList values;

    void add(const char* condition, const QVariantList& bound)
    {
        // The parentheses matter: some conditions contain an OR, which binds more loosely than AND
        // and would otherwise undo the conditions before it.
        text += fillText(" AND (%1)", condition);
        values += bound;
    }
};

// Turns the members that are set into conditions that must all hold. The texts name the
// association table as "a", so a statement that takes them has to use that alias.
Clause clauseOf(const AssociationCondition& condition)
{
    Clause clause;
    // An unset list adds no condition, while an empty one is bound as an empty array, and "= ANY"
    // of that is false for every row.
    if (condition.ids)
        clause.add("a.id = ANY(?::bigint[])", {ZT::idArray(*condition.ids)});
    if (condition.items)
        clause.add("a.user_group_id = ANY(?::bigint[])", {itemArray(*condition.items)});
    // unnest walks both arrays in step, so the pairs stay pairs: (7, 40) and (8, 41) match these
    // two and not (7, 41). Both arrays come from the same vector and therefore have the same
    // length.
    if (const auto& pairs = condition.itemsAndTargets)
        clause.add("(a.user_group_id, a.fileset_or_group_id) "
                   "IN (SELECT * FROM unnest(?::bigint[], ?::bigint[]))",
                   {itemArray(std::views::keys(*pairs)), ZT::idArray(std::views::values(*pairs))});
    // The column holds a number, hence the comparison with 0. No value is bound, which
    // dbAssociationsStreamAllButImaging relies on.
    if (condition.isImaging)
        clause.add(*condition.isImaging ? "a.is_imaging <> 0" : "a.is_imaging = 0", {});
    // The id is bound twice, once for each side of the OR. The inner SELECT restricts associations
    // and not their drivers: an image found through one driver still comes with its full driver
    // list.
    if (const auto& fileset = condition.usedFileset)
        clause.add("a.fileset_or_group_id = ? OR a.id IN "
                   "(SELECT assoc_id FROM admin.subassociation WHERE fileset_revision_id = ?)",
                   {*fileset, *fileset});
    // A master id has no row in admin.fileset, so the inner SELECT can't find it by sub type and
    // it is compared directly. Any type other than WinImageFileset gets the cloud master id, so
    // callers have to rule out unsuitable types first.
    if (const auto& type = condition.imageType)
        clause.add(
            "a.fileset_or_group_id = ? OR a.fileset_or_group_id IN "
            "(SELECT id FROM admin.fileset WHERE sub_type = ?)",
            {*type == ItemType::WinImageFileset ? kMasterImageId : kMasterCloudImageId, *type});
    return clause;
}

// Splits the text that string_agg made: "12|7" becomes 7 and 12 in a set. An association without
// pinned revisions has NULL there, as the LEFT JOIN finds no partner, and gives an empty
// container. Inserting at end() with a position works for a set as well as for a vector.
template <typename Ids>
Ids idsInColumn(const ZT::AbstractDatabaseQuery& row, int column)
{
    Ids ids;
    if (!row.isNull(column)) {
        for (const QByteArray& id : row.valueByteArray(column).split('|'))
            ids.insert(ids.end(), id.toUInt());
    }
    return ids;
}

constexpr char kReadFailure[] =
    "dbAssociationsGetAllItems: unable to find associations, reason = %1";

// The column order is a contract with readAssociation, which reads by position. Grouping folds the
// joined revision rows back into one row for each association; PostgreSQL accepts the other
// columns of "a" ungrouped because they depend on its primary key. Callers rely on the ascending
// ids.
QString selectAssociations(const Clause& clause)
{
    return fillText("SELECT a.id, user_group_id, fileset_or_group_id, download_date_time, "
                    "activate_date_time, inactive_date_time, deletion_date_time, "
                    "reboot_deadline_date_time, is_kiosk, is_software_update, is_imaging, "
                    "license_assignment, deployment_id, is_exposed_on_dashboard, "
                    "allowed_timeslot_id, string_agg(afr.fileset_revision_id::text, '|') "
                    "FROM admin.association a LEFT JOIN admin.association_fileset_revision "
                    "afr ON afr.association_id = a.id WHERE %1 GROUP BY a.id ORDER BY a.id",
                    clause.text);
}

// Works on any row source, so the buffered query and the row stream share it. The subassociations
// stay empty here, since they come from a statement of their own.
DB_Association readAssociation(const ZT::AbstractDatabaseQuery& row)
{
    DB_Association association;
    ZT::readRow(row, association.id, association.user_group_id, association.fileset_or_group_id,
                association.download_date_time, association.activate_date_time,
                association.inactive_date_time, association.deletion_date_time,
                association.reboot_deadline_date_time, association.is_kiosk,
                association.is_software_update, association.is_imaging,
                association.license_assignment, association.deployment_id,
                association.is_exposed_on_dashboard, association.allowed_timeslot_id);
    // The fifteen plain columns are 0 to 14, so the aggregated revisions are column 15. A column
    // added to the SELECT before them moves this number.
    association.pinned_fileset_revisions = idsInColumn<std::set<quint32>>(row, 15);
    return association;
}

using DriversByAssociation = std::unordered_map<quint32, std::vector<quint32>>;

// Reads the drivers of all associations that the clause picks in one statement, instead of one for
// each image. Sorting by the second column, the driver, makes each list ascending, whatever the
// order in which the associations turn up. Associations without drivers get no entry.
DriversByAssociation readDrivers(const ZT::DatabaseConnectionPtr& connection, const Clause& clause)
{
    ZT::DatabaseQuery query(
        connection, fillText("SELECT s.assoc_id, s.fileset_revision_id FROM admin.subassociation s "
                             "JOIN admin.association a ON a.id = s.assoc_id WHERE %1 ORDER BY 2",
                             clause.text));
    for (const QVariant& value : clause.values)
        query.addBindValue(value);
    DriversByAssociation drivers;
    while (query.next())
        drivers[query.valueUInt(0)].push_back(query.valueUInt(1));
    return drivers;
}

} // namespace

void fillAssociationMessage(const DB_Association& association, gpb_server::Association* message)
{
    message->set_id(association.id);
    message->set_fileset_or_group_id(association.fileset_or_group_id);
    message->set_user_id(association.user_group_id);
    message->set_download_date(association.download_date_time);
    message->set_active_date(association.activate_date_time);
    message->set_passive_date(association.inactive_date_time);
    message->set_delete_date(association.deletion_date_time);
    message->set_reboot_deadline_date(association.reboot_deadline_date_time);
    message->set_is_kiosk(association.is_kiosk);
    message->set_is_software_update(association.is_software_update);
    message->set_is_imaging(association.is_imaging);
    message->set_is_exposed_on_dashboard(association.is_exposed_on_dashboard);
    // A stored number that is 0 or unknown to the enum leaves the field unset, so that the
    // receiver doesn't get a value outside the enum.
    if (const int licenses = int(association.license_assignment);
        licenses != 0 && gpb_server::LicenseAssignmentType_IsValid(licenses))
        message->set_license_assignment(gpb_server::LicenseAssignmentType(licenses));
    if (association.deployment_id != 0)
        message->set_deployment_id(association.deployment_id);
    if (association.allowed_timeslot_id != 0)
        message->set_allowed_timeslot_id(association.allowed_timeslot_id);
    // Drivers go out for images alone, just as associationRecordFromMessage takes them from images
    // alone.
    if (association.is_imaging) {
        for (const quint32 driver : association.subassociations)
            message->add_windrvfsids(driver);
    }
    for (const quint32 revision : association.pinned_fileset_revisions)
        message->add_pinned_fileset_revisions(revision);
}

DB_Association associationRecordFromMessage(const gpb_server::Association& message)
{
    // The set sorts the drivers and drops duplicates: 9, 4, 9 becomes 4, 9. That gives
    // subassociations the same ascending order as readDrivers does.
    std::set<quint32> drivers;
    if (message.is_imaging())
        drivers.insert(message.windrvfsids().begin(), message.windrvfsids().end());
    // deployment_id isn't named and so keeps its default of 0, as DB_Association declares it.
    // Designated initializers must follow the order of the members, so a reordered record needs a
    // change here too.
    return {.id = message.id(),
            .user_group_id = message.user_id(),
            .fileset_or_group_id = message.fileset_or_group_id(),
            .download_date_time = message.download_date(),
            .activate_date_time = message.active_date(),
            .inactive_date_time = message.passive_date(),
            .deletion_date_time = message.delete_date(),
            .reboot_deadline_date_time = message.reboot_deadline_date(),
            .is_kiosk = message.is_kiosk(),
            .is_software_update = message.is_software_update(),
            .is_imaging = message.is_imaging(),
            .license_assignment = quint32(message.license_assignment()),
            .is_exposed_on_dashboard = message.is_exposed_on_dashboard(),
            .allowed_timeslot_id = message.allowed_timeslot_id(),
            .subassociations = {drivers.begin(), drivers.end()},
            .pinned_fileset_revisions = {message.pinned_fileset_revisions().begin(),
                                         message.pinned_fileset_revisions().end()}};
}

// Runs one statement for the associations and at most one more for the drivers, however many
// images there are. `visit` is called inside logFailure, so an exception it throws passes through
// there as well.
void dbAssociationsVisit(const ZT::DatabaseConnectionPtr& connection,
                         const AssociationCondition& condition,
                         const std::function<void(DB_Association&&)>& visit)
{
    const Clause clause = clauseOf(condition);
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(connection, selectAssociations(clause));
            for (const QVariant& value : clause.values)
                query.addBindValue(value);
            // With no image in the result the second statement is never sent. The optional tells
            // "not read yet" from "read, and there are none", so an empty answer isn't asked for
            // again.
            std::optional<DriversByAssociation> drivers; // read when the first image comes
            while (query.next()) {
                DB_Association association = readAssociation(query);
                if (association.is_imaging) {
                    if (!drivers)
                        drivers = readDrivers(connection, clause);
                    // Moving out is fine because the grouping yields each association once. For an
                    // image without drivers, operator[] makes an empty list.
                    association.subassociations = std::move((*drivers)[association.id]);
                }
                visit(std::move(association));
            }
        },
        kReadFailure);
}

// Leaving out images is what allows a single pass: only they need readDrivers, which would want
// the connection while the stream is still open on it.
void dbAssociationsStreamAllButImaging(const ZT::DatabaseConnectionPtr& connection,
                                       const std::function<void(const DB_Association&)>& visit)
{
    ZT::logFailure(
        [&] {
            // The values of the clause aren't bound, as isImaging brings none. Another condition
            // with a placeholder would need its values passed along here.
            ZT::DatabaseRowStream rows(connection,
                                       selectAssociations(clauseOf({.isImaging = false})));
            while (rows.next())
                visit(readAssociation(rows));
        },
        kReadFailure);
}

AssociationsById dbAssociationsGetAllItems(const ZT::DatabaseConnectionPtr& connection,
                                           const AssociationCondition& condition)
{
    AssociationsById associations;
    dbAssociationsVisit(connection, condition, [&](DB_Association&& association) {
        // The rows come by ascending id, so each one belongs at the end, and the hint spares the
        // search for its place.
        associations.emplace_hint(associations.end(), association.id, std::move(association));
    });
    return associations;
}

// Entries land in the caller's map under two kinds of key when groups are expanded: an association
// to a fileset keeps its own id, a copy goes by the id of its fileset. For example, association 5
// to a group with filesets 11 and 12 below it gives the entries 11 and 12, and 5 itself doesn't
// appear.
void dbAssociationsGetAllItems(const ZT::DatabaseConnectionPtr& connection, ucgid_t item,
                               AssociationsById& associations, bool expandGroups)
{
    const AssociationsById found =
        dbAssociationsGetAllItems(connection, {.items = std::vector{item}});
    // The targets of this item that are filesets. Whatever isn't among them is treated as a group
    // below. The statement is skipped when nothing would use its answer.
    IDSet filesets;
    if (expandGroups && !found.empty()) {
        ZT::DatabaseQuery query(connection, "SELECT id FROM admin.fileset WHERE id IN (SELECT "
                                            "fileset_or_group_id FROM admin.association "
                                            "WHERE user_group_id = ?)");
        query.addBindValue(item);
        while (query.next())
            filesets.insert(query.valueUInt(0));
    }
    for (const auto& [id, association] : found) {
        if (!expandGroups || filesets.contains(association.fileset_or_group_id)) {
            associations.try_emplace(id, association);
            continue;
        }
        DB_Association copy = association;
        for (const quint32 fileset : dbFilesetsBelowGroup(connection, copy.fileset_or_group_id)) {
            copy.id = copy.fileset_or_group_id = fileset;
            // When two groups contain the same fileset, the association with the lower id wins,
            // because `found` is walked in ascending order and try_emplace leaves an existing
            // entry alone.
            associations.try_emplace(fileset, copy);
        }
    }
}

// The order of the arguments matters, as more pins in `stored` are accepted but fewer aren't. With
// stored pins 3, 5, 8 a wanted 5 is covered; a wanted 5, 9 is not. std::ranges::includes needs
// sorted ranges, which the sets provide.
bool isSameAssociation(const DB_Association& stored, const DB_Association& wanted)
{
    return stored.user_group_id == wanted.user_group_id &&
           stored.fileset_or_group_id == wanted.fileset_or_group_id &&
           stored.deployment_id == wanted.deployment_id &&
           stored.pinned_fileset_revisions.empty() == wanted.pinned_fileset_revisions.empty() &&
           std::ranges::includes(stored.pinned_fileset_revisions, wanted.pinned_fileset_revisions);
}

// The statement narrows by item and target; deployment and pins are compared here, by
// isSameAssociation. The map is ordered by id, so the first match is the one with the lowest id.
quint32 dbAssociationsFindItemId(const ZT::DatabaseConnectionPtr& connection, ucgid_t item,
                                 quint32 target, quint32 deploymentId,
                                 const std::set<quint32>& pinnedRevisions)
{
    DB_Association wanted;
    wanted.user_group_id = item;
    wanted.fileset_or_group_id = target;
    wanted.deployment_id = deploymentId;
    wanted.pinned_fileset_revisions = pinnedRevisions;
    const std::vector pairs{std::pair(item, target)};
    for (const auto& [id, stored] :
         dbAssociationsGetAllItems(connection, {.itemsAndTargets = pairs})) {
        if (isSameAssociation(stored, wanted))
            return id;
    }
    return 0;
}

std::vector<quint32> dbAssociationGetSubAssociations(const ZT::DatabaseConnectionPtr& connection,
                                                     quint32 id)
{
    // An id that is missing, or has no drivers, gives an empty list through operator[].
    return readDrivers(connection, clauseOf({.ids = std::vector{id}}))[id];
}

bool dbGetAssociationsForFileset(const ZT::DatabaseConnectionPtr& connection, quint32 filesetId,
                                 gpb_server::Associations* associations)
{
    return ZT::attempt(
        connection,
        [&] {
            // Asks for a row that proves the fileset to be of another kind. An id without a row
            // passes, so the master ids can be asked for too.
            ZT::DatabaseQuery other(
                connection, "SELECT 1 FROM admin.fileset WHERE sub_type NOT IN (?, ?) AND id = ?");
            other.bindValues(int(ItemType::WinImageFileset), int(ItemType::WinDriverFileset),
                             filesetId);
            if (other.next())
                throw ZT::DatabaseTextException("Imaging Filesets are of the following subTypes("
                                                "31:WinImageFileset 32:WinDriverImageFileset).");
            // The whole map is read before the first message is added, so a failing statement
            // leaves the caller's list as it was.
            for (const auto& [id, association] :
                 dbAssociationsGetAllItems(connection, {.usedFileset = filesetId}))
                fillAssociationMessage(association, associations->add_associations());
        },
        "%1: unable to retrieve associations where fileset %2 is used, reason = %3", __func__,
        filesetId);
}

AssociationsById dbImagingAssociationsGetAll(const ZT::DatabaseConnectionPtr& connection,
                                             int subType)
{
    AssociationsById associations;
    // Needed because clauseOf would take any other sub type for a cloud image and also return the
    // associations to the cloud master id.
    if (subType != ItemType::WinImageFileset && subType != ItemType::WindowsCloudImageFileset) {
        logMessage(kLogFatal, "%1: requested imaging fs type (%2) is not supported.", __func__,
                   subType);
        return associations;
    }
    (void)ZT::attempt(
        connection,
        [&] { associations = dbAssociationsGetAllItems(connection, {.imageType = subType}); },
        "%1: unable to retrieve associations for imaging fs(%2), reason = %3", __func__, subType);
    return associations;
}

// Finds what is tied directly to these ids; associations that a client has through a group aren't
// followed. A client without any has no key in the result, so look it up with find rather than
// expect an empty list.
AssociationsByClient dbGetAllImagingAssociationsForUser(const ZT::DatabaseConnectionPtr& connection,
                                                        const std::unordered_set<ucgid_t>& clients)
{
    AssociationsByClient byClient;
    if (clients.empty())
        return byClient;
    const AssociationCondition condition{.items = std::vector(clients.begin(), clients.end()),
                                         .isImaging = true};
    (void)ZT::attempt(
        connection,
        [&] {
            // The map is a temporary of this loop, so its records can be moved out. Walking it by
            // id puts each client's list in that order.
            for (auto& [id, association] : dbAssociationsGetAllItems(connection, condition))
                byClient[association.user_group_id].push_back(std::move(association));
        },
        "%1: unable to retrieve imaging associations for users (%2), reason = %3", __func__,
        ZT::idArray(clients));
    return byClient;
}

std::unordered_map<quint32, QString>
dbAssociationTimeslotGetAllICalData(const ZT::DatabaseConnectionPtr& connection)
{
    // The map is the lambda's own result, passed on by logFailure, so callers don't get a
    // half-filled one from a loop that was cut short by an exception.
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(connection,
                                    "SELECT id, ical_data FROM admin.association_timeslot");
            std::unordered_map<quint32, QString> texts;
            while (query.next())
                texts.emplace(query.valueUInt(0), query.valueString(1));
            return texts;
        },
        "[%1] Error loading AssociationTimeslots: %2", __func__);
}
