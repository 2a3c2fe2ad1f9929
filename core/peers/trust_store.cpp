/*
 * Watches a folder and rebuilds the process's default TLS configuration whenever something in it
 * changes. The constructor and both signals of the watcher lead to reload(), which reads the
 * folder afresh, replaces the certificates of the previous reading with the new ones and announces
 * the result.
 */
#include "peers/trust_store.h"

#include "runtime/host/files.h"
#include "runtime/log.h"
#include "transport/trust/certificates.h"
#include "transport/trust/tls_settings.h"

#include <QDir>
#include <QThread>

namespace {

constexpr int kSettleMs = 10; // for whoever is writing

} // namespace

SSLCertificateTrustStore::SSLCertificateTrustStore(QObject* parent, const QString& path)
    : QObject(parent), m_path(path), m_watcher(this)
{
    // The watcher refuses a path that doesn't exist, so the folder has to be there first.
    QDir().mkpath(path);
    connect(&m_watcher, &QFileSystemWatcher::directoryChanged, this,
            &SSLCertificateTrustStore::reload);
    connect(&m_watcher, &QFileSystemWatcher::fileChanged, this, &SSLCertificateTrustStore::reload);
    if (m_watcher.addPath(path))
        logMessage(kLogInfo, "SSLCertificateTrustStore initialized on path %1", path);
    else
        logMessage(kLogFatal, "SSLCertificateTrustStore failed to watch path %1", path);
    // Nobody can be connected to updated() yet, so the creator has to take this first result from
    // the default configuration.
    reload();
}

// The folder tells nothing of what is written into a file. A watch stays with the file that had the
// name when it began, so all begin anew; and before the reading, so that no write is missed.
QSet<QSslCertificate> SSLCertificateTrustStore::watchAndReadFiles()
{
    if (const QStringList watched = m_watcher.files(); !watched.isEmpty())
        m_watcher.removePaths(watched);
    QSet<QSslCertificate> authorities;
    for (const QFileInfo& file : QDir(m_path).entryInfoList(QDir::Files)) {
        m_watcher.addPath(file.filePath());
        const QByteArray bytes = readFileContents(file.filePath());
        // The file's name says nothing about its format, so both are tried; the wrong one gives no
        // certificates. The set drops duplicates.
        for (const auto format : {QSsl::Pem, QSsl::Der}) {
            for (const QSslCertificate& certificate : QSslCertificate::fromData(bytes, format)) {
                if (isCaCertificate(certificate))
                    authorities.insert(certificate);
            }
        }
    }
    return authorities;
}

void SSLCertificateTrustStore::reload()
{
    QThread::msleep(kSettleMs);
    const QSet<QSslCertificate> previous = std::exchange(m_certificates, watchAndReadFiles());
    logMessage(kLogInfo, "SSL trust store updated with %1 certificate(s).", m_certificates.size());

    QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
    const QList<QSslCertificate> known =
        tls.caCertificates() + QSslConfiguration::systemCaCertificates();
    QSet<QSslCertificate> trusted(known.begin(), known.end());
    // If the folder held A and B and now holds B and C, A and B go out and B and C come in, so A
    // is no longer trusted.
    trusted.subtract(previous).unite(m_certificates);
    tls.setCaCertificates(removeBlockedCertificates(trusted.values()));
    QSslConfiguration::setDefaultConfiguration(tls);
    // Comes last, so that receivers already find the new default in place.
    emit updated(tls);
}
