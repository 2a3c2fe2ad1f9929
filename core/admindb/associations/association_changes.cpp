/*
 * Creates, changes and deletes associations in bulk. Messages become DB_Association records, whose
 * values go to the database as one array per column, so that a statement serves a whole batch.
 * Every path that writes takes the same advisory lock, which belongs to the transaction, so
 * callers need one that spans the whole change. New rows all pass through createAll, where
 * AssociationRules gives a verdict on each record, whether they come from a request, a template or
 * the drivers of an image. Rows that belong to a deployment are neither changed nor deleted here.
 */
#include "admindb/associations/association_changes.h"

#include "admindb/associations/association_rules.h"
#include "admindb/content/id_columns.h"
#include "admindb/fresh_plans.h"
#include "admindb/locks.h"
#include "admindb/result_codes.h"
#include "runtime/db/attempt.h"
#include "runtime/db/refused_records.h"
#include "runtime/values.h"

#include <ranges>
#include <set>

using namespace admin_result;

namespace {

constexpr size_t kLongestLogText = 1000; // an association can pin any number of revisions

// The lock ends with the transaction, so nothing releases it. Taking it again in the same
// transaction doesn't block, which replaceDrivers relies on when it calls createAll.
void lockAssociations(const ZT::DatabaseConnectionPtr& connection)
{
    connection->advisoryTransactionLock(kAssociationsLock);
}

using IdPairs = std::vector<std::pair<quint32, quint32>>;

// `table` is the name with its two columns in brackets and goes into the statement as it is. The
// first of each pair fills the first column.
void insertPairs(const ZT::DatabaseConnectionPtr& connection, const char* table,
                 const IdPairs& pairs)
{
    if (pairs.empty())
        return;
    checkByFreshPlans(connection, pairs.size());
    changeRows(connection,
               fillText("INSERT INTO %1 SELECT * FROM unnest(?::bigint[], ?::bigint[])", table),
               ZT::idArray(std::views::keys(pairs)), ZT::idArray(std::views::values(pairs)));
}

constexpr char kPinsTable[] =
    "admin.association_fileset_revision (association_id, fileset_revision_id)";
// The second column holds the id of the driver's fileset, whatever its name says: insertImaging
// writes it so, and deleteRows compares it with fileset_or_group_id.
constexpr char kDriversTable[] = "admin.subassociation (assoc_id, fileset_revision_id)";

// One value of each row as an array.
template <typename Rows, typename Member>
QString columnOf(const Rows& rows, Member member)
{
    // `member` may be a data member or a method without arguments, as std::invoke takes both.
    // Everything is sent as a number, flags as 0 or 1, which PostgreSQL also reads as bool where
    // the statement casts to bool[].
    return ZT::idArray(rows | std::views::transform([member](const auto& row) {
                           return qint64(std::invoke(member, row));
                       }));
}

// The rows and their pinned revisions; the records get their ids.
void insertRows(const ZT::DatabaseConnectionPtr& connection,
                const std::vector<DB_Association*>& rows)
{
    if (rows.empty())
        return;
    // The arrays are matched by position, so their order below must be that of the names in
    // r(...). A time slot of 0 is stored as null.
    const auto column = [&](auto member) { return columnOf(rows, member); };
    using A = DB_Association;
    // The ids are drawn in the order of the rows.
    const std::vector<quint32> ids = selectIds(
        connection,
        "WITH new AS (INSERT INTO admin.association (user_group_id, fileset_or_group_id, "
        "  download_date_time, activate_date_time, inactive_date_time, deletion_date_time, "
        "  reboot_deadline_date_time, is_kiosk, is_software_update, is_imaging, "
        "  license_assignment, is_exposed_on_dashboard, allowed_timeslot_id) "
        "SELECT item, target, download, activate, inactive, deletion, reboot, kiosk, is_update, "
        "  imaging, licenses, exposed, nullif(timeslot, 0) "
        "FROM unnest(?::bigint[], ?::bigint[], ?::bigint[], ?::bigint[], ?::bigint[], ?::bigint[], "
        "  ?::bigint[], ?::int[], ?::int[], ?::int[], ?::int[], ?::bool[], ?::bigint[]) "
        "WITH ORDINALITY r(item, target, download, activate, inactive, deletion, reboot, kiosk, "
        "  is_update, imaging, licenses, exposed, timeslot, place) ORDER BY place RETURNING id) "
        "SELECT id FROM new ORDER BY id",
        column(&A::user_group_id), column(&A::fileset_or_group_id), column(&A::download_date_time),
        column(&A::activate_date_time), column(&A::inactive_date_time),
        column(&A::deletion_date_time), column(&A::reboot_deadline_date_time), column(&A::is_kiosk),
        column(&A::is_software_update), column(&A::is_imaging), column(&A::license_assignment),
        column(&A::is_exposed_on_dashboard), column(&A::allowed_timeslot_id));
    IdPairs pins;
    for (size_t i = 0; i < rows.size(); ++i) {
        // The ids come back ascending, in the order of the rows: of 41, 42 and 43 the third row
        // gets 43. If fewer came back, at() would throw rather than read past the end.
        rows[i]->id = ids.at(i);
        for (const quint32 revision : rows[i]->pinned_fileset_revisions)
            pins.emplace_back(ids[i], revision);
    }
    insertPairs(connection, kPinsTable, pins);
}

// An image with its drivers, or a driver under its image.
void insertImaging(const ZT::DatabaseConnectionPtr& connection, AssociationRules& rules,
                   DB_Association& association)
{
    // Each driver becomes an association of its own, copied from the image's so that client and
    // times agree. Only the fileset differs, and the image's drivers and pinned revisions don't
    // carry over.
    std::vector<DB_Association> drivers;
    for (const quint32 fileset : association.subassociations) {
        DB_Association& driver = drivers.emplace_back(association);
        driver.fileset_or_group_id = fileset;
        driver.subassociations.clear();
        driver.pinned_fileset_revisions.clear();
    }
    // The pointers are taken only when `drivers` has stopped growing, since growth would move the
    // records.
    std::vector<DB_Association*> rows{&association};
    for (DB_Association& driver : drivers)
        rows.push_back(&driver);
    // This has to come before the links, which need the id that the image gets here.
    insertRows(connection, rows);

    IdPairs links;
    for (const quint32 fileset : association.subassociations)
        links.emplace_back(association.id, fileset);
    // For a driver that arrives without its image, the rules name the image's association to link
    // it with; 0 means that there is none. An image with the drivers 7 and 8 instead gets the
    // links (its id, 7) and (its id, 8) above.
    if (const quint32 image = rules.imageAssociationFor(association))
        links.emplace_back(image, association.fileset_or_group_id);
    insertPairs(connection, kDriversTable, links);
    // The drivers are remembered as well, so that later records of the batch are checked against
    // them.
    for (const DB_Association* row : rows)
        rules.remember(*row);
}

// Gives the verdict on each record. Those that are admitted get their ids, the others 0.
std::vector<int> createAll(const ZT::DatabaseConnectionPtr& connection,
                           std::vector<DB_Association>& batch, AssociationCreation how)
{
    // Besides saving the work, this protects batch.front() in the log arguments, which are
    // evaluated on success too.
    if (batch.empty())
        return {};
    const auto create = [&] {
        // The lock comes before the rules are set up and asked, so that two transactions can't
        // both find the same association missing and add it. A dry run writes nothing and goes
        // without.
        if (!how.isDryRun)
            lockAssociations(connection);
        AssociationRules rules(connection, batch, how.isImagingMode);
        std::vector<int> verdicts;
        std::vector<DB_Association*> rows;
        // Numbers the admitted records of a dry run in place of stored ids: of three records with
        // the second refused, the ids are 1, 0 and 2.
        quint32 dryRunId = 0;
        for (DB_Association& association : batch) {
            // An id that came with the request must not survive, since 0 is what marks a refused
            // record.
            association.id = 0;
            association.is_imaging = how.isImagingMode;
            // The verdict is stored before the test, so refused records have theirs too and
            // verdicts[i] belongs to batch[i].
            if (verdicts.emplace_back(rules.check(association)) != kDone)
                continue;
            if (how.isDryRun) {
                association.id = ++dryRunId;
            } else if (how.isImagingMode) {
                insertImaging(connection, rules, association); // a later driver needs the id
            } else {
                // Remembered at once although the row is written only after the loop: later
                // records must be checked against it, while all rows can still go in one
                // statement. The pointers stay valid because the batch doesn't change its size.
                rules.remember(association);
                rows.push_back(&association);
            }
        }
        // Empty after a dry run or in imaging mode, where it does nothing.
        insertRows(connection, rows);
        return verdicts;
    };
    return ZT::logFailure(create,
                          "dbAssociationsNewItem: unable to insert new association between "
                          "user/group %1 and group or fileset %2, reason = %3",
                          fillText("%1 (first of %2)", batch.front().user_group_id, batch.size()),
                          batch.front().fileset_or_group_id);
}

// All at once: one by one, ten thousand take minutes, in which nobody else may change any. What
// isn't there, or is a deployment's, is left out of `modified`.
void modifyRows(const ZT::DatabaseConnectionPtr& connection,
                std::span<const gpb_server::Association> wanted, gpb_server::Associations& modified)
{
    const auto views = wanted | std::views::transform(associationRecordFromMessage);
    // The view converts a message each time it is read. The vector does it once, for the many
    // columns that are read from it below.
    const std::vector<DB_Association> rows(views.begin(), views.end());
    const auto column = [&](auto member) { return columnOf(rows, member); };
    using A = DB_Association;
    // Client, target and the imaging flag are not changed, and RETURNING gives them as stored. A
    // message without is_exposed_on_dashboard leaves the stored value alone.
    ZT::DatabaseQuery update(
        connection,
        "UPDATE admin.association a SET download_date_time = download, "
        "activate_date_time = activate, inactive_date_time = inactive, "
        "deletion_date_time = deletion, reboot_deadline_date_time = reboot, is_kiosk = kiosk, "
        "is_software_update = is_update, license_assignment = licenses, "
        "allowed_timeslot_id = nullif(timeslot, 0), "
        "is_exposed_on_dashboard = CASE WHEN has_exposure THEN exposed "
        "                          ELSE a.is_exposed_on_dashboard END "
        "FROM unnest(?::bigint[], ?::bigint[], ?::bigint[], ?::bigint[], ?::bigint[], ?::bigint[], "
        "  ?::int[], ?::int[], ?::int[], ?::bigint[], ?::bool[], ?::bool[]) "
        "AS r(row_id, download, activate, inactive, deletion, reboot, kiosk, is_update, licenses, "
        "  timeslot, has_exposure, exposed) "
        "WHERE a.id = row_id AND a.deployment_id IS NULL "
        "RETURNING a.id, a.user_group_id, a.fileset_or_group_id, a.is_imaging");
    // The order is that of the placeholders. Whether the dashboard flag was set is asked of the
    // messages, and this fits the other columns because `rows` has the same order and length as
    // `wanted`.
    update.bindValues(column(&A::id), column(&A::download_date_time),
                      column(&A::activate_date_time), column(&A::inactive_date_time),
                      column(&A::deletion_date_time), column(&A::reboot_deadline_date_time),
                      column(&A::is_kiosk), column(&A::is_software_update),
                      column(&A::license_assignment), column(&A::allowed_timeslot_id),
                      columnOf(wanted, &gpb_server::Association::has_is_exposed_on_dashboard),
                      column(&A::is_exposed_on_dashboard));
    struct Stored {
        ucgid_t item;
        quint32 target;
        bool isImaging;
    };
    // Holds only the rows that the update has touched. The steps below go by it, so ids that are
    // missing or belong to a deployment drop out of them.
    std::unordered_map<quint32, Stored> changed;
    while (update.next())
        changed.emplace(update.valueUInt(0), Stored{update.valueULongLong(1), update.valueUInt(2),
                                                    update.valueInt(3) != 0});

    // Pinned revisions are replaced as a whole: the old ones go, then those of the message are
    // inserted. A message without any leaves the association with none.
    changeRows(connection,
               "DELETE FROM admin.association_fileset_revision "
               "WHERE association_id = ANY(?::bigint[])",
               ZT::idArray(std::views::keys(changed)));
    IdPairs pins;
    for (const DB_Association& row : rows) {
        // Without this test a deployment's association would get the message's revisions on top of
        // its own, which were not deleted.
        if (!changed.contains(row.id))
            continue;
        for (const quint32 revision : row.pinned_fileset_revisions)
            pins.emplace_back(row.id, revision);
    }
    insertPairs(connection, kPinsTable, pins);

    // Filled only after the last statement, so a call that fails has added nothing to `modified`.
    // The answer repeats the message, but with the stored client, target and imaging flag,
    // whatever the message said of them.
    for (const gpb_server::Association& message : wanted) {
        const auto stored = changed.find(message.id());
        if (stored == changed.end())
            continue;
        gpb_server::Association& written = *modified.add_associations() = message;
        written.set_user_id(stored->second.item);
        written.set_fileset_or_group_id(stored->second.target);
        written.set_is_imaging(stored->second.isImaging);
        written.clear_deployment_id();
    }
}

using ClientsAndDrivers = std::vector<std::pair<ucgid_t, quint32>>;
using IdsByClientAndDriver = std::map<std::pair<ucgid_t, quint32>, std::vector<quint32>>;

// The associations that these drivers have of their own.
IdsByClientAndDriver findDriverAssociations(const ZT::DatabaseConnectionPtr& connection,
                                            const ClientsAndDrivers& drivers)
{
    // A client can have several associations with the same driver, hence a list of ids for each
    // pair.
    IdsByClientAndDriver ids;
    if (!drivers.empty())
        dbAssociationsVisit(connection, {.itemsAndTargets = drivers}, [&](DB_Association&& row) {
            if (row.deployment_id == 0)
                ids[{row.user_group_id, row.fileset_or_group_id}].push_back(row.id);
        });
    return ids;
}

// Pinned revisions and the links to an image's drivers go with their association.
template <typename Ids>
void deleteRows(const ZT::DatabaseConnectionPtr& connection, const Ids& ids)
{
    if (ids.empty())
        return;
    // The links are found through the driver's own row, so they must go before the associations
    // do. If client 12 has image association 50 and driver association 51 for fileset 7, deleting
    // 51 first removes the link (50, 7).
    const QString array = ZT::idArray(ids);
    changeRows(connection,
               "DELETE FROM admin.subassociation s USING admin.association image, "
               "admin.association driver WHERE driver.id = ANY(?::bigint[]) "
               "AND s.fileset_revision_id = driver.fileset_or_group_id AND s.assoc_id = image.id "
               "AND image.user_group_id = driver.user_group_id AND image.deployment_id IS NULL",
               array);
    changeRows(connection, "DELETE FROM admin.association WHERE id = ANY(?::bigint[])", array);
}

void dbAssociationDeleteSubAssociations(const ZT::DatabaseConnectionPtr& connection,
                                        const DB_Association& image,
                                        const std::vector<quint32>& filesets)
{
    if (filesets.empty())
        return;
    // Takes away the links of this image by its id, and then the drivers' own associations, whose
    // ids have to be looked up by client and fileset. Deleting those also removes links to the
    // same drivers from the client's other images.
    changeRows(connection,
               "DELETE FROM admin.subassociation "
               "WHERE assoc_id = ? AND fileset_revision_id = ANY(?::bigint[])",
               image.id, ZT::idArray(filesets));
    ClientsAndDrivers drivers;
    for (const quint32 fileset : filesets)
        drivers.emplace_back(image.user_group_id, fileset);
    IDSet ids;
    for (const auto& [driver, found] : findDriverAssociations(connection, drivers))
        ids.insert(found.begin(), found.end());
    deleteRows(connection, ids);
}

// Throws DatabaseTextException with the reason when it can't be done.
void replaceDrivers(const ZT::DatabaseConnectionPtr& connection, gpb_server::Association& message)
{
    // Locked before the association is read, so the comparison with the stored drivers still holds
    // when they are replaced.
    lockAssociations(connection);
    const AssociationsById found =
        dbAssociationsGetAllItems(connection, {.ids = std::vector{message.id()}});
    // Both the message and the stored row must be for imaging. The test for an empty result comes
    // before begin() is used.
    if (!message.is_imaging() || found.empty() || !found.begin()->second.is_imaging)
        throw ZT::DatabaseTextException("Only imaging associations can have sub-associations.");
    const DB_Association& image = found.begin()->second;
    if (image.deployment_id != 0)
        throw ZT::DatabaseTextException("The association belongs to a deployment.");

    // The binary searches and std::ranges::includes below need this list and the stored ones in
    // ascending order. It also has to be free of duplicates, as its size is compared with a count
    // of rows.
    const std::vector<quint32> wanted = associationRecordFromMessage(message).subassociations;
    // A fileset that doesn't exist or has another sub_type doesn't come back: with three wanted
    // and two found the change is refused before anything is written.
    if (selectIds(connection,
                  "SELECT id FROM admin.fileset WHERE sub_type = ? AND id = ANY(?::bigint[])",
                  int(ItemType::WinDriverFileset), ZT::idArray(wanted))
            .size() != wanted.size())
        throw ZT::DatabaseTextException("Filesets used to create sub-associations can only be of "
                                        "subType 32 (WinDriverImageFileset).");

    // Only the difference is written. With 7 and 8 stored and 8 and 9 wanted, 7 is dropped, 9 is
    // added and the association of 8 keeps its row.
    std::vector<quint32> dropped;
    std::vector<DB_Association> added;
    for (const quint32 fileset : image.subassociations) {
        if (!std::ranges::binary_search(wanted, fileset))
            dropped.push_back(fileset);
    }
    for (const quint32 fileset : wanted) {
        if (std::ranges::binary_search(image.subassociations, fileset))
            continue;
        DB_Association& driver = added.emplace_back();
        driver.user_group_id = image.user_group_id;
        driver.fileset_or_group_id = fileset;
    }
    dbAssociationDeleteSubAssociations(connection, image, dropped);
    // The new records name only client and fileset; insertImaging finds the image to link them
    // with. The first refusal ends the whole change.
    for (const int verdict : createAll(connection, added, {.isImagingMode = true})) {
        if (verdict != kDone)
            throw ZT::DatabaseTextException(adminErrorText(verdict));
    }
    // New drivers go under the client's image, and the message may name one of its other rows.
    if (!std::ranges::includes(dbAssociationGetSubAssociations(connection, image.id), wanted))
        throw ZT::DatabaseTextException("The association is not that of an image.");

    // The answer shows the stored client and image, whatever the message named.
    message.set_user_id(image.user_group_id);
    message.set_fileset_or_group_id(image.fileset_or_group_id);
}

} // namespace

