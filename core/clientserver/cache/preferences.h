// The server's preferences as this process knows them.
#pragma once

#include <QString>

#include <memory>

namespace gpb_server {
class Preferences;
}

// A snapshot; read from the database by the first call.
std::shared_ptr<const gpb_server::Preferences> gPrefs();
// Puts newer ones into place. Those who hold the old ones keep them.
void setPrefs(const gpb_server::Preferences& preferences);

// For the log: the group that new devices join by themselves, or "disabled".
QString desktopAutoAddText(const gpb_server::Preferences& preferences);
QString mobileAutoAddText(const gpb_server::Preferences& preferences);
