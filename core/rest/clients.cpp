/*
 * Makes the requests to the companion's services: each method supplies path and body, and the base
 * class DjangoRestClient does the sending. AuthRestClient and LinuxEnrollmentClient take their
 * server from ZT::DjangoService whenever it signals a change, while the inventory clients have a
 * fixed local address and differ in their base paths. Imaging clients stand in a table shared by
 * all threads: updateImagingClients() creates and configures them from the preferences, and
 * imagingClientFor() hands out those in the latest list.
 */
#include "rest/clients.h"

#include "rest/django_service.h"
#include "rest/lasting_calls.h"
#include "runtime/log.h"
#include "runtime/singleton.h"
#include "transport/trust/server_identity.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QCoreApplication>

#include <map>
#include <mutex>
#include <set>

namespace {

// Where the services lie. Clients that follow another one take its server and keep their base path.
constexpr const char* kAuthPath = "auth/api/v1";
constexpr const char* kLdapPath = "ldap/api/v1";
constexpr const char* kSchemaPath = "schema/api/v1";
constexpr const char* kZTOnePath = "ztone/api/v1";
constexpr const char* kImagingPath = "imaging/api/v1";
constexpr const char* kDashboardPath = "dashboard";
constexpr const char* kInventoryHost = "127.0.0.1";
constexpr int kInventoryPort = 20445;

} // namespace

AuthRestClient::AuthRestClient() : DjangoRestClient({}, 0, kAuthPath)
{
    const ZT::DjangoService& service = ZT::DjangoService::instance();
    auto follow = [this, &service] { configure(service.serverData(), false); };
    // Connected before the first follow(), so that no change falls between the two. The direct
    // connection runs the lambda in the thread that signals: when the signal returns, the client
    // has the new server, without waiting for the main thread's event loop.
    connect(&service, &ZT::DjangoService::configurationChanged, this, follow, Qt::DirectConnection);
    follow();
}

AuthRestClient& AuthRestClient::instance()
{
    return mainThreadSingleton<AuthRestClient>();
}

NetworkReply AuthRestClient::checkSession(const QString& sessionKeyHash) const
{
    return blockingPostJsonMap("check_session", {{"session_key_hash", sessionKeyHash}});
}

NetworkReply AuthRestClient::forceLogoutAllSessions() const
{
    return blockingPostJsonMap("force_logout", {{"all_sessions", true}});
}

NetworkReply AuthRestClient::fetchCAForClients() const
{
    return get("ca_for_clients");
}

NetworkReply AuthRestClient::fetchCertificate(const QString& commonName) const
{
    // Encoded because the name becomes a part of the path, where a slash or a question mark would
    // change the address.
    return get("client/certificate/" + encodeForUrl(commonName));
}

NetworkReply AuthRestClient::fetchCertificateForKey(const QString& commonName,
                                                    const QString& publicKeyFingerprint) const
{
    // The same path as in fetchCertificate(); the POST with a fingerprint is what asks for one
    // key.
    return blockingPostJsonMap("client/certificate/" + encodeForUrl(commonName),
                               {{"public_key_sha256", publicKeyFingerprint}});
}

NetworkReply AuthRestClient::requestCertificateRenewal(const CertAndPKey& current,
                                                       const QSslKey& newPublicKey) const
{
    QByteArray body;
    // With a null key the body stays empty, which asks for renewal with the present key. PEM is
    // plain ASCII, so Latin-1 loses nothing.
    if (!newPublicKey.isNull())
        body = toJsonBody(QVariantMap{{"public_key", QString::fromLatin1(newPublicKey.toPem())}});
    return call(
        {.verb = "POST", .path = "client/certificate_renewal", .body = body, .identity = current});
}

NetworkReply AuthRestClient::acceptCertificateSigningRequests(const QStringList& deviceIds,
                                                              std::function<void()> ended) const
{
    return callUntilAnswered(
        {.service = this,
         .call = {.verb = "POST",
                  .path = "client/accept_certificate_signing_request",
                  .body = toJsonBody(deviceIds)},
         .failure = fillText("Failed to accept the certificate signing requests of %1",
                             deviceIds.join(QLatin1String(", "))),
         .ended = std::move(ended)});
}

LDAPRestClient::LDAPRestClient() : DjangoRestClient(kInventoryHost, kInventoryPort, kLdapPath) {}

LDAPRestClient& LDAPRestClient::instance()
{
    return mainThreadSingleton<LDAPRestClient>();
}

NetworkReply LDAPRestClient::putConfiguration(const QVariantMap& settings,
                                              const RestCaller& caller) const
{
    return putJson("configuration/", settings, caller);
}

NetworkReply LDAPRestClient::deleteConfiguration(const RestCaller& caller) const
{
    return call({.verb = "DELETE", .path = "configuration/", .caller = caller});
}

SchemaRestClient::SchemaRestClient() : DjangoRestClient(kInventoryHost, kInventoryPort, kSchemaPath)
{}

SchemaRestClient& SchemaRestClient::instance()
{
    return mainThreadSingleton<SchemaRestClient>();
}

