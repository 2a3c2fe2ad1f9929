#include "adminserver/handlers/associations.h"

#include "admindb/associations/association_changes.h"
#include "adminserver/handlers/toolkit.h"
#include "proto/list_writer.h"
#include "runtime/log.h"
#include "runtime/names/object_types.h"
#include "runtime/names/permission_keys.h"

using namespace admin_result;
using gpb_server::Association;
using gpb_server::Associations;

namespace {

bool mayExpose(const ZT::AdminRequestData& request)
{
    return request.session.mayUse(permission_keys::kAssociationsExposeOnDashboard);
}

// The key of a request's code opens one kind of association, and an id may name the other. What is
// stored decides; an association never changes its kind.
void requireKeysOfKinds(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection,
                        const std::vector<ObjectKey>& associations)
{
    std::vector<quint32> ids;
    for (const ObjectKey& association : associations) {
        if (std::in_range<quint32>(association.id))
            ids.push_back(quint32(association.id));
    }
    for (const bool isImaging : {false, true}) {
        const QLatin1StringView key = isImaging ? permission_keys::kAssociationsModifyImaging
                                                : permission_keys::kAssociationsModify;
        if (request.session.mayUse(key) ||
            dbAssociationsGetAllItems(connection, {.ids = ids, .isImaging = isImaging}).empty())
            continue;
        logMessage(kLogInfo, "[%1,%2] Refused: an association needs %3", request.codeName(),
                   request.adminLabel(), QString(key));
        request.reply.set_datafield1(quint64(request.code()));
        throw ZT::RequestFailure(kPermissionDenied);
    }
}

// What is pinned already may stay, also when it is hidden.
std::vector<ObjectKey> newPinsIn(const ZT::DatabaseConnectionPtr& connection,
                                 const Associations& wanted)
{
    std::vector<quint32> ids;
    for (const Association& association : wanted.associations()) {
        if (!association.pinned_fileset_revisions().empty())
            ids.push_back(association.id());
    }
    std::vector<ObjectKey> pins;
    if (ids.empty())
        return pins;
    AssociationsById stored = dbAssociationsGetAllItems(connection, {.ids = ids});
    for (const Association& association : wanted.associations()) {
        for (const quint32 revision : association.pinned_fileset_revisions()) {
            if (!stored[association.id()].pinned_fileset_revisions.contains(revision))
                pins.push_back({KeyType::FilesetRevision, revision});
        }
    }
    return pins;
}

// The answer to a request for a list.
class VisibleAssociations {
public:
    VisibleAssociations(const ZT::DatabaseConnectionPtr& connection, const AdminIds& admins)
        : m_items(dbObjectsGetPermissionsMapForAdmins(connection, admins, KeyType::Device)),
          m_filesets(dbObjectsGetPermissionsMapForAdmins(connection, admins, KeyType::Fileset))
    {}

    void add(const DB_Association& association)
    {
        if (isHidden(m_items, association.user_group_id) ||
            isHidden(m_filesets, association.fileset_or_group_id))
            return;
        m_list.Clear();
        fillAssociationMessage(association, m_list.add_associations());
        m_writer.append(m_list);
    }

    void answer(ZT::AdminRequestData& request) const
    {
        request.setReplyData(m_writer.bytes());
        request.reply.set_result(kDone);
    }

private:
    static bool isHidden(const LevelsById& levels, quint64 id)
    {
        const auto level = levels.find(id);
        return level != levels.end() && level->second == AdminPermissionLevel::Hidden;
    }

    const LevelsById m_items;
    const LevelsById m_filesets;
    Associations m_list;
    ListWriter m_writer;
};

} // namespace

void batchCreateAssociations(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection)
{
    const auto [wantsList, isDryRun] = fieldsOf<quint64, quint64>(request);
    auto wanted = requiredPayload<Associations>(request);
    const AssociationCreation how{.isImagingMode = request.code() ==
                                                   gpb_server::ZTS_IMAGING_ASSOCIATION_BATCH_CREATE,
                                  .isDryRun = isDryRun == 1};

    const bool isExposureAllowed = mayExpose(request);
    std::set<ObjectKey> items;
    std::set<ObjectKey> targets;
    for (Association& association : *wanted.mutable_associations()) {
        if (!isExposureAllowed)
            association.clear_is_exposed_on_dashboard();
        if (!how.isImagingMode || !association.is_imaging())
            association.clear_windrvfsids();
        items.insert({KeyType::Device, association.user_id()});
        targets.insert({KeyType::Fileset, association.fileset_or_group_id()});
        for (const quint32 driver : association.windrvfsids())
            targets.insert({KeyType::Fileset, driver});
        for (const quint32 revision : association.pinned_fileset_revisions())
            targets.insert({KeyType::FilesetRevision, revision});
    }
    request.requireLevel(connection, {items.begin(), items.end()}, AdminPermissionLevel::Change);
    request.requireLevel(connection, {targets.begin(), targets.end()}, AdminPermissionLevel::Read);

    Associations created;
    // Whatever the result: each refused entry has its own, and the others stay.
    request.reply.set_result(dbAssociationsNewItems(connection, wanted, how, created));
    if (wantsList == 1)
        request.setReplyMessage(created);
    if (how.isDryRun)
        return;
    Associations& announced = *request.changePacket.mutable_associations();
    for (Association& association : *created.mutable_associations()) {
        if (association.has_id())
            *announced.add_associations() = std::move(association);
    }
}