int dbAssociationsNewItems(const ZT::DatabaseConnectionPtr& connection,
                           const gpb_server::Associations& request, AssociationCreation how,
                           gpb_server::Associations& created)
{
    std::vector<DB_Association> batch;
    batch.reserve(size_t(request.associations_size()));
    for (const gpb_server::Association& message : request.associations())
        batch.push_back(associationRecordFromMessage(message));
    // The verdicts and the ids written into `batch` have the order of the request, which the loop
    // below relies on to match the three.
    const std::vector<int> verdicts = createAll(connection, batch, how);

    // Stays kDone only if all are admitted. Otherwise it is the verdict of the last refused one,
    // not of the first.
    int result = kDone;
    std::set<int> reasons; // a line for each association could fill the log
    for (size_t i = 0; i < batch.size(); ++i) {
        const int verdict = verdicts[i];
        if (verdict != kDone)
            result = verdict;
        // Outside imaging mode a refused association is missing from `created`. In imaging mode it
        // is there without an id and with its verdict as creation_error.
        if (verdict != kDone && !how.isImagingMode) {
            reasons.insert(verdict);
            continue;
        }
        gpb_server::Association& message = *created.add_associations() =
            request.associations(int(i));
        message.set_is_imaging(how.isImagingMode);
        // The message is a copy of the request, so an id, error or deployment that the sender put
        // in has to be cleared.
        message.clear_deployment_id();
        message.clear_id();
        message.clear_creation_error();
        if (verdict == kDone)
            message.set_id(batch[i].id);
        else
            message.set_creation_error(verdict);
    }
    reasons.erase(kImagingRefused);
    for (const int verdict : reasons)
        logMessage(kLogFatal, "%1 failed: %2", __func__, adminErrorText(verdict));
    return result;
}

