// Small things that several handlers need.
#pragma once

#include <QString>

namespace gpb_server {
class Preferences;
} // namespace gpb_server

// `target` with the settings of `source` on how new devices are enrolled: the two groups that they
// join, and what becomes of conflicts.
gpb_server::Preferences takeAutoAddSettings(gpb_server::Preferences target,
                                            const gpb_server::Preferences& source);

// "rwxr-xr-x"; a mode of 0 stands for 0775.
QString modeTextOrDefault(quint32 mode);