void batchEditAssociations(ZT::AdminRequestData& request,
                           const ZT::DatabaseConnectionPtr& connection)
{
    auto wanted = requiredPayload<Associations>(request);
    const bool isExposureAllowed = mayExpose(request);
    std::vector<ObjectKey> keys;
    std::unordered_map<quint32, bool> askedExposure;
    for (Association& association : *wanted.mutable_associations()) {
        keys.push_back({KeyType::Association, association.id()});
        askedExposure[association.id()] = association.is_exposed_on_dashboard();
        if (!isExposureAllowed)
            association.clear_is_exposed_on_dashboard();
    }
    request.requireLevel(connection, keys, AdminPermissionLevel::Change);
    requireKeysOfKinds(request, connection, keys);
    request.requireLevel(connection, newPinsIn(connection, wanted), AdminPermissionLevel::Read);

    Associations& modified = *request.changePacket.mutable_associations();
    const bool isWhole = dbAssociationsModifyMulti(connection, wanted, modified);
    // A console sends the exposure that it shows, and the others would read its absence as false.
    if (!isExposureAllowed) {
        for (Association& association : *modified.mutable_associations())
            association.set_is_exposed_on_dashboard(askedExposure[association.id()]);
    }
    // What could be changed stays.
    request.reply.set_result(isWhole ? kDone : kInvalidParameter);
}

void batchDeleteAssociations(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection)
{
    const auto wanted = requiredPayload<gpb_server::DeleteItemResponse>(request);
    std::vector<ObjectKey> keys;
    for (const gpb_server::DeleteItem& item : wanted.items()) {
        if (item.type() == ItemType::Association)
            keys.push_back({KeyType::Association, item.id()});
    }
    request.requireLevel(connection, keys, AdminPermissionLevel::Change);
    requireKeysOfKinds(request, connection, keys);

    gpb_server::DeleteItemResponse notDeleted;
    dbAssociationsDeleteItems(connection, wanted,
                              *request.changePacket.mutable_delete_item_response(), notDeleted);
    // What could be deleted stays so.
    request.reply.set_result(notDeleted.items().empty() ? kDone : kInvalidParameter);
}

void updateSubAssociations(ZT::AdminRequestData& request,
                           const ZT::DatabaseConnectionPtr& connection)
{
    auto image = requiredPayload<Association>(request);
    request.requireLevel(connection, {{KeyType::Association, image.id()}},
                         AdminPermissionLevel::Change);
    // A driver that the image has already may stay, also one that is hidden.
    const std::vector<quint32> present = dbAssociationGetSubAssociations(connection, image.id());
    std::vector<ObjectKey> added;
    for (const quint32 driver : image.windrvfsids()) {
        if (!std::ranges::binary_search(present, driver))
            added.push_back({KeyType::Fileset, driver});
    }
    request.requireLevel(connection, added, AdminPermissionLevel::Read);

    if (!dbAssociationUpdateSubAssociations(connection, image))
        throw ZT::RequestFailure(kInvalidParameter);
    *request.changePacket.mutable_associations()->add_associations() = image;
    request.reply.set_result(kDone);
}

void getAssociationInfoBatch(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection)
{
    VisibleAssociations list(connection, request.session.userIds);
    dbAssociationsStreamAllButImaging(
        connection, [&](const DB_Association& association) { list.add(association); });
    list.answer(request);
}

void getImagingAssociationInfoBatch(ZT::AdminRequestData& request,
                                    const ZT::DatabaseConnectionPtr& connection)
{
    VisibleAssociations list(connection, request.session.userIds);
    const auto [subType] = fieldsOf<Skip, int>(request);
    for (const auto& [id, association] : dbImagingAssociationsGetAll(connection, subType))
        list.add(association);
    list.answer(request);
}
