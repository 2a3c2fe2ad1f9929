/*
 * Holds the preferences as one unchanging object behind a shared pointer. Readers take a copy of
 * the pointer under a short lock, and an update puts a whole new object in its place.
 */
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

QString groupText(bool isSet, quint64 group)
{
    return isSet ? QString::number(group) : QStringLiteral("disabled");
}

} // namespace

std::shared_ptr<const gpb_server::Preferences> gPrefs()
{
    if (auto preferences = currentPreferences())
        return preferences;
    // Read without the lock, so that a slow database holds nobody up. Several threads may read at
    // first; the check below keeps what was stored meanwhile, by another reader or by setPrefs.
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
    // The old object is now in `next`, which outlives the lock: if it is freed here, that happens
    // after unlocking.
    current.swap(next);
}

QString desktopAutoAddText(const gpb_server::Preferences& preferences)
{
    return groupText(preferences.has_committed_auto_add_new_desktop_clients(),
                     preferences.committed_auto_add_new_desktop_clients());
}

QString mobileAutoAddText(const gpb_server::Preferences& preferences)
{
    return groupText(preferences.has_committed_auto_add_new_mobile_clients(),
                     preferences.committed_auto_add_new_mobile_clients());
}
