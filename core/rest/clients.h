// The clients of the companion's services. Each has one process-wide instance, on the main thread;
// any thread may make requests. Whoever calls a waiting form only has to look at the reply.
#pragma once

#include "rest/django_rest_client.h"

namespace gpb_server {
class DjangoServerDataList;
}

// Sessions of administrators and certificates of devices. Follows the web-service client.
class AuthRestClient : public DjangoRestClient {
    Q_OBJECT
public:
    AuthRestClient();
    static AuthRestClient& instance();

    // Answers a JSON object with "session_key_hash", "username", "imaging_user", "user_ids" and
    // "permissions"; an error when there is no such session.
    NetworkReply checkSession(const QString& sessionKeyHash) const;
    NetworkReply forceLogoutAllSessions() const;

    NetworkReply fetchCAForClients() const;
    // The PEM certificate of a device. 404: not signed yet, 400: unknown, 409: made for another
    // key.
    NetworkReply fetchCertificate(const QString& commonName) const;
    // The same for one key, named by its fingerprint; 405 or 501 where the service can't do that.
    NetworkReply fetchCertificateForKey(const QString& commonName,
                                        const QString& publicKeyFingerprint) const;
    // A null key renews the certificate for the key it has.
    NetworkReply requestCertificateRenewal(const CertAndPKey& current,
                                           const QSslKey& newPublicKey) const;
    // Made again until the service has answered, as its result is the administrator's.
    // See LastingCall for `ended`.
    NetworkReply acceptCertificateSigningRequests(const QStringList& deviceIds,
                                                  std::function<void()> ended = {}) const;
};

// The directory part of the inventory service. Its settings hold a password: never log them.
class LDAPRestClient : public DjangoRestClient {
    Q_OBJECT
public:
    LDAPRestClient();
    static LDAPRestClient& instance();

    NetworkReply putConfiguration(const QVariantMap& settings, const RestCaller& caller) const;
    NetworkReply deleteConfiguration(const RestCaller& caller) const;
};

class SchemaRestClient : public DjangoRestClient {
    Q_OBJECT
public:
    SchemaRestClient();
    static SchemaRestClient& instance();

    // Both answer when the revert is done, up to two hours later. 409: another one is under way.
    NetworkReply revertSchema(bool force) const;
    NetworkReply revertToModel(int modelNumber, bool force) const;
};

class ZTOneRestClient : public DjangoRestClient {
    Q_OBJECT
public:
    ZTOneRestClient();
    static ZTOneRestClient& instance();

    NetworkReply postDevicesAdded() const;
};

class DashBoardClient : public DjangoRestClient {
    Q_OBJECT
public:
    DashBoardClient();
    static DashBoardClient& instance();
};

// Has no server of its own: takes that of the web-service client with its next change.
class LinuxEnrollmentClient : public DjangoRestClient {
    Q_OBJECT
public:
    LinuxEnrollmentClient();
    static LinuxEnrollmentClient& instance();

    NetworkReply enrol(const QVariantMap& device) const;

private:
    void onServiceConfigurationChanged();
};

// One for each imaging server of the preferences.
class ImagingRestClient : public DjangoRestClient {
    Q_OBJECT
public:
    ImagingRestClient();

    // Doesn't wait. The server is told until it has answered, or isn't in the preferences any more.
    void setAdminSettings(const QString& user, const QString& password) const;
};

// Any thread may call both. A client lives as long as the process.
void updateImagingClients(const gpb_server::DjangoServerDataList& servers);
// Null when no imaging server has that uuid.
ImagingRestClient* imagingClientFor(const QString& uuid);
