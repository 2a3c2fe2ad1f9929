#include "agent/enrolment/security.h"

#include "inventory/ZTIClient.h"
#include "rest/clients.h"
#include "rest/revocation_refresh.h"
#include "runtime/host/files.h"
#include "runtime/log.h"
#include "runtime/names/platforms.h"
#include "transport/crypto/keys.h"
#include "transport/trust/certificates.h"

#include <QScopedValueRollback>
#include <QTimerEvent>

#include <algorithm>

namespace {

constexpr int kDayMs = 24 * 60 * 60 * 1000;
constexpr int kSoonMs = 60'000;
constexpr int kRenewalMonths = 6;
constexpr int kLeastCaDays = 365;
constexpr int kCaAttempts = 3;
constexpr int kCaPauseMs = 1000; // longer by as much before each attempt

// What a failed fetch of a missing certificate leads to; the first row that fits.
struct FetchFailure {
    int status; // 0: any
    bool onlyIfCsrPending;
    enum { Enrol, Retry } next;
    int level;
    const char* text;
};
constexpr FetchFailure kFetchFailures[] = {
    {400, false, FetchFailure::Enrol, kLogFatal,
     "The server has no certificate and no CSR for this client. Creating a CSR."},
    {409, true, FetchFailure::Retry, kLogFatal,
     "A certificate signing request made with another private key is pending on the server. "
     "Retrying later."},
    {409, false, FetchFailure::Enrol, kLogFatal,
     "The certificate on the server does not match the private key on disk. Creating a CSR."},
    {404, false, FetchFailure::Retry, kLogDebug,
     "The certificate signing request is not accepted yet."},
    {0, false, FetchFailure::Retry, kLogFatal,
     "Communication error was detected. Due to this error CSR cannot be sent or might be accepted, "
     "but certificate cannot be retrieved."},
};

const FetchFailure& fetchFailureOf(const NetworkReply& reply)
{
    const bool isCsrPending = jsonObjectFromReply(reply).value("csr_pending").toBool();
    return *std::ranges::find_if(kFetchFailures, [&](const FetchFailure& row) {
        return (row.status == 0 || row.status == reply.status) &&
               (isCsrPending || !row.onlyIfCsrPending);
    });
}

bool hasExpired(const QSslCertificate& certificate)
{
    return certificate.isNull() || certificate.expiryDate() < QDateTime::currentDateTimeUtc();
}

bool expiresSoon(const QSslCertificate& certificate)
{
    return certificate.expiryDate().addMonths(-kRenewalMonths) < QDateTime::currentDateTimeUtc();
}

bool isSignedByAnyOf(const QByteArray& pem, const QList<QSslCertificate>& authorities)
{
    return std::ranges::any_of(
        authorities, [&](const QSslCertificate& ca) { return isCertificateSignedBy(pem, ca); });
}

} // namespace

Security::Security(const QString& certificateFolder, const QString& keyFileName,
                   const QString& certificateFileName)
    : m_files(certificateFolder, keyFileName, certificateFileName)
{
    installCrlDownload();
    connect(this, &Security::signalCheckCertificate, this, [this] {
        m_checkTimer.stop();
        if (!checkHook())
            checkFallbackHook();
    });
    m_dailyTimer.start(kDayMs, Qt::CoarseTimer, this);
    m_crlTimer.start(crlRefreshInterval(), Qt::CoarseTimer, this);
}

CertAndPKey Security::certAndPKey() const
{
    return {m_files.certificate(), {}, m_files.key()};
}

void Security::timerEvent(QTimerEvent* event)
{
    if (event->timerId() == m_checkTimer.timerId()) {
        m_checkTimer.stop();
        emit signalCheckCertificate();
    } else if (event->timerId() == m_dailyTimer.timerId()) {
        checkExpiry();
    } else if (event->timerId() == m_crlTimer.timerId()) {
        if (!caForClients().isEmpty())
            refreshCrlAndScheduleCheck(-1);
        m_crlTimer.start(crlRefreshInterval(), Qt::CoarseTimer, this);
    }
    QObject::timerEvent(event);
}

bool Security::checkCertificate()
{
    if (!updateCaForClients()) {
        scheduleRetry();
        return false;
    }
    if (!QFile::exists(keyPath())) {
        logMessage(kLogInfo,
                   "No certificate private key yet. Sending a certificate signing request to "
                   "server %1.",
                   AuthRestClient::instance().host());
        return sendCertificateSigningRequest();
    }
    if (QFile::exists(certificatePath())) {
        if (isUsableCertificatePem(readFileContents(certificatePath())))
            return updateCertificate();
        logMessage(kLogFatal, "The certificate file is corrupted. Removing it.");
        QFile::remove(certificatePath());
    }
    return fetchMissingCertificate();
}

