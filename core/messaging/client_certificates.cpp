#include "messaging/client_certificates.h"

#include "runtime/db/database_mgr.h"
#include "runtime/db/query.h"
#include "runtime/log.h"
#include "transport/crypto/keys.h"
#include "transport/crypto/payload_cipher.h"
#include "transport/trust/certificates.h"

#include <openssl/x509.h>

#include <future>
#include <thread>

namespace msg {

using namespace std::chrono_literals;
using Clock = ClientCertificate::Clock;

namespace {

constexpr auto kRetryRow = 1min;
constexpr auto kLongestWait = 2s;
constexpr qsizetype kMaxUnknown = 1000;

const char* const kValidCertificates =
    "SELECT zephtor_id, pem_data FROM ztauth_clientcertificate "
    "LEFT OUTER JOIN generic_genericclient "
    "ON generic_genericclient.id = ztauth_clientcertificate.client_id "
    "WHERE revocation_date IS NULL AND usage = 0";

// An older device whose key doesn't fit can still sign.
QByteArray agree(EVP_PKEY* serverKey, EVP_PKEY* clientKey, ucgid_t client)
{
    if (!serverKey)
        return {};
    try {
        return deriveSharedKey(serverKey, clientKey);
    } catch (const std::logic_error& error) {
        const int size = EVP_PKEY_get_bits(clientKey), expectedSize = EVP_PKEY_get_bits(serverKey);
        const int kind = keyAlgorithmCode(clientKey), expectedKind = keyAlgorithmCode(serverKey);
        if (size != expectedSize)
            logMessage(kLogDebug, "Client with ucgid %1 has an older key of size %2 (should be %3)",
                       client, size, expectedSize);
        else if (kind != expectedKind)
            logMessage(kLogDebug,
                       "Can't generate sharedSecret for older client %1 with algorithm %2 (should "
                       "be %3)",
                       client, kind, expectedKind);
        else
            logMessage(kLogFatal, "%1", error.what());
        return {};
    }
}

// Null for a text that holds no certificate, and for one whose serial number has no short form:
// its messages could not be told from others'.
ClientCertificatePtr read(const QByteArray& pem, ucgid_t client, EVP_PKEY* serverKey)
{
    const X509Ptr x509 = certificateFromPem(pem);
    const std::shared_ptr<EVP_PKEY> key(x509 ? X509_get_pubkey(x509.get()) : nullptr,
                                        EVP_PKEY_free);
    const qint64 serial = x509 ? serialNumberToInt64(x509.get()) : 0;
    if (!key || serial == 0) {
        logMessage(kLogFatal,
                   "Messaging::ServerMessageSecurityHandler: Received new certificate for ucg id "
                   "%1 but failed to read",
                   client);
        return nullptr;
    }
    const auto certificate = std::make_shared<ClientCertificate>();
    certificate->owner = {client, serial, firstCommonName(x509.get())};
    certificate->publicKey = key;
    try {
        certificate->verifier = std::make_shared<PrivateKeySignatureVerifier>(key.get());
    } catch (const std::logic_error&) {
        // Said when such a client signs.
    }
    certificate->sharedSecret = agree(serverKey, key.get(), client);
    if (client == 0)
        certificate->validUntil = Clock::now() + kRetryRow; // it may get its client any time
    return certificate;
}

std::shared_ptr<EVP_PKEY> readServerKey(const QByteArray& pem)
{
    std::shared_ptr<EVP_PKEY> key = privateKeyFromPem(pem);
    if (!key)
        logMessage(kLogFatal, "The key for client requests can't be read: they can't be encrypted");
    return key;
}

} // namespace

ClientCertificates::ClientCertificates(const QByteArray& serverKeyPem)
    : m_serverKeyPem(serverKeyPem), m_serverKey(readServerKey(serverKeyPem))
{
    ZT::DatabaseQuery rows(ZT::DatabaseMgr::getConnection(), kValidCertificates);
    while (rows.next()) {
        if (const auto certificate =
                read(rows.valueByteArray(1), rows.valueULongLong(0), m_serverKey.get()))
            m_items.insert(certificate->owner.serial, certificate);
    }
}

ClientCertificatePtr ClientCertificates::find(qint64 serial)
{
    bool isStranger = false;
    {
        const std::shared_lock lock(m_mutex);
        const auto known = m_items.constFind(serial);
        if (known != m_items.constEnd() && ((*known)->validUntil == Clock::time_point::max() ||
                                            Clock::now() < (*known)->validUntil))
            return *known;
        const auto unknown = m_unknown.constFind(serial);
        if (unknown != m_unknown.constEnd() && Clock::now() < *unknown)
            return nullptr;
        isStranger = known == m_items.constEnd();
    }
    if (isStranger && !mayAskForStrangers())
        return nullptr;
    const ClientCertificatePtr certificate = readSoon(serial);
    if (certificate)
        logMessage(kLogInfo,
                   "Messaging::ServerMessageSecurityHandler: loaded cert with serial %1 for ucgid "
                   "%2 on demand (missed add-notification)",
                   serial, certificate->owner.id);
    return certificate;
}

void ClientCertificates::onAdded(qint64 serial)
{
    // The notice can be here before the row.
    if (const ClientCertificatePtr certificate = readRow(serial, false))
        logMessage(kLogInfo,
                   "Messaging::ServerMessageSecurityHandler: received cert with serial %1 for "
                   "ucgid %2",
                   serial, certificate->owner.id);
}

void ClientCertificates::onRevoked(qint64 serial)
{
    const std::unique_lock lock(m_mutex);
    ++m_changes;
    const auto known = m_items.find(serial);
    if (known == m_items.end())
        return;
    // Not forgotten: a false notice would make a stranger of its device.
    const auto doubtful = std::make_shared<ClientCertificate>(**known);
    doubtful->validUntil = Clock::time_point::min();
    *known = doubtful;
}

bool ClientCertificates::mayAskForStrangers()
{
    const std::unique_lock lock(m_mutex);
    if (m_unknown.size() >= kMaxUnknown)
        m_unknown.removeIf([now = Clock::now()](const auto& item) { return item.value() <= now; });
    return m_unknown.size() < kMaxUnknown;
}

ClientCertificatePtr ClientCertificates::readSoon(qint64 serial)
{
    if (m_overdue > 0)
        return nullptr;
    enum State { Running, Done, Abandoned };
    const auto state = std::make_shared<std::atomic<State>>(Running);
    std::packaged_task<ClientCertificatePtr()> query([self = shared_from_this(), serial, state] {
        const ClientCertificatePtr certificate = self->readRow(serial, true);
        if (state->exchange(Done) == Abandoned)
            --self->m_overdue;
        return certificate;
    });
    std::future<ClientCertificatePtr> result = query.get_future();
    std::thread(std::move(query)).detach();
    if (result.wait_for(kLongestWait) == std::future_status::ready)
        return result.get();
    ++m_overdue;
    if (state->exchange(Abandoned) != Done)
        return nullptr;
    --m_overdue;
    return result.get();
}

ClientCertificatePtr ClientCertificates::readRow(qint64 serial, bool rememberMissing)
{
    if (serial == 0)
        return nullptr;
    std::unique_lock lock(m_mutex);
    if (!rememberMissing) {
        m_unknown.remove(serial);
        ++m_changes; // a query that is under way for a request may have come before the row
    }
    const quint64 changes = m_changes;
    const std::shared_ptr<EVP_PKEY> serverKey = m_serverKey;
    lock.unlock();

    ClientCertificatePtr certificate;
    try {
        // A connection of its own: the message bus calls on threads that come and go.
        ZT::DatabaseQuery row(ZT::DatabaseMgr::createConnection(ZT::databaseMgrClassName(), true),
                              QLatin1String(kValidCertificates) +
                                  QLatin1String(" AND ztauth_clientcertificate.serial_number = ?"));
        row.bindValues(serial);
        if (row.next())
            certificate = read(row.valueByteArray(1), row.valueULongLong(0), serverKey.get());
        if (certificate && certificate->owner.serial != serial)
            certificate = nullptr;
    } catch (const std::exception& error) {
        logMessage(kLogFatal,
                   "Messaging::ServerMessageSecurityHandler: on-demand load of certificate with "
                   "serial %1 failed: %2",
                   serial, error.what());
        return nullptr;
    }

    lock.lock();
    if (m_changes != changes)
        return certificate; // it may have been revoked since we looked
    if (certificate) {
        m_items.insert(serial, certificate);
        m_unknown.remove(serial);
        return certificate;
    }
    m_items.remove(serial);
    if (rememberMissing)
        m_unknown.insert(serial, Clock::now() + kRetryRow);
    return nullptr;
}

void ClientCertificates::setServerKey(const QByteArray& pem)
{
    std::unique_lock lock(m_mutex);
    if (pem == m_serverKeyPem)
        return;
    const Items old = m_items;
    lock.unlock();
    const std::shared_ptr<EVP_PKEY> key = readServerKey(pem);
    if (!key)
        return;
    Items renewed;
    renewed.reserve(old.size());
    for (const ClientCertificatePtr& item : old) {
        const auto next = std::make_shared<ClientCertificate>(*item);
        next->sharedSecret = agree(key.get(), item->publicKey.get(), item->owner.id);
        renewed.insert(item->owner.serial, next);
    }
    lock.lock();
    m_serverKeyPem = pem;
    m_serverKey = key;
    ++m_changes;
    // What came or went meanwhile is read when it is asked for.
    m_items.removeIf([&](const auto& item) { return old.value(item.key()) != item.value(); });
    for (auto item = m_items.begin(); item != m_items.end(); ++item)
        item.value() = renewed.value(item.key());
}

} // namespace msg
