#include "runtime/settings.h"

#include <QCoreApplication>

namespace {
const char* const kExportImportPath = "exportImportPath";
const char* const kPreferencesPath = "preferencesPath";
} // namespace

std::unique_ptr<QSettings> createSettings(QSettings::Scope scope, const QString& organisation,
                                          const QString& application)
{
    return std::make_unique<QSettings>(
        QSettings::NativeFormat, scope,
        organisation.isEmpty() ? QCoreApplication::organizationName() : organisation,
        application.isEmpty() ? QCoreApplication::applicationName() : application);
}

std::unique_ptr<QSettings> openApplicationSettings()
{
    const QString application = QCoreApplication::applicationName();
    return createSettings(application == QLatin1String("ztxserver") ? QSettings::SystemScope
                                                                    : QSettings::UserScope,
                          QStringLiteral("zephtor"), application);
}

QString exportImportPath()
{
    return createSettings(QSettings::UserScope)->value(kExportImportPath).toString();
}

void setExportImportPath(const QString& path)
{
    createSettings(QSettings::UserScope)->setValue(kExportImportPath, path);
}

QString preferencesPath()
{
    return createSettings(QSettings::UserScope)->value(kPreferencesPath).toString();
}

void setPreferencesPath(const QString& path)
{
    createSettings(QSettings::UserScope)->setValue(kPreferencesPath, path);
}
