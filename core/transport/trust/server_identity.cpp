/*
 * Reads the server's certificate chain and private key from two files and publishes them as one
 * snapshot. ServerIdentityFiles gives FileLoader a function that returns what went wrong, or an
 * empty text after success. A failure at any step leaves the current identity in place, because
 * setServerIdentity comes last and checks the pair before it stores anything.
 */
#include "transport/trust/server_identity.h"

#include "runtime/log.h"
#include "runtime/snapshot.h"
#include "transport/crypto/keys.h"

#include <QFile>

namespace {

Snapshot<ServerIdentity>& identity()
{
    static Snapshot<ServerIdentity> value;
    return value;
}

// What stands in the way; empty when the files' certificate and key are the server's from now on.
QString loadServerIdentity(const QString& certificatePath, const QString& keyPath)
{
    QFile keyFile(keyPath);
    if (!keyFile.open(QIODevice::ReadOnly))
        return fillText("Cannot open server private key file %1", keyPath);
    QFile certificateFile(certificatePath);
    if (!certificateFile.open(QIODevice::ReadOnly))
        return QStringLiteral("Can't open server certificate file");
    const QSslKey key = toQSslKey(privateKeyFromPem(keyFile.readAll()).get());
    if (key.isNull())
        return QStringLiteral("server private key is invalid");
    // Kept for counting the BEGIN lines: three of them with only two parsed certificates make 3 <=
    // 2 false, and the file is turned down.
    const QByteArray bytes = certificateFile.readAll();
    const CertAndPKey read = CertAndPKey::fromData(bytes);
    // A file that is still being written can end within the chain.
    const bool whole = bytes.count("-----BEGIN CERTIFICATE-----") <= read.fullChain().size();
    if (read.certificate().isNull() || !whole)
        return QStringLiteral("server certificate is invalid");
    // The key comes from a file of its own, so the pair is put together here. When only one of the
    // two files has been replaced so far, the match fails and the old identity stays.
    if (!setServerIdentity(CertAndPKey(read.certificate(), read.chain(), key)))
        return QStringLiteral("server private key does not belong to the server certificate");
    logMessage(
        kLogInfo, "Update SSL Server certificate (%1)",
        read.certificate().subjectInfo(QSslCertificate::CommonName).join(QLatin1String(", ")));
    return {};
}

} // namespace

std::shared_ptr<const ServerIdentity> serverIdentity()
{
    return identity().get();
}

bool setServerIdentity(const CertAndPKey& pair)
{
    if (!pair.keyMatchesCertificate())
        return false;
    identity().set({pair.fullChain(), pair.key()});
    return true;
}

ServerIdentityFiles::ServerIdentityFiles(const QString& certificatePath, const QString& keyPath,
                                         QObject* parent)
    : FileLoader(parent, certificatePath, "updateCertificate",
                 [=] { return loadServerIdentity(certificatePath, keyPath); })
{}