// Copies the template's associations to the item under new ids. Those for imaging are left out by
// the filter, and those of a deployment in the visit.
int createAssociationsFromTemplate(const ZT::DatabaseConnectionPtr& connection,
                                   ucgid_t templateItem, ucgid_t item,
                                   gpb_server::Associations& created)
{
    std::vector<DB_Association> copies;
    dbAssociationsVisit(connection, {.items = std::vector{templateItem}, .isImaging = false},
                        [&](DB_Association&& association) {
                            association.user_group_id = item;
                            if (association.deployment_id == 0)
                                copies.push_back(std::move(association));
                        });
    const std::vector<int> verdicts = createAll(connection, copies, {});
    for (size_t i = 0; i < copies.size(); ++i) {
        if (verdicts[i] == kItemExists)
            continue; // an edit can make two of the template's equal
        // All admitted copies have been inserted by now, so another code than kDone doesn't mean
        // that nothing was written, and `created` can already hold some.
        if (verdicts[i] != kDone)
            return verdicts[i];
        fillAssociationMessage(copies[i], created.add_associations());
    }
    return kDone;
}

bool dbAssociationsModifyMulti(const ZT::DatabaseConnectionPtr& connection,
                               const gpb_server::Associations& request,
                               gpb_server::Associations& modified)
{
    lockAssociations(connection);
    // Of several changes to the same one the last counts.
    std::vector<gpb_server::Association> wanted;
    // Maps an id to its place in `wanted`. For the ids 5, 6 and 5 the list has two entries, the
    // first overwritten by the third message. The statement needs this: when several source rows
    // match one target, PostgreSQL applies just one and doesn't say which.
    std::unordered_map<quint32, size_t> places;
    for (const gpb_server::Association& message : request.associations()) {
        const auto [place, isFirst] = places.emplace(message.id(), wanted.size());
        if (isFirst)
            wanted.push_back(message);
        else
            wanted[place->second] = message;
    }
    // Becomes false only for a change that the database refused. One that found no row, or a
    // deployment's, shows only by its absence from `modified`.
    bool isWhole = true;
    writeAllButRefused<gpb_server::Association>(
        connection, wanted, [&](auto some) { modifyRows(connection, some, modified); },
        [&](const gpb_server::Association& message, const QString& reason) {
            logMessage(kLogFatal, "%1() failed to modify association: %2, reason = %3",
                       "dbAssociationsModifyMulti",
                       message.ShortDebugString().substr(0, kLongestLogText), reason);
            isWhole = false;
        });
    return isWhole;
}

