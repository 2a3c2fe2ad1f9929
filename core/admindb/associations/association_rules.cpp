#include "admindb/associations/association_rules.h"

#include "admindb/result_codes.h"
#include "filesets/properties/properties.h"
#include "runtime/db/query.h"
#include "runtime/seeded_hash.h"

using namespace admin_result;

namespace {

// They differ in their pinned revisions, and each new one is compared with all of them.
constexpr ptrdiff_t kMostOfItemAndTarget = 100;

constexpr bool isMasterId(quint32 target)
{
    return target == kMasterImageId || target == kMasterCloudImageId;
}

constexpr bool isImage(int subType)
{
    return subType == ItemType::WinImageFileset || subType == ItemType::WindowsCloudImageFileset;
}

constexpr bool isForImaging(int subType)
{
    return isImage(subType) || subType == ItemType::WinDriverFileset ||
           subType == ItemType::WinMasterImageFileset ||
           subType == ItemType::WinMasterCloudImageFileset;
}

// Who can get associations at all, and which.
struct Receiver {
    int type;
    bool (*takesFileset)(quint32 subType);
    bool (*takesStoreApp)(int iosApplicationType);
};

constexpr auto kAll = [](auto) { return true; };
constexpr auto kNone = [](auto) { return false; };

constexpr Receiver kReceivers[] = {
    {ItemType::Client, [](quint32 subType) { return !isEmmFilesetType(subType, true); },
     [](int app) { return app >= 1 && app <= 4; }},
    {ItemType::IosClient, [](quint32 subType) { return isIosFilesetType(subType); },
     [](int app) { return app == 1 || app == 2 || app == 4; }},
    {ItemType::EmmClient, [](quint32 subType) { return isEmmFilesetType(subType, false); }, kNone},
    {ItemType::Group, kAll, kAll},
    {ItemType::GroupClone, kAll, kNone},
    {ItemType::Clone, kNone, kNone}, // as long as its original isn't known
};

const Receiver* receiverOf(int type)
{
    const auto* row = std::ranges::find(kReceivers, type, &Receiver::type);
    return row == std::end(kReceivers) ? nullptr : row;
}

} // namespace

int checkAssociationCompatibility(int itemType, int originalType, quint32 subType)
{
    const Receiver* receiver = receiverOf(itemType == ItemType::Clone ? originalType : itemType);
    return receiver && receiver->takesFileset(subType) ? kDone : kInvalidMobileAssociation;
}

AssociationRules::AssociationRules(const ZT::DatabaseConnectionPtr& connection,
                                   const std::vector<DB_Association>& batch, bool isImagingMode)
    : m_isImagingMode(isImagingMode)
{
    std::unordered_set<ucgid_t, SeededHash> itemSet;
    std::vector<std::pair<ucgid_t, quint32>> pairs;
    IDSet targets;
    for (const DB_Association& wanted : batch) {
        itemSet.insert(wanted.user_group_id);
        pairs.emplace_back(wanted.user_group_id, wanted.fileset_or_group_id);
        targets.insert(wanted.fileset_or_group_id);
        targets.insert(wanted.subassociations.begin(), wanted.subassociations.end());
    }
    const std::vector<ucgid_t> items(itemSet.begin(), itemSet.end());

    m_items = dbObjectsGetItems(connection, items);
    std::vector<ucgid_t> originals;
    for (const auto& [id, item] : m_items) {
        if (item.type == ItemType::Clone)
            originals.push_back(item.original_id);
    }
    m_items.merge(dbObjectsGetItems(connection, originals));

    dbAssociationsVisit(connection, {.itemsAndTargets = pairs}, [&](DB_Association&& stored) {
        m_stored.emplace(std::pair(stored.user_group_id, stored.fileset_or_group_id), stored);
    });
    if (isImagingMode)
        dbAssociationsVisit(connection, {.items = items, .isImaging = true},
                            [&](DB_Association&& stored) {
                                targets.insert(stored.fileset_or_group_id);
                                m_imaging[stored.user_group_id].push_back(stored);
                            });
    readTargets(connection, targets);
}

void AssociationRules::readTargets(const ZT::DatabaseConnectionPtr& connection, const IDSet& ids)
{
    ZT::DatabaseQuery query(
        connection, "SELECT id, false, sub_type, partial_flag, CASE WHEN sub_type = :app THEN ("
                    "  SELECT properties_xml FROM admin.fileset_revision r "
                    "  WHERE r.fileset_id = f.id AND is_default ORDER BY r.id DESC LIMIT 1) END "
                    "FROM admin.fileset f WHERE id = ANY(:ids::bigint[]) UNION ALL "
                    "SELECT id, true, 0, 0, NULL FROM admin.fileset_clone_group WHERE id = "
                    "ANY(:ids::bigint[])");
    query.bindValue(":app", int(ItemType::ITunesFileset));
    query.bindValue(":ids", ZT::idArray(ids));
    while (query.next()) {
        Target target{query.valueBool(1), query.valueInt(2), query.valueInt(3) != 0};
        if (!query.isNull(4))
            target.iosApplicationType =
                fileset_properties::iosApplicationType(parsePlist(query.valueByteArray(4)));
        m_targets.try_emplace(query.valueUInt(0), target);
    }
}