bool Security::updateCaForClients()
{
    // Stays true when the same CA comes again: nothing is refreshed then.
    bool crlSignatureFailed = false;
    const auto update = [&] {
        const QList<QSslCertificate> authorities = getCAForClients();
        if (!authorities.isEmpty())
            updateCaForClientsIfChanged(authorities, &crlSignatureFailed);
        return !authorities.isEmpty();
    };
    if (!update())
        return false;
    if (!crlSignatureFailed)
        return true;
    logMessage(kLogFatal, "CA might be out of date. Redownloading...");
    QFile::remove(caForClientsPath());
    update();
    if (crlSignatureFailed)
        logMessage(kLogFatal, "CA is out of date on the server or the server is unreachable.");
    return !crlSignatureFailed;
}

QList<QSslCertificate> Security::getCAForClients()
{
    for (int attempt = 1; attempt <= kCaAttempts; ++attempt) {
        if (const int pauseMs = (attempt - 1) * kCaPauseMs; pauseMs > 0) {
            logMessage(kLogInfo, "getCAForClients Waiting %1ms before retry %2/%3...", pauseMs,
                       attempt, kCaAttempts);
            QThread::msleep(pauseMs);
        }
        if (const auto authorities = readOrDownloadCa())
            return *authorities;
    }
    logMessage(kLogFatal, "Maximum retry attempts reached for CA retrieval.");
    return {};
}

std::optional<QList<QSslCertificate>> Security::readOrDownloadCa()
{
    if (QFile::exists(caForClientsPath())) {
        const auto kept = QSslCertificate::fromData(readFileContents(caForClientsPath()));
        const auto lasts = [](const QSslCertificate& ca) {
            return ca.expiryDate() >= QDateTime::currentDateTimeUtc().addDays(kLeastCaDays);
        };
        if (!kept.isEmpty() && std::ranges::all_of(kept, lasts))
            return kept;
        QFile::remove(caForClientsPath());
        return std::nullopt;
    }
    const NetworkReply reply = AuthRestClient::instance().fetchCAForClients();
    if (reply.failed()) {
        logMessage(kLogFatal, "Failed to get CA for clients certificate: %1", reply.toString());
        return std::nullopt;
    }
    const QList<QSslCertificate> authorities = QSslCertificate::fromData(reply.body);
    if (authorities.isEmpty()) {
        logMessage(kLogFatal, "Downloaded CA data is invalid or corrupted.");
        return std::nullopt;
    }
    if (!m_files.writeCa(reply.body))
        return QList<QSslCertificate>();
    const QByteArray own = readFileContents(certificatePath());
    if (!own.isEmpty() && !isSignedByAnyOf(own, authorities)) {
        logMessage(kLogFatal, "The CA was downloaded but it was not the one used to sign the "
                              "certificate. Retrying...");
        QFile::remove(keyPath());
        QFile::remove(certificatePath());
    }
    return authorities;
}

bool Security::fetchMissingCertificate()
{
    logMessage(kLogDebug, "No certificate yet. Attempting to fetch it from server.");
    const NetworkReply reply = fetchCertificateWithFallback(machineCommonName(), m_files.key());
    if (!reply.failed()) {
        logMessage(kLogInfo, "The new certificate was received from the server with serial %1.",
                   QSslCertificate(reply.body).serialNumber());
        return saveCertificate(reply.body);
    }
    const FetchFailure& failure = fetchFailureOf(reply);
    logMessage(failure.level, failure.text);
    if (failure.next == FetchFailure::Enrol)
        sendCertificateSigningRequest();
    else
        scheduleRetry();
    return false;
}

NetworkReply Security::fetchCertificateWithFallback(const QString& commonName, const QSslKey& key)
{
    const AuthRestClient& service = AuthRestClient::instance();
    if (const QByteArray fingerprint = publicKeyFingerprint(key); !fingerprint.isEmpty()) {
        const NetworkReply reply =
            service.fetchCertificateForKey(commonName, QString::fromLatin1(fingerprint));
        if (reply.status != 405 && reply.status != 501)
            return reply;
        logMessage(kLogInfo, "The server does not support the key aware certificate fetch, using "
                             "the legacy one.");
    }
    return service.fetchCertificate(commonName);
}

bool Security::saveCertificate(const QByteArray& pem)
{
    if (m_files.writeCertificate(pem))
        return updateCertificate();
    scheduleRetry(); // the disk may be full just now
    return false;
}

