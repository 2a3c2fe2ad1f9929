#include "agent/enrolment/fingerprint_handler.h"

#include "runtime/log.h"
#include "runtime/settings.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QFile>
#include <QFileInfo>

namespace ZT {

FingerprintHandler::FingerprintHandler(QSettings::Scope scope, const QString& organisation,
                                       const QString& application, const QString& key)
    : m_scope(scope), m_organisation(organisation), m_application(application), m_key(key)
{}

QString FingerprintHandler::fingerprint()
{
    if (m_fingerprint.isEmpty())
        m_fingerprint =
            createSettings(m_scope, m_organisation, m_application)->value(m_key).toString();
    return m_fingerprint;
}

void FingerprintHandler::setFingerprint(const QString& fingerprint)
{
    createSettings(m_scope, m_organisation, m_application)->setValue(m_key, fingerprint);
    m_fingerprint = fingerprint;
}

void FingerprintHandler::checkClearFingerprintMarker()
{
    QFile marker(QCoreApplication::applicationDirPath() + QLatin1String("/ztcld.clearfingerprint"));
    if (!marker.exists())
        return;
    // Both are written together, before the file goes: an end in between clears nothing twice.
    const auto settings = createSettings(m_scope, m_organisation, m_application);
    const QString dateKey = m_key + QLatin1String("_cleared_for");
    const QString date = QFileInfo(marker).lastModified().toUTC().toString(Qt::ISODateWithMs);
    if (settings->value(dateKey).toString() != date) {
        logMessage(kLogInfo, "file ztcld.clearfingerprint exists, will recompute fingerprint");
        settings->setValue(dateKey, date);
        settings->setValue(m_key, QString());
        settings->sync();
        if (settings->status() != QSettings::NoError) {
            logMessage(kLogFatal,
                       "Failed to clear the fingerprint in %1, it is left to the next start",
                       settings->fileName());
            return;
        }
        m_fingerprint.clear();
    }
    if (marker.remove())
        settings->remove(dateKey);
    else
        logMessage(kLogWarn, "Failed to delete %1: %2", marker.fileName(), marker.errorString());
}

} // namespace ZT
