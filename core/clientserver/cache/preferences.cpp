#include "clientserver/cache/preferences.h"

#include "admindb/settings/preferences.h"
#include "runtime/db/database_mgr.h"

#include <mutex>

namespace {

std::mutex preferencesMutex;
std::shared_ptr<const gpb_server::Preferences> current; // guarded by it; null at first

std::shared_ptr<const gpb_server::Preferences> currentPreferences()
{
    const std::lock_guard lock(preferencesMutex);
    return current;
}

} // namespace

std::shared_ptr<const gpb_server::Preferences> gPrefs()
{
    if (auto preferences = currentPreferences())
        return preferences;
    auto read = std::make_shared<const gpb_server::Preferences>(
        DB_Preferences::getPreferences(ZT::DatabaseMgr::getConnection(), true));
    const std::lock_guard lock(preferencesMutex);
    if (!current)
        current = std::move(read);
    return current;
}

void setPrefs(const gpb_server::Preferences& preferences)
{
    auto next = std::make_shared<const gpb_server::Preferences>(preferences);
    const std::lock_guard lock(preferencesMutex);
    current.swap(next);
}