int AssociationRules::check(const DB_Association& wanted) const
{
    const quint32 targetId = wanted.fileset_or_group_id;
    const auto [first, last] = m_stored.equal_range({wanted.user_group_id, targetId});
    if (std::any_of(first, last, [&](auto& row) { return isSameAssociation(row.second, wanted); }))
        return kItemExists;
    if (std::distance(first, last) >= kMostOfItemAndTarget)
        return kWrongParameter;

    const auto found = m_items.find(wanted.user_group_id);
    if (found == m_items.end())
        return kIllegalRequest;
    const DB_UserCloneGroupItem& item = found->second;
    if (!receiverOf(item.type))
        return kInvalidMobileAssociation;

    if (m_isImagingMode && isMasterId(targetId))
        return item.type == ItemType::Client && imagingOf(item.id).empty() ? checkImaging(wanted, 0)
                                                                           : kImagingRefused;
    const auto target = m_targets.find(targetId);
    if (target == m_targets.end())
        return kItemNotFound;
    if (target->second.isGroup)
        return m_isImagingMode ? kImagingRefused : kDone;
    return checkFileset(wanted, item, target->second);
}

int AssociationRules::checkFileset(const DB_Association& wanted, const DB_UserCloneGroupItem& item,
                                   const Target& fileset) const
{
    if (item.flags & FLAGS_OF_DEPLOYMENT)
        return kWrongParameter;
    if (fileset.isPartial)
        return kFilesetIncomplete;
    const int originalType = typeOf(item.original_id);
    const int type =
        item.type == ItemType::Clone && isClientType(originalType) ? originalType : item.type;

    if (isForImaging(fileset.subType))
        return m_isImagingMode && type == ItemType::Client ? checkImaging(wanted, fileset.subType)
                                                           : kImagingRefused;
    if (fileset.subType == ItemType::ITunesFileset) {
        const Receiver* receiver = receiverOf(type);
        if (!receiver || !receiver->takesStoreApp(fileset.iosApplicationType))
            return kInvalidMobileAssociation;
    }
    if (m_isImagingMode)
        return kImagingRefused;
    return checkAssociationCompatibility(item.type, originalType, quint32(fileset.subType));
}

// A client has one image at most, and drivers only with it.
int AssociationRules::checkImaging(const DB_Association& wanted, int subType) const
{
    const auto isDriver = [&](quint32 id) { return subTypeOf(id) == ItemType::WinDriverFileset; };
    if (!std::ranges::all_of(wanted.subassociations, isDriver))
        return kImagingRefused;
    if (subType == ItemType::WinDriverFileset)
        return wanted.subassociations.empty() && imageAssociationFor(wanted) ? kDone
                                                                             : kImagingRefused;
    const auto isImageAssociation = [&](const DB_Association& stored) {
        return isMasterId(stored.fileset_or_group_id) ||
               isImage(subTypeOf(stored.fileset_or_group_id));
    };
    return std::ranges::any_of(imagingOf(wanted.user_group_id), isImageAssociation)
               ? kImagingRefused
               : kDone;
}

quint32 AssociationRules::imageAssociationFor(const DB_Association& admitted) const
{
    if (subTypeOf(admitted.fileset_or_group_id) != ItemType::WinDriverFileset)
        return 0;
    for (const DB_Association& stored : imagingOf(admitted.user_group_id)) {
        if (isImage(subTypeOf(stored.fileset_or_group_id)))
            return stored.id;
    }
    return 0;
}

void AssociationRules::remember(const DB_Association& association)
{
    m_stored.emplace(std::pair(association.user_group_id, association.fileset_or_group_id),
                     association);
    if (association.is_imaging)
        m_imaging[association.user_group_id].push_back(association);
}

const std::vector<DB_Association>& AssociationRules::imagingOf(ucgid_t client) const
{
    static const std::vector<DB_Association> kNothing;
    const auto found = m_imaging.find(client);
    return found == m_imaging.end() ? kNothing : found->second;
}

int AssociationRules::subTypeOf(quint32 target) const
{
    const auto found = m_targets.find(target);
    return found == m_targets.end() ? 0 : found->second.subType;
}

int AssociationRules::typeOf(ucgid_t item) const
{
    const auto found = m_items.find(item);
    return found == m_items.end() ? 0 : found->second.type;
}