NetworkReply SchemaRestClient::revertSchema(bool force) const
{
    const auto identity = serverIdentity();
    // The first certificate of the chain is the server's own, the rest lead to its issuer.
    // value(0) gives a null certificate if the chain is empty, where at(0) would be out of range.
    // The flag travels as 0 or 1.
    return get(fillText("revert_schema?force=%1", int(force)),
               CertAndPKey(identity->chain.value(0), identity->chain.mid(1), identity->key));
}

NetworkReply SchemaRestClient::revertToModel(int modelNumber, bool force) const
{
    return get(fillText("revert_schema?model=%1&force=%2", modelNumber, int(force)));
}

ZTOneRestClient::ZTOneRestClient() : DjangoRestClient(kInventoryHost, kInventoryPort, kZTOnePath) {}

ZTOneRestClient& ZTOneRestClient::instance()
{
    return mainThreadSingleton<ZTOneRestClient>();
}

NetworkReply ZTOneRestClient::postDevicesAdded() const
{
    return call({.verb = "POST", .path = "devices/internal/devices/added"});
}

DashBoardClient::DashBoardClient()
    : DjangoRestClient(kInventoryHost, kInventoryPort, kDashboardPath)
{}

DashBoardClient& DashBoardClient::instance()
{
    return mainThreadSingleton<DashBoardClient>();
}

LinuxEnrollmentClient::LinuxEnrollmentClient() : DjangoRestClient({}, 0, {})
{
    // Unlike AuthRestClient, this one doesn't take the present server here, so it has no host
    // until the first signal.
    connect(&ZT::DjangoService::instance(), &ZT::DjangoService::configurationChanged, this,
            &LinuxEnrollmentClient::onServiceConfigurationChanged, Qt::DirectConnection);
}

LinuxEnrollmentClient& LinuxEnrollmentClient::instance()
{
    return mainThreadSingleton<LinuxEnrollmentClient>();
}

void LinuxEnrollmentClient::onServiceConfigurationChanged()
{
    configure(ZT::DjangoService::instance().serverData(), false);
}

NetworkReply LinuxEnrollmentClient::enrol(const QVariantMap& device) const
{
    return blockingPostJson("linux/enrol", device);
}

// Has no server until updateImagingClients() configures it.
ImagingRestClient::ImagingRestClient() : DjangoRestClient({}, 0, kImagingPath) {}

void ImagingRestClient::setAdminSettings(const QString& user, const QString& password) const
{
    // Returns at once; updateImagingClients() withdraws the call when the server leaves the
    // preferences. The failure text names the host, and must not take up the password from the
    // body.
    callUntilAnsweredLater(
        {.service = this,
         .call = {.verb = "POST",
                  .path = "set_admin_settings/",
                  .body = toJsonBody(QVariantMap{{"user", user}, {"pwd", password}})},
         .isState = true,
         .failure = fillText("Failed to set the administrator of the imaging server %1", host())});
}

namespace {

// The mutex guards both containers. Each uuid in `present` has a client in `byUuid`, which also
// keeps those of servers that have left.
struct ImagingClients {
    std::mutex mutex;
    std::map<QString, ImagingRestClient*> byUuid; // never destroyed: calls may wait for one
    std::set<QString> present;
};

ImagingClients& imagingClients()
{
    // Never deleted, so threads that still run while the process ends find it intact.
    static auto* const clients = new ImagingClients;
    return *clients;
}

} // namespace

void updateImagingClients(const gpb_server::DjangoServerDataList& servers)
{
    ImagingClients& clients = imagingClients();
    std::set<QString> present;
    for (const gpb_server::DjangoServerData& server : servers.items()) {
        const QString uuid = QString::fromStdString(server.uuid());
        std::unique_lock lock(clients.mutex);
        // A new uuid gets a null entry here, which is filled under the same lock, so no other
        // thread sees it null.
        ImagingRestClient*& kept = clients.byUuid[uuid];
        if (!kept) {
            kept = new ImagingRestClient;
            // The caller's thread may end or have no event loop, while the client stays for good.
            // Only the thread that an object belongs to can move it away, so this is done right
            // after its creation.
            kept->moveToThread(qApp->thread());
        }
        ImagingRestClient* const client = kept;
        // configure() runs without the mutex, so that lookups in other threads don't wait for it.
        // Hence the copy of the pointer, taken under the lock.
        lock.unlock();
        // Done for known servers as well: a changed host, port or secret reaches the client that
        // callers already hold.
        client->configure(QString::fromStdString(server.host()), server.server_ssl_port(),
                          QString::fromStdString(server.shared_secret()), false);
        present.insert(uuid);
    }
    const std::lock_guard lock(clients.mutex);
    // The new set is published only now, after its clients are configured, and the loop runs over
    // the old one. With A and B before and B and C now, the calls of A are withdrawn and those of
    // B go on. The mutex is held meanwhile and isn't recursive, so nothing called here may come
    // back to imagingClientFor().
    for (const QString& uuid : std::exchange(clients.present, present)) {
        if (!present.contains(uuid))
            withdrawLastingCalls(*clients.byUuid[uuid]);
    }
}

ImagingRestClient* imagingClientFor(const QString& uuid)
{
    ImagingClients& clients = imagingClients();
    const std::lock_guard lock(clients.mutex);
    // `byUuid` alone won't do: it still has the servers that were removed, and its [] would add a
    // null entry for an unknown uuid.
    return clients.present.contains(uuid) ? clients.byUuid[uuid] : nullptr;
}
