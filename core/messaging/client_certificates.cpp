#include "messaging/client_certificates.h"

#include "runtime/db/database_mgr.h"
#include "runtime/db/query.h"
#include "runtime/log.h"
#include "runtime/process/crash_handler.h"
#include "transport/crypto/keys.h"
#include "transport/crypto/payload_cipher.h"
#include "transport/trust/certificates.h"

#include <openssl/x509.h>

#include <thread>

namespace msg {

using namespace std::chrono_literals;
using Clock = ClientCertificate::Clock;

namespace {

constexpr auto kRetryRow = 1min;
constexpr auto kReaderIdle = 5s;          // then it ends, and its connection with it
constexpr qsizetype kMaxSerials = 10'000; // that wait to be read, and that are known to be missing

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
        certificate->readAgainAt = Clock::now() + kRetryRow; // it may get its client any time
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
    std::shared_lock lock(m_mutex);
    const ClientCertificatePtr known = m_items.value(serial);
    lock.unlock();
    if (!known || known->isDoubtful)
        return nullptr;
    if (known->readAgainAt != Clock::time_point::max() && known->readAgainAt <= Clock::now())
        readSoon(serial);
    return known;
}

bool ClientCertificates::needsLookUp(qint64 serial)
{
    const std::shared_lock lock(m_mutex);
    if (const auto known = m_items.constFind(serial); known != m_items.constEnd())
        return (*known)->isDoubtful;
    return serial != 0 && m_unknown.value(serial) <= Clock::now();
}

bool ClientCertificates::lookUp(qint64 serial, qint64 bytes, std::function<void()> done)
{
    Waiting waiting{serial, m_places.take(1), m_bytes.take(bytes), std::move(done)};
    if (!waiting.place || !waiting.bytes)
        return false;
    enqueue(std::move(waiting));
    return true;
}

void ClientCertificates::onAdded(qint64 serial)
{
    {
        const std::unique_lock lock(m_mutex);
        m_unknown.remove(serial);
    }
    readSoon(serial);
}

void ClientCertificates::onRevoked(qint64 serial)
{
    {
        const std::unique_lock lock(m_mutex);
        // Not forgotten: a false notice would make a stranger of its device.
        if (const auto known = m_items.find(serial); known != m_items.end()) {
            const auto doubtful = std::make_shared<ClientCertificate>(**known);
            doubtful->isDoubtful = true;
            *known = doubtful;
        }
    }
    readSoon(serial); // also an unknown one: a query that is under way may be about to bring it
}

void ClientCertificates::enqueue(Waiting waiting)
{
    const std::lock_guard lock(m_queueMutex);
    const qint64 serial = waiting.serial;
    if (waiting.done)
        m_waiting.push_back(std::move(waiting));
    else if (m_wanted.size() >= kMaxSerials)
        return; // its device's next request asks for it
    m_wanted.insert(serial);
    m_wakeReader.notify_one();
    if (m_hasReader)
        return;
    // Nobody waits for its end: the database may never answer.
    std::thread([self = shared_from_this()] { self->runReader(); }).detach();
    m_hasReader = true;
}

void ClientCertificates::runReader()
{
    reportStackOverflowsOfThisThread();
    std::unique_lock lock(m_queueMutex);
    while (m_wakeReader.wait_for(lock, kReaderIdle, [this] { return !m_wanted.isEmpty(); })) {
        const QSet<qint64> serials = std::exchange(m_wanted, {});
        std::vector<Waiting> served = std::exchange(m_waiting, {});
        lock.unlock();
        readRows(serials, served);
        for (const Waiting& waiting : served)
            waiting.done();
        served.clear();
        lock.lock();
    }
    m_hasReader = false;
}

void ClientCertificates::readRows(const QSet<qint64>& serials, const std::vector<Waiting>& waiting)
{
    QStringList numbers;
    for (const qint64 serial : serials)
        numbers.append(QString::number(serial));
    std::unique_lock lock(m_mutex);
    const std::shared_ptr<EVP_PKEY> serverKey = m_serverKey;
    lock.unlock();

    Items found;
    try {
        ZT::DatabaseQuery rows(
            ZT::DatabaseMgr::getConnection(),
            QLatin1String(kValidCertificates) +
                QLatin1String(" AND ztauth_clientcertificate.serial_number = ANY(?::numeric[])"));
        rows.addBindValue(ZT::textArray(numbers));
        while (rows.next()) {
            if (const auto certificate =
                    read(rows.valueByteArray(1), rows.valueULongLong(0), serverKey.get()))
                found.insert(certificate->owner.serial, certificate);
        }
    } catch (const std::exception& error) {
        logMessage(kLogFatal,
                   "Messaging::ServerMessageSecurityHandler: on-demand load of certificate with "
                   "serial %1 failed: %2",
                   numbers.first(), error.what());
        return;
    }
    // A notice can be here before its row: only what a request has asked for counts as missing.
    QSet<qint64> requested;
    for (const Waiting& one : waiting)
        requested.insert(one.serial);

    lock.lock();
    if (serverKey != m_serverKey) {
        lock.unlock();
        return readRows(serials, waiting); // the secrets are the old key's
    }
    if (m_unknown.size() >= kMaxSerials)
        m_unknown.clear();
    std::vector<Sender> added;
    for (const qint64 serial : serials) {
        if (const ClientCertificatePtr certificate = found.value(serial)) {
            if (!std::exchange(m_items[serial], certificate))
                added.push_back(certificate->owner);
            m_unknown.remove(serial);
            continue;
        }
        m_items.remove(serial);
        if (requested.contains(serial))
            m_unknown.insert(serial, Clock::now() + kRetryRow);
    }
    lock.unlock();
    for (const Sender& owner : added)
        logMessage(kLogInfo,
                   requested.contains(owner.serial)
                       ? "Messaging::ServerMessageSecurityHandler: loaded cert with serial %1 for "
                         "ucgid %2 on demand (missed add-notification)"
                       : "Messaging::ServerMessageSecurityHandler: received cert with serial %1 "
                         "for ucgid %2",
                   owner.serial, owner.id);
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
    // What came or went meanwhile is read when it is asked for.
    m_items.removeIf([&](const auto& item) { return old.value(item.key()) != item.value(); });
    for (auto item = m_items.begin(); item != m_items.end(); ++item)
        item.value() = renewed.value(item.key());
}

} // namespace msg
