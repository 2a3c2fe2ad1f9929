#include "agent/enrolment/fingerprint_handler.h"

#include "runtime/log.h"
#include "runtime/settings.h"

#include <QCoreApplication>
#include <QFile>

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
    logMessage(kLogInfo, "file ztcld.clearfingerprint exists, will recompute fingerprint");
    marker.remove();
    clearFingerprint();
}

} // namespace ZT