bool Security::updateCertificate()
{
    const CertAndPKey pair = certAndPKey();
    const int installations = m_installations;
    if (!checkExpiry())
        return false;
    if (m_installations != installations)
        return true; // its renewal
    if (!checkNotRevoked(pair.certificate()) || !checkOrigin(pair))
        return false;

    const bool isCurveOk = pair.isKeyOnExpectedCurve();
    const bool hasNames = hasSubjectAlternativeNames(pair.certificate());
    if (isCurveOk && hasNames)
        return install(pair);
    if (m_renewing) {
        logMessage(kLogWarn, "the cert received from the server does not satisfy the "
                             "prerequisites. Scheduling a renewal later.");
        scheduleRetry();
        return false;
    }
    if (expiresSoon(pair.certificate())) // checkExpiry has had this check's one renewal
        return install(pair);
    logMessage(kLogWarn, "Renewing client certificate because %1",
               hasNames ? "its curve is incompatible with TLS 1.2"
                        : "it is not compliant with the NATS service.");
    if (!renewOrRetryLater(pair, !isCurveOk))
        return install(pair);
    logMessage(kLogWarn, "Renewal of client certificate succeeded.");
    return true;
}

bool Security::checkExpiry()
{
    const CertAndPKey pair = certAndPKey();
    if (hasExpired(pair.certificate())) {
        logMessage(kLogInfo, "Certificate has expired. Sending a new CSR to the server.");
        sendCertificateSigningRequest();
        return false;
    }
    if (!m_renewing && expiresSoon(pair.certificate())) {
        logMessage(kLogInfo, "Certificate will expire soon. Renewing it now.");
        // No second renewal follows that could change the key.
        renewOrRetryLater(pair, pair.keyMatchesCertificate() && !pair.isKeyOnExpectedCurve());
    }
    return true;
}

bool Security::checkNotRevoked()
{
    return checkNotRevoked(m_files.certificate());
}

bool Security::checkNotRevoked(const QSslCertificate& certificate)
{
    if (!isCertificateRevoked(certificate))
        return true;
    logMessage(kLogFatal, "Certificate serial number is in the CRL. Sending CSR to server");
    sendCertificateSigningRequest();
    return false;
}

// Whether the certificate is this machine's, for this key, and from the server's CA.
bool Security::checkOrigin(const CertAndPKey& pair)
{
    constexpr auto kName = "updateCertificate";
    if (!isForThisMachine(pair.certificate())) {
        logMessage(kLogFatal, "[%1]: certificate CN does not match this machine. Retrying...",
                   kName);
        sendCertificateSigningRequest();
        return false;
    }
    if (!pair.keyMatchesCertificate()) {
        logMessage(kLogFatal,
                   "[%1]: certificate received from server does not match the private key on disk. "
                   "Removing certificate and retrying...",
                   kName);
        QFile::remove(certificatePath());
        sendCertificateSigningRequest();
        return false;
    }
    if (!isSignedByAnyOf(pair.certificate().toPem(), caForClients())) {
        logMessage(kLogFatal,
                   "[%1]: certificate signature does not match the server CA. Retrying...", kName);
        QFile::remove(caForClientsPath());
        scheduleRetry();
        return false;
    }
    return true;
}

bool Security::isForThisMachine(const QSslCertificate& certificate)
{
    return certificate.subjectInfo(QSslCertificate::CommonName).value(0) == machineCommonName();
}

bool Security::install(const CertAndPKey& pair)
{
    if (!setServerIdentity(pair))
        return false;
    QSslConfiguration& tls = tlsSettings().sslConfiguration;
    tls.setLocalCertificateChain({pair.certificate()});
    tls.setPrivateKey(pair.key());
    ++m_installations;
    return true;
}

// Whether a new certificate is installed. A renewal that ends in an enrolment has none yet.
bool Security::renewOrRetryLater(const CertAndPKey& pair, bool needsNewKey)
{
    const int installations = m_installations;
    const QSslKey newKey = needsNewKey ? m_files.nextKey() : QSslKey();
    if (!needsNewKey || !newKey.isNull())
        renewCertificate(pair, newKey);
    if (m_installations != installations)
        return true;
    scheduleRetry();
    return false;
}

