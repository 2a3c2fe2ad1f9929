#include "agent/enrolment/certificate_files.h"

#include "runtime/host/files.h"
#include "runtime/log.h"
#include "transport/crypto/keys.h"
#include "transport/trust/certificates.h"

#include <QBuffer>
#include <QDir>

#include <cstdio>
#include <unistd.h>

namespace {

constexpr QFile::Permissions kPrivate = QFile::ReadOwner | QFile::WriteOwner;
constexpr QFile::Permissions kPublic = kPrivate | QFile::ReadGroup | QFile::ReadOther;

QSslKey readKey(const QString& path)
{
    return toQSslKey(privateKeyFromPem(readFileContents(path)).get());
}

QString waitingPathOf(const QString& path)
{
    return path + QLatin1String(".new");
}

// The next content of a file, on the disk beside it until it is put in place.
class Replacement {
public:
    Replacement(const QString& path, const QByteArray& content, QFile::Permissions permissions)
        : m_path(path), m_file(waitingPathOf(path))
    {
        if (readFileContents(m_file.fileName()) == content)
            return;      // waits already
        m_file.remove(); // left by a crash
        const bool isWritten = m_file.open(QIODevice::WriteOnly | QIODevice::NewOnly, kPrivate) &&
                               m_file.setPermissions(permissions) &&
                               m_file.write(content) == content.size() && m_file.flush();
        if (!isWritten)
            m_error = m_file.errorString();
        else if (fsync(m_file.handle()) != 0)
            m_error = qt_error_string();
    }
    ~Replacement()
    {
        if (!m_isKept)
            m_file.remove();
    }

    void keepWaiting() { m_isKept = true; }

    bool putInPlace()
    {
        if (isReady() && std::rename(QFile::encodeName(m_file.fileName()).constData(),
                                     QFile::encodeName(m_path).constData()) != 0)
            m_error = qt_error_string();
        return isReady();
    }

    bool isReady() const { return m_error.isEmpty(); }
    const QString& error() const { return m_error; }

private:
    const QString m_path;
    QFile m_file;
    bool m_isKept = false;
    QString m_error;
};

bool keyFailed(const Replacement& key)
{
    logMessage(kLogFatal, "Failed to write the private key file on disk: %1", key.error());
    return false;
}

} // namespace

CertificateFiles::CertificateFiles(const QString& folder, const QString& keyFileName,
                                   const QString& certificateFileName)
    : keyPath(QDir(folder).absoluteFilePath(keyFileName)),
      certificatePath(QDir(folder).absoluteFilePath(certificateFileName)),
      caPath(QDir(folder).absoluteFilePath("ca_for_clients.crt"))
{}

QSslKey CertificateFiles::key() const
{
    const QSslKey key = readKey(keyPath);
    const QSslCertificate installed = certificate();
    const auto fits = [&](const QSslKey& one) {
        return CertAndPKey(installed, {}, one).keyMatchesCertificate();
    };
    if (installed.isNull() || fits(key))
        return key;
    const QSslKey waiting = readKey(waitingPathOf(keyPath));
    if (!fits(waiting))
        return key;
    logMessage(kLogWarn, "The private key of the certificate on disk had not been put in place.");
    (void)writeKey(readFileContents(waitingPathOf(keyPath))); // else the next call tries again
    return waiting;
}

QSslKey CertificateFiles::nextKey() const
{
    const QSslKey waiting = readKey(waitingPathOf(keyPath));
    if (CertAndPKey(QSslCertificate(), {}, waiting).isKeyOnExpectedCurve())
        return waiting;
    const QSslKey key = generateEcKey();
    Replacement file(keyPath, key.toPem(), kPrivate);
    if (!file.isReady()) {
        keyFailed(file);
        return {};
    }
    file.keepWaiting();
    return key;
}

QSslCertificate CertificateFiles::certificate() const
{
    return QSslCertificate(readFileContents(certificatePath));
}

bool CertificateFiles::writeKey(const QByteArray& pem) const
{
    Replacement key(keyPath, pem, kPrivate);
    return key.putInPlace() || keyFailed(key);
}

bool CertificateFiles::writeCertificate(const QByteArray& pem) const
{
    Replacement certificate(certificatePath, pem, kPublic);
    if (certificate.putInPlace())
        return true;
    logMessage(kLogFatal, "Failed to write the client certificate file on disk: %1",
               certificate.error());
    return false;
}

bool CertificateFiles::writeCa(const QByteArray& pem) const
{
    Replacement ca(caPath, pem, kPublic);
    if (ca.putInPlace())
        return true;
    logMessage(kLogFatal, "Failed to open local file (%1) to save CA for clients certificate: %2",
               caPath, ca.error());
    return false;
}

// The key goes last: it is the one that could not be had again.
bool CertificateFiles::writePair(const QByteArray& keyPem, const QByteArray& certificatePem) const
{
    Replacement key(keyPath, keyPem, kPrivate);
    if (!key.isReady())
        return keyFailed(key);
    const QByteArray oldCertificate = readFileContents(certificatePath);
    if (!writeCertificate(certificatePem))
        return false;
    if (key.putInPlace())
        return true;
    if (!writeCertificate(oldCertificate))
        key.keepWaiting();
    return keyFailed(key);
}

QByteArray CertificateFiles::signingRequest(const QString& commonName) const
{
    constexpr auto kName = "createCertificateSigningRequest";
    if (QFile file(keyPath); file.exists()) {
        if (!file.open(QIODevice::ReadOnly)) {
            logMessage(kLogFatal, "%1: unable to open existing private key for reading %2.", kName,
                       keyPath);
            return {};
        }
        file.setPermissions(kPrivate);
        return createCsrPem(commonName, file.readAll());
    }
    QBuffer key;
    key.open(QIODevice::WriteOnly);
    const QByteArray request = generateKeyAndCsr(commonName, key);
    if (request.isEmpty() || writeKey(key.data()))
        return request;
    logMessage(kLogFatal, "%1: unable to open existing private key for writing %2.", kName,
               keyPath);
    return {};
}
