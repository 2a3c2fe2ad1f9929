/*
 * Leaves the making of certificates to the script tools/test-ca and reads its files back as Qt
 * objects, reporting failures as exceptions.
 */
#include "support/test_ca.h"

#include "support/locations.h"

#include <QFile>
#include <QProcess>

#include <stdexcept>

TestCa::TestCa()
{
    // With no command the script gets the folder alone, which makes the usual set.
    run({});
}

QByteArray TestCa::read(const QString& file) const
{
    QFile source(path(file));
    if (!source.open(QIODevice::ReadOnly))
        throw std::runtime_error("no such file: " + source.fileName().toStdString());
    return source.readAll();
}

QSslCertificate TestCa::certificate(const QString& name) const
{
    return QSslCertificate(read(name + ".crt"));
}

QSslKey TestCa::key(const QString& name) const
{
    const QByteArray pem = read(name + ".key");
    // QSslKey has to be told the algorithm, so EC is tried first and RSA when that gives a null
    // key.
    const QSslKey key(pem, QSsl::Ec);
    return key.isNull() ? QSslKey(pem, QSsl::Rsa) : key;
}

void TestCa::run(const QStringList& command)
{
    QProcess tool;
    tool.start(sourcePath("tools/test-ca"), QStringList(folder()) + command);
    if (!tool.waitForFinished(60000) || tool.exitCode() != 0)
        throw std::runtime_error("test-ca failed: " + tool.readAllStandardError().toStdString());
}
