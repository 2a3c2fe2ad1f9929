// Who gets which fileset: an association ties a client, group or clone to a fileset or fileset
// group. This is its record, and every read.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace gpb_server {
class Association;
class Associations;
} // namespace gpb_server

// Targets of imaging associations that have no row: the client is to become the master of an image.
constexpr quint32 kMasterCloudImageId = 198;
constexpr quint32 kMasterImageId = 199;

struct DB_Association {
    quint32 id = 0;
    ucgid_t user_group_id = 0;
    quint32 fileset_or_group_id = 0;
    qint64 download_date_time = 0;
    qint64 activate_date_time = 0;
    qint64 inactive_date_time = 0;
    qint64 deletion_date_time = 0;
    qint64 reboot_deadline_date_time = 0;
    bool is_kiosk = false;
    bool is_software_update = false;
    bool is_imaging = false;
    quint32 license_assignment = 1; // gpb_server::LicenseAssignmentType
    quint32 deployment_id = 0;      // not 0: the row is the deployment's, and never changed here
    bool is_exposed_on_dashboard = false;
    quint32 allowed_timeslot_id = 0;
    // The driver filesets of an image, ascending. Each has an association of its own as well.
    std::vector<quint32> subassociations;
    std::set<quint32> pinned_fileset_revisions; // none: the default revision
};

using AssociationsById = std::map<quint32, DB_Association>;
using AssociationsByClient = std::unordered_map<ucgid_t, std::vector<DB_Association>>;

void fillAssociationMessage(const DB_Association& association, gpb_server::Association* message);
// Never takes the deployment: a console can't speak for one.
DB_Association associationRecordFromMessage(const gpb_server::Association& message);

// Which associations are read: all, unless a member says otherwise. An empty list matches nothing.
struct AssociationCondition {
    std::optional<std::vector<quint32>> ids{};
    std::optional<std::vector<ucgid_t>> items{}; // of these clients, groups and clones
    std::optional<std::vector<std::pair<ucgid_t, quint32>>> itemsAndTargets{};
    std::optional<bool> isImaging{};
    std::optional<quint32> usedFileset{}; // as the target, or as a driver
    std::optional<int> imageType{}; // the target's sub type, or the master id that goes with it
};

AssociationsById dbAssociationsGetAllItems(const ZT::DatabaseConnectionPtr& connection,
                                           const AssociationCondition& condition = {});
// The same one by one, in the order of their ids, for lists too long to be held twice.
void dbAssociationsVisit(const ZT::DatabaseConnectionPtr& connection,
                         const AssociationCondition& condition,
                         const std::function<void(DB_Association&&)>& visit);
// For the longest list of all, which isn't even held once. `visit` must not use the connection.
void dbAssociationsStreamAllButImaging(const ZT::DatabaseConnectionPtr& connection,
                                       const std::function<void(const DB_Association&)>& visit);

// Adds the associations of one client, group or clone; entries that are there already stay. With
// `expandGroups` one to a fileset group is replaced by a copy for each fileset below it, whose `id`
// and key are the fileset's.
void dbAssociationsGetAllItems(const ZT::DatabaseConnectionPtr& connection, ucgid_t item,
                               AssociationsById& associations, bool expandGroups);

// Whether `stored` makes `wanted` superfluous: it has the same item, target and deployment, and is
// pinned to all of the wanted revisions, or like `wanted` to none.
bool isSameAssociation(const DB_Association& stored, const DB_Association& wanted);
// The oldest such association; 0 when there is none.
quint32 dbAssociationsFindItemId(const ZT::DatabaseConnectionPtr& connection, ucgid_t item,
                                 quint32 target, quint32 deploymentId = 0,
                                 const std::set<quint32>& pinnedRevisions = {});

std::vector<quint32> dbAssociationGetSubAssociations(const ZT::DatabaseConnectionPtr& connection,
                                                     quint32 id);

// The next three don't throw when a statement fails: they find nothing, and the caller's
// transaction goes on.

// Appends the associations that use an image or a driver. Throws DatabaseTextException for a
// fileset of another kind.
[[nodiscard]] bool dbGetAssociationsForFileset(const ZT::DatabaseConnectionPtr& connection,
                                               quint32 filesetId,
                                               gpb_server::Associations* associations);
// For WinImageFileset and WindowsCloudImageFileset; nothing for any other sub type.
AssociationsById dbImagingAssociationsGetAll(const ZT::DatabaseConnectionPtr& connection,
                                             int subType);
// Each list in the order of the ids.
AssociationsByClient dbGetAllImagingAssociationsForUser(const ZT::DatabaseConnectionPtr& connection,
                                                        const std::unordered_set<ucgid_t>& clients);

// The times at which associations may be acted on, as iCal texts by time slot.
std::unordered_map<quint32, QString>
dbAssociationTimeslotGetAllICalData(const ZT::DatabaseConnectionPtr& connection);
