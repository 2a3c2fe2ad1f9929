// Keeps a device's certificate: gets it from the auth service, renews it, and installs it as the
// process's identity and in the options of outgoing connections. Keeps the CAs for clients and
// their revocation lists current as well.
//
// An agent derives from it, and decides when to check and how to enrol and to retry. The object
// lives on one thread, which its calls block for as long as the auth service takes. Every failure
// is logged, and leads to a new enrolment, to a retry, or to nothing but a false result.
#pragma once

#include "agent/enrolment/certificate_files.h"
#include "rest/network.h"
#include "transport/socket_man.h"

#include <QBasicTimer>

#include <optional>

class ZTIClient;
namespace gpb_server {
class NatsConfiguration;
}

class Security : public QObject {
    Q_OBJECT
public:
    Security(const QString& certificateFolder, const QString& keyFileName,
             const QString& certificateFileName);

    QString keyPath() const { return m_files.keyPath; }
    QString certificatePath() const { return m_files.certificatePath; }
    QString caForClientsPath() const { return m_files.caPath; }
    CertAndPKey certAndPKey() const; // as in the files

    // The whole check: takes the next step that the files demand, and renews once at most. True
    // when a certificate was installed, or when the request for the very first one went out.
    bool checkCertificate();
    // Judges the certificate of the file and installs it, or its renewal. One that can't be renewed
    // serves on while it is valid.
    bool updateCertificate();
    // Judges and installs it afterwards.
    virtual bool saveCertificate(const QByteArray& pem);
    // Renews in the last six months. False, after asking for a new one, when it has expired.
    virtual bool checkExpiry();
    // False, after asking for a new one, when it is revoked.
    bool checkNotRevoked();
    // A null `newKey` keeps the key. An answer that is of no use leaves the files as they are.
    bool renewCertificate(const CertAndPKey& current, const QSslKey& newKey);

    // From the file while all of them last another year, else from the service; empty on failure.
    // When none of those that came has signed the certificate, it is deleted with its key.
    QList<QSslCertificate> getCAForClients();
    NetworkReply fetchCertificateWithFallback(const QString& commonName, const QSslKey& key);

    // The body of an enrolment, for the machine's device id. Deletes the certificate.
    QVariantMap createCertificateSigningRequest(const ZTIClient& machine);
    // Whether a certificate came with it and was installed.
    bool onEnrollmentReply(const NetworkReply& reply);

    // With the installed certificate.
    ConnectionOptions& tlsSettings();
    // Outgoing connections trust the CAs of that configuration from now on.
    void applyCaCertificates(const QSslConfiguration& configuration);

    // A negative delay schedules no check.
    void refreshCrlAndScheduleCheck(int delayMs);
    void refreshCrlAndCheckSoon();

signals:
    void signalCheckCertificate(); // calls the check hooks
    void enrollmentDone(const NetworkReply& reply);
    void signalCRLUpdated();
    // For the agent to emit.
    void onMessagingConfigurationChanged(const gpb_server::NatsConfiguration& configuration);
    void caUpdated();

protected:
    void timerEvent(QTimerEvent* event) override;

    // A check is due. The second is called when the first gives false.
    virtual bool checkHook() = 0;
    virtual void checkFallbackHook() = 0;
    // Sends what createCertificateSigningRequest gives, and hands the reply to onEnrollmentReply;
    // returns whether the request went out. A reply with a useless certificate leads here again:
    // send it from the event loop, or a service that answers so causes an endless recursion.
    virtual bool sendCertificateSigningRequest() = 0;
    // Something has failed that may work later. May be called twice in one check.
    virtual void scheduleRetry() = 0;
    // What this machine's certificate must be made out to.
    virtual QString machineCommonName() = 0;

private:
    bool updateCaForClients();
    // Without a value when another attempt may help.
    std::optional<QList<QSslCertificate>> readOrDownloadCa();
    bool fetchMissingCertificate();
    bool checkNotRevoked(const QSslCertificate& certificate);
    bool checkOrigin(const CertAndPKey& pair);
    bool isForThisMachine(const QSslCertificate& certificate);
    bool renewOrRetryLater(const CertAndPKey& pair, bool needsNewKey);
    bool onRenewalNotFetched(int status, const QSslKey& newKey);
    bool saveRenewal(const QByteArray& pem, const QSslKey& newKey);
    bool install(const CertAndPKey& pair);

    const CertificateFiles m_files;
    QBasicTimer m_checkTimer;
    QBasicTimer m_dailyTimer;
    QBasicTimer m_crlTimer;
    std::optional<ConnectionOptions> m_tlsSettings;
    bool m_renewing = false;
    int m_installations = 0; // tells whether a step has installed something
};