bool dbAssociationUpdateSubAssociations(const ZT::DatabaseConnectionPtr& connection,
                                        gpb_server::Association& message)
{
    constexpr char kFailure[] = "%1: unable to update sub-associations for %2, reason = %3";
    // replaceDrivers breaks off by throwing, from whichever step finds a reason. The exception is
    // caught outside the attempt, logged with the same text as other failures and turned into
    // false.
    try {
        return ZT::attempt(
            connection, [&] { replaceDrivers(connection, message); }, kFailure, __func__,
            message.id());
    } catch (const ZT::DatabaseTextException& refusal) {
        logMessage(kLogFatal, kFailure, __func__, message.id(), refusal.what());
        return false;
    }
}

void dbAssociationsDeleteItems(const ZT::DatabaseConnectionPtr& connection,
                               const gpb_server::DeleteItemResponse& request,
                               gpb_server::DeleteItemResponse& deleted,
                               gpb_server::DeleteItemResponse& notDeleted)
{
    // Gives 0 for other types and for numbers beyond quint32. A plain cast would turn 4294967301
    // into 5 and delete an association that nobody named.
    const auto idOf = [](const gpb_server::DeleteItem& item) {
        return item.type() == ItemType::Association && std::in_range<quint32>(item.id())
                   ? quint32(item.id())
                   : 0;
    };
    if (request.items().empty())
        return;
    lockAssociations(connection);
    std::vector<quint32> named;
    std::ranges::transform(request.items(), std::back_inserter(named), idOf);
    const AssociationsById stored = dbAssociationsGetAllItems(connection, {.ids = named});

    // The drivers of all images are collected first, so that one lookup finds their associations.
    ClientsAndDrivers drivers;
    for (const auto& [id, association] : stored) {
        for (const quint32 fileset : association.subassociations)
            drivers.emplace_back(association.user_group_id, fileset);
    }
    IdsByClientAndDriver driverIds = findDriverAssociations(connection, drivers);

    // A list may name an image and its drivers too: each row goes once, and none has failed.
    IDSet doomed;
    for (const gpb_server::DeleteItem& item : request.items()) {
        const auto found = stored.find(idOf(item));
        // Covers ids without a row, items of another type and associations of a deployment. The
        // item is returned as it came.
        if (found == stored.end() || found->second.deployment_id != 0) {
            *notDeleted.add_items() = item;
            continue;
        }
        const DB_Association& association = found->second;
        for (const quint32 fileset : association.subassociations) {
            // Drivers are reported ahead of their image, although the request may not name them.
            // The index operator gives an empty list for a driver without an association.
            for (const quint32 id : driverIds[{association.user_group_id, fileset}]) {
                if (!doomed.insert(id).second)
                    continue;
                gpb_server::DeleteItem& driver = *deleted.add_items();
                driver.set_id(id);
                driver.set_type(ItemType::Association);
            }
        }
        // If the request names image 50 and then its driver 51, the driver was reported with the
        // image. It is still in `stored`, so it is passed over here and not reported as failed.
        if (doomed.insert(association.id).second)
            *deleted.add_items() = item;
    }
    // Nothing is deleted before the loop ends, so the rows in `stored` stay true for every item of
    // the request.
    deleteRows(connection, doomed);
}
