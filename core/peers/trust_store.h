// Makes the process trust the CA certificates that lie in a folder (PEM or DER) beside those of the
// operating system, for as long as they lie there. Connections that exist keep what they had.
// Lives on its parent's thread, and needs the event loop to notice changes.
#pragma once

#include <QFileSystemWatcher>
#include <QSet>
#include <QSslCertificate>
#include <QSslConfiguration>

class SSLCertificateTrustStore : public QObject {
    Q_OBJECT
public:
    // Creates the folder when it is missing, and reads it.
    SSLCertificateTrustStore(QObject* parent, const QString& path);

    void reload();

signals:
    // With the process's new default configuration.
    void updated(const QSslConfiguration& configuration);

private:
    QSet<QSslCertificate> watchAndReadFiles();

    QSet<QSslCertificate> m_certificates; // of the folder
    const QString m_path;
    QFileSystemWatcher m_watcher;
};
