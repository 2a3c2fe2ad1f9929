/*
 * Opens settings stores and reads numbers and paths from them. createSettings is the one place
 * that builds a store, and it asks the application object for names that are left out, so these
 * must be set before. The path functions open a store for a single statement; a change is written
 * out when that temporary object is destroyed.
 */
#include "runtime/settings.h"

#include "runtime/log.h"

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
    // The organisation is fixed here, while the path functions below use the application's own;
    // they meet in one store only if the two agree.
    const QString application = QCoreApplication::applicationName();
    return createSettings(application == QLatin1String("ztxserver") ? QSettings::SystemScope
                                                                    : QSettings::UserScope,
                          QStringLiteral("zephtor"), application);
}

uint numberSetting(const QSettings& settings, const QString& key, uint otherwise, uint least,
                   uint most)
{
    // A missing key is normal and isn't logged, unlike a value that can't be used.
    if (!settings.contains(key))
        return otherwise;
    const QVariant value = settings.value(key); // a list when it has commas
    // "4,5" arrives as a list of two, which has no text of its own; joined again, it can be
    // refused and shown in the log as written.
    const QString text = value.typeId() == QMetaType::QStringList
                             ? value.toStringList().join(QLatin1Char(','))
                             : value.toString();
    bool isNumber = false;
    const uint number = text.toUInt(&isNumber);
    // A sign, trailing words or a number too large for uint already fail to convert. With limits 1
    // and 64, "100" converts but is refused here. `otherwise` itself isn't checked against the
    // limits.
    if (isNumber && number >= least && number <= most)
        return number;
    logMessage(kLogFatal, "%1=%2 in %3 is no number from %4 to %5, going on with %6", key, text,
               settings.fileName(), least, most, otherwise);
    return otherwise;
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
