// The settings store: Qt's native settings, found by organisation and application.
#pragma once

#include <QSettings>
#include <QString>

#include <memory>

// An empty organisation or application means that of the application object.
std::unique_ptr<QSettings> createSettings(QSettings::Scope scope, const QString& organisation = {},
                                          const QString& application = {});

// The running application's store: the system's for ztxserver, the user's for every other program.
std::unique_ptr<QSettings> openApplicationSettings();

// The number under `key`, or `otherwise` without one. What isn't a number from `least` to `most`,
// such as "4 # cores", counts as none, after a line in the log.
uint numberSetting(const QSettings& settings, const QString& key, uint otherwise, uint least,
                   uint most);

// Two settings of the running application's user.
QString exportImportPath();
void setExportImportPath(const QString& path);
QString preferencesPath();
void setPreferencesPath(const QString& path);
