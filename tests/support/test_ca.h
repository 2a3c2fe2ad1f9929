// A folder of certificates, made by tools/test-ca and removed with the object. It starts with the
// usual set: ca_for_clients (.crt, .key, .crl) and, issued by it, server, nats_server, nats_bus,
// device and console (.crt, .key).
#pragma once

#include <QSslCertificate>
#include <QSslKey>
#include <QStringList>
#include <QTemporaryDir>

class TestCa {
public:
    TestCa();

    QString folder() const { return m_folder.path(); }
    QString path(const QString& file) const { return m_folder.filePath(file); }
    QByteArray read(const QString& file) const;
    QSslCertificate certificate(const QString& name) const;
    QSslKey key(const QString& name) const;

    // The commands of tools/test-ca, such as {"issue", "expired", "--days", "0"} or
    // {"revoke", "device"}; throws std::runtime_error when one fails.
    void run(const QStringList& command);

private:
    QTemporaryDir m_folder;
};
