/*
 * Keeps the server's certificate chain and private key as one process-wide snapshot, and renews it
 * from two files. A change that the watcher reports leads to update(), which calls load(); after a
 * failure a timer calls update() again until a load succeeds. Until then the previous identity
 * stays in use.
 */
#include "transport/server_identity.h"

#include "runtime/file_watcher.h"
#include "runtime/log.h"
#include "runtime/snapshot.h"
#include "transport/keys.h"

#include <QFile>
#include <QTimerEvent>

namespace {

constexpr int kRetryMs = 5000;

Snapshot<ServerIdentity>& identity()
{
    static Snapshot<ServerIdentity> value;
    return value;
}

} // namespace

std::shared_ptr<const ServerIdentity> serverIdentity()
{
    return identity().get();
}

// Chain and key are replaced in one step, so a reader doesn't get the chain of one pair with the
// key of another.
bool setServerIdentity(const CertAndPKey& pair)
{
    if (!pair.keyMatchesCertificate())
        return false;
    identity().set({pair.fullChain(), pair.key()});
    return true;
}

ServerIdentityFiles::ServerIdentityFiles(const QString& certificatePath, const QString& keyPath,
                                         QObject* parent)
    : QObject(parent), m_certificatePath(certificatePath), m_keyPath(keyPath)
{
    // Only the certificate is watched. If it changes before its key, load() fails on the mismatch
    // and a retry picks up the key within about five seconds.
    new FileWatcher(this, certificatePath, [this] { update(); });
}

void ServerIdentityFiles::timerEvent(QTimerEvent* event)
{
    if (event->timerId() == m_retry.timerId())
        update();
    else
        QObject::timerEvent(event);
}

void ServerIdentityFiles::update()
{
    const QString problem = load();
    if (problem.isEmpty())
        m_retry.stop();
    else
        m_retry.start(kRetryMs, this);
    // A lasting problem is logged once, not at every retry. Success empties m_problem, so the same
    // problem is logged again if it returns.
    if (!problem.isEmpty() && problem != m_problem)
        logMessage(kLogFatal, "[%1] %2", "updateCertificate", problem);
    m_problem = problem;
}

// What stands in the way; empty when the files' certificate and key are the server's from now on.
QString ServerIdentityFiles::load() const
{
    QFile keyFile(m_keyPath);
    if (!keyFile.open(QIODevice::ReadOnly))
        return fillText("Cannot open server private key file %1", m_keyPath);
    QFile certificateFile(m_certificatePath);
    if (!certificateFile.open(QIODevice::ReadOnly))
        return QStringLiteral("Can't open server certificate file");
    const QSslKey key = toQSslKey(privateKeyFromPem(keyFile.readAll()).get());
    if (key.isNull())
        return QStringLiteral("server private key is invalid");
    const QByteArray bytes = certificateFile.readAll();
    const CertAndPKey read = CertAndPKey::fromData(bytes);
    // A file that is still being written can end within the chain.
    const bool whole = bytes.count("-----BEGIN CERTIFICATE-----") <= read.fullChain().size();
    // With three BEGIN lines but only two certificates parsed, 3 <= 2 fails and the retry reads
    // the file again.
    if (read.certificate().isNull() || !whole)
        return QStringLiteral("server certificate is invalid");
    if (!setServerIdentity(CertAndPKey(read.certificate(), read.chain(), key)))
        return QStringLiteral("server private key does not belong to the server certificate");
    logMessage(
        kLogInfo, "Update SSL Server certificate (%1)",
        read.certificate().subjectInfo(QSslCertificate::CommonName).join(QLatin1String(", ")));
    return {};
}
