#include "admindb/settings/kiosk.h"

#include "admindb/settings/name_value_pair.h"
#include "filesets/properties/kiosk_categories.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/query.h"
#include "runtime/names/setting_keys.h"

namespace {

gpb_kiosk::KioskCategoryResponse defaultCategories()
{
    gpb_kiosk::KioskCategoryResponse response;
    quint32 id = 1001;
    for (const char* name : {"Applications", "Utilities", "Scripts", "Policies", "Profiles",
                             "OS Updates", "Media", "Documents"}) {
        gpb_kiosk::KioskCategory* category = response.add_categories();
        category->set_id(id++);
        category->set_parent_id(0);
        category->set_name(name);
    }
    return response;
}

// Enough to see what is wrong with the tree. With the pictures it could be half a gigabyte.
std::string excerptOf(const gpb_kiosk::KioskCategoryResponse& categories)
{
    constexpr int kMostCategories = 100;
    constexpr size_t kLongestName = 100;
    gpb_kiosk::KioskCategoryResponse excerpt;
    for (const gpb_kiosk::KioskCategory& category : categories.categories()) {
        if (excerpt.categories_size() == kMostCategories)
            break;
        gpb_kiosk::KioskCategory& shown = *excerpt.add_categories();
        shown.set_id(category.id());
        shown.set_parent_id(category.parent_id());
        shown.set_name(category.name().substr(0, kLongestName));
    }
    return excerpt.DebugString();
}

} // namespace

gpb_kiosk::KioskCategoryResponse loadKioskCategories()
{
    return ZT::logFailure(
        [] {
            DB_NameValuePair stored;
            if (!stored.getFromDB(ZT::DatabaseMgr::getConnection(),
                                  setting_keys::kKioskCategoryKey))
                return defaultCategories();
            gpb_kiosk::KioskCategoryResponse response;
            if (stored.parseValueInto(response))
                return response;
            logMessage(kLogWarn, "The stored kiosk categories are damaged, using the default ones");
            return defaultCategories();
        },
        "Could not retrieve Kiosk category list from database, reason = %1");
}

bool storeKioskCategories(const ZT::DatabaseConnectionPtr& connection,
                          const gpb_kiosk::KioskCategoryResponse& categories)
{
    if (!isValidKioskCategoryResponse(categories)) {
        logMessage(kLogFatal,
                   "Invalid Kiosk Category Response received! Not saving to database:\n%1",
                   excerptOf(categories));
        return false;
    }
    DB_NameValuePair pair(setting_keys::kKioskCategoryKey);
    pair.setValue(categories);
    return ZT::logFailure([&] { return pair.upsert(connection); },
                          "Could not retrieve Kiosk category list from database, reason = %1");
}

gpb_client::KioskFilesetInfoList
dbUsersStatusGetKioskDownloadCounts(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::logFailure(
        [&] {
            // Installed through the kiosk, and active or installed successfully.
            ZT::DatabaseQuery query(connection,
                                    "SELECT fileset_revision_id, count(*) FROM admin.user_status "
                                    "WHERE install_type = 1 AND last_status IN (4, 7) "
                                    "GROUP BY fileset_revision_id");
            gpb_client::KioskFilesetInfoList counts;
            while (query.next()) {
                gpb_client::KioskFilesetInfo* info = counts.add_info();
                info->set_fsid(query.valueUInt(0));
                info->set_download_count(query.valueUInt(1));
            }
            return counts;
        },
        "%1: unable to return kiosk download counts (error: %2)", __func__);
}