bool Security::renewCertificate(const CertAndPKey& current, const QSslKey& newKey)
{
    const QScopedValueRollback renewing(m_renewing, true);
    const NetworkReply renewal =
        AuthRestClient::instance().requestCertificateRenewal(current, publicKeyOf(newKey));
    if (!renewal.failed())
        return saveRenewal(renewal.body, newKey);
    logMessage(kLogFatal, "Failed to renew the current certificate: error %1 %2.", renewal.status,
               renewal.toString());

    // The service may have renewed it, and only the answer was lost.
    const NetworkReply fetched = fetchCertificateWithFallback(
        machineCommonName(), newKey.isNull() ? current.certificate().publicKey() : newKey);
    if (fetched.failed())
        return onRenewalNotFetched(fetched.status, newKey);
    return QSslCertificate(fetched.body) != current.certificate() &&
           saveRenewal(fetched.body, newKey);
}

bool Security::onRenewalNotFetched(int status, const QSslKey& newKey)
{
    if (status != 400) {
        logMessage(kLogFatal, status == 404
                                  ? "Fetching certificate fails because there is already a CSR but "
                                    "certificate is not available at this time."
                              : status == 409
                                  ? "The certificate available on the server was not generated for "
                                    "the key we expected. Skipping, retry later."
                                  : "Error fetching the certificate. Skipping, retry later.");
        return false;
    }
    if (newKey.isNull() || !m_files.writeKey(newKey.toPem()))
        return false;
    logMessage(kLogInfo, "Certificate renewal failed (certificate likely not on server anymore), "
                         "sending CSR to get proper certificate with new private key");
    const bool isSent = sendCertificateSigningRequest();
    logMessage(kLogInfo,
               "Certificate renewal failed (certificate likely not on server anymore), CSR sent, "
               "result = %1",
               int(isSent));
    return isSent;
}

bool Security::saveRenewal(const QByteArray& pem, const QSslKey& newKey)
{
    const QSslCertificate certificate(pem);
    const bool keepsKey = newKey.isNull();
    if (!CertAndPKey(certificate, {}, keepsKey ? m_files.key() : newKey).keyMatchesCertificate()) {
        logMessage(kLogFatal, "The new certificate received does not match the %1.",
                   keepsKey ? "private key on disk" : "new private key");
        return false;
    }
    if (hasExpired(certificate) || isCertificateRevoked(certificate) ||
        !isForThisMachine(certificate)) {
        logMessage(kLogFatal,
                   "The new certificate received has expired, is revoked or is another machine's.");
        return false;
    }
    // Also after writing the pair: an agent learns of every new certificate in saveCertificate.
    return (keepsKey || m_files.writePair(newKey.toPem(), pem)) && saveCertificate(pem);
}

QVariantMap Security::createCertificateSigningRequest(const ZTIClient& machine)
{
    QFile::remove(certificatePath());
    QVariantMap body = machine.properties();
    body.insert("csr", QString::fromLatin1(m_files.signingRequest(machine.deviceId())));
    body.insert("platform", QString(QLatin1Char(char(thisPlatformCode()))));
    return body;
}

bool Security::onEnrollmentReply(const NetworkReply& reply)
{
    const QJsonObject answer = jsonObjectFromReply(reply);
    const QByteArray certificate = answer.value("certificate").toString().toUtf8();
    bool isInstalled = false;
    if (!reply.failed()) {
        logMessage(kLogDebug, "Enrollment request (and CSR) was sent successfully.");
        if (certificate.isEmpty()) {
            scheduleRetry();
        } else {
            isInstalled = saveCertificate(certificate);
            logMessage(kLogDebug, "Write certificate on disk, result = %1.", int(isInstalled));
        }
    } else if (answer.value("csr_already_existed").toBool()) {
        logMessage(kLogInfo, "An enrollment request (and CSR) was already sent.");
        scheduleRetry();
    } else {
        logMessage(kLogFatal, "Failed to send enrollment request (and CSR): error %1 %2",
                   reply.status, reply.toString());
        if (reply.status == 400)
            QFile::remove(keyPath());
        else
            scheduleRetry();
    }
    emit enrollmentDone(reply);
    return isInstalled;
}

ConnectionOptions& Security::tlsSettings()
{
    return m_tlsSettings ? *m_tlsSettings : m_tlsSettings.emplace(true);
}

void Security::applyCaCertificates(const QSslConfiguration& configuration)
{
    tlsSettings().sslConfiguration.setCaCertificates(configuration.caCertificates());
    emit caUpdated();
}

void Security::refreshCrlAndScheduleCheck(int delayMs)
{
    updateRevokedSerialNumbersAndCheckCA();
    if (delayMs >= 0)
        m_checkTimer.start(delayMs, this);
    emit signalCRLUpdated();
}

void Security::refreshCrlAndCheckSoon()
{
    refreshCrlAndScheduleCheck(kSoonMs);
}
