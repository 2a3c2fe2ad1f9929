/*
 * Checks the kiosk's category tree and works out from a fileset's properties how and where it is
 * shown. A whole record, when there is one, wins over the single keys, even if it can be read only
 * in part. kioskCategoryIdOf takes the category from that result and falls back to a search by
 * name.
 */
#include "filesets/properties/kiosk_categories.h"

#include "proto/messages.h"
#include "runtime/names/fileset_keys.h"

#include "zephtor/zt_gpb/KioskProtocol.pb.h"

#include <unordered_map>
#include <unordered_set>
#include <vector>

bool isValidKioskCategoryResponse(const gpb_kiosk::KioskCategoryResponse& response)
{
    if (!response.IsInitialized())
        return false;
    std::unordered_map<quint32, quint32> parents;
    for (const auto& category : response.categories()) {
        if (!parents.emplace(category.id(), category.parent_id()).second)
            return false;
    }
    std::unordered_set<quint32> reachingTop;
    for (const auto& category : response.categories()) {
        std::unordered_set<quint32> walk;
        // Climbs from the parent until 0 or an id already known to lead there. With 5 under 6 and
        // 6 under 5, the walk from 5 notes 6, then 5, then meets 6 again and fails.
        for (quint32 id = category.parent_id(); id != 0 && !reachingTop.contains(id);) {
            const auto parent = parents.find(id);
            if (parent == parents.end() || !walk.insert(id).second)
                return false;
            id = parent->second;
        }
        // The ids on this walk all lead to the top, so later walks can stop at them.
        reachingTop.merge(walk);
    }
    return true;
}

gpb_kiosk::KioskInfo kioskInfoFromProperties(const QVariantMap& properties)
{
    gpb_kiosk::KioskInfo info;
    if (const auto whole = properties.find(fileset_keys::kKioskInfo); whole != properties.end()) {
        // What can be read of a damaged record is still the best there is.
        [[maybe_unused]] const bool read = readProtobufFromByteArray(info, whole->toByteArray());
        return info;
    }
    info.set_title(properties.value(fileset_keys::kKioskName).toString().toStdString());
    if (const auto id = properties.find(fileset_keys::kKioskCategoryID); id != properties.end())
        info.set_category_id(id->toUInt());
    if (properties.value(fileset_keys::kKioskRecommended).toBool())
        info.set_rating(5.0);
    return info;
}

quint32 kioskCategoryIdOf(const QVariantMap& properties,
                          const gpb_kiosk::KioskCategoryResponse& response)
{
    const quint32 id = kioskInfoFromProperties(properties).category_id();
    // An id of 0 counts as none, whether it was unset or stored as 0.
    return id ? id
              : kioskCategoryIdByName(properties.value(fileset_keys::kKioskCategory).toString(),
                                      response);
}

quint32 kioskCategoryIdByName(const QString& name, const gpb_kiosk::KioskCategoryResponse& response)
{
    const std::string bytes = name.toStdString();
    // Names are compared byte for byte as UTF-8, and the first match wins.
    for (const auto& category : response.categories()) {
        if (category.name() == bytes)
            return category.id();
    }
    return 0;
}
