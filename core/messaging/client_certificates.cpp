/*
 * Keeps a table of client certificates in memory and brings it up to date from the database.
 * refresh() compares all rows on the caller's connection, while notices, look-ups and repeated
 * reads go through enqueue() to a background thread; both ways meet in readChanges(). Stored
 * certificates are never altered, only replaced by changed copies under m_mutex, so a pointer from
 * find() stays consistent, and a different pointer shows that an entry was replaced meanwhile. The
 * queue has its own m_queueMutex, and the two mutexes are never held together.
 */
#include "messaging/client_certificates.h"

#include "runtime/clock.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/query.h"
#include "runtime/log.h"
#include "runtime/process/crash_handler.h"
#include "runtime/process/thread_name.h"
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
constexpr qsizetype kTextsAtOnce = 5'000;

// What a cycle compares; the text is read only once.
struct Row {
    ucgid_t client = 0;
    bool isDevice = false;
    bool isRevoked = false;
    qint64 keyRow = 0;

    // Leaves out what the row doesn't tell: expiry, doubt and the time to read again are compared
    // separately in readChanges().
    bool isThatOf(const ClientCertificate& certificate) const
    {
        return client == certificate.owner.id && isDevice == certificate.isDevice &&
               isRevoked == certificate.isRevoked && keyRow == certificate.keyRow;
    }
};

// Gives one merged row for each serial number, of all certificates when `serials` is null. The
// left join keeps certificates without a client, which must still be found, for example as
// revoked.
QHash<QByteArray, Row> rowsOf(const ZT::DatabaseConnectionPtr& connection,
                              const QSet<QByteArray>* serials)
{
    QString text = QStringLiteral(
        "SELECT c.serial_number, gc.zephtor_id, c.usage, c.revocation_date IS NOT NULL, c.id "
        "FROM ztauth_clientcertificate c LEFT JOIN generic_genericclient gc ON gc.id = "
        "c.client_id");
    if (serials)
        text += QLatin1String(" WHERE c.serial_number = ANY(?::numeric[])");
    ZT::DatabaseQuery query(connection, text);
    if (serials) {
        QStringList numbers;
        for (const QByteArray& serial : *serials)
            numbers.append(QString::fromLatin1(serial));
        query.addBindValue(ZT::textArray(numbers));
    }
    query.exec();
    QHash<QByteArray, Row> rows;
    rows.reserve(query.size());
    while (query.next()) {
        const int usage = query.valueInt(2);
        const bool isNative = usage == 0, isDevice = isNative || usage == 1;
        const Row row{isDevice ? query.valueULongLong(1) : 0, isDevice, query.valueBool(3),
                      isNative ? query.valueLongLong(4) : 0};
        const QByteArray serial = query.valueString(0).toLatin1();
        // Rows with one number are merged: clients 7 and 7 stay 7, but 7 and 9 become 0, and a
        // third row with 7 can't bring the client back, since it is then compared with 0.
        if (const auto first = rows.find(serial); first != rows.end())
            *first = {first->client == row.client ? row.client : 0, first->isDevice || row.isDevice,
                      first->isRevoked || row.isRevoked, std::max(first->keyRow, row.keyRow)};
        else
            rows.insert(serial, row);
    }
    // Only after all rows are merged, because the revoked one may come after the one with the key.
    // Without a key row, readChanges() keeps no public key, and so findValid() refuses the
    // certificate.
    for (Row& row : rows) {
        if (row.isRevoked)
            row.keyRow = 0;
    }
    return rows;
}

// An older device whose key doesn't fit can still sign.
QByteArray agree(EVP_PKEY* serverKey, EVP_PKEY* clientKey, ucgid_t client)
{
    if (!serverKey)
        return {};
    try {
        return deriveSharedKey(serverKey, clientKey);
    } catch (const std::logic_error& error) {
        // Size and kind are compared only to explain the failure. When both match the server's
        // key, the age of the device is no explanation, and the error is logged as a serious one.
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

// 0 where it can't be read.
qint64 expiryOf(const X509* certificate)
{
    tm time{};
    // The time is in UTC, so timegm() is needed here; mktime() would shift it by the local time
    // zone.
    return ASN1_TIME_to_tm(X509_get0_notAfter(certificate), &time) == 1 ? timegm(&time) : 0;
}

// Devices renew their certificates all the time, and the rows of the old ones may stay for ever:
// with their keys, each year would take as much memory as the whole fleet, and as long at a start.
void readKey(ClientCertificate& certificate, const QByteArray& pem, EVP_PKEY* serverKey)
{
    const X509Ptr x509 = certificateFromPem(pem);
    const qint64 expires = x509 ? expiryOf(x509.get()) : 0;
    // An expired certificate keeps its name and expiry but gets no key. The expiry must be stored,
    // since isKeyOutdated() uses it to notice a clock that was ahead.
    if (expires != 0 && expires < currentTime()) {
        certificate.owner.machineId = firstCommonName(x509.get());
        certificate.expires = expires;
        return;
    }
    // A null key also stands for a text that isn't a certificate. In that case `expires` stays 0,
    // so isKeyOutdated() doesn't ask for the same unreadable text again in each cycle.
    certificate.publicKey.reset(x509 ? X509_get_pubkey(x509.get()) : nullptr, EVP_PKEY_free);
    if (!certificate.publicKey) {
        logMessage(kLogFatal,
                   "Messaging::ServerMessageSecurityHandler: Received new certificate for ucg id "
                   "%1 but failed to read",
                   certificate.owner.id);
        return;
    }
    certificate.owner.machineId = firstCommonName(x509.get());
    certificate.expires = expires;
    try {
        certificate.verifier =
            std::make_shared<PrivateKeySignatureVerifier>(certificate.publicKey.get());
    } catch (const std::logic_error&) {
        // Said when such a client signs.
    }
    certificate.sharedSecret = agree(serverKey, certificate.publicKey.get(), certificate.owner.id);
}

// It has expired since its key was read, or the clock was ahead then.
bool isKeyOutdated(const ClientCertificate& certificate)
{
    // True when the two sides contradict each other: expired but still with a key, or not expired
    // but without one. An expired certificate without its key is as it should be, and an expiry of
    // 0 is never outdated.
    return certificate.expires != 0 &&
           (certificate.expires < currentTime()) == (certificate.publicKey != nullptr);
}

std::shared_ptr<EVP_PKEY> readServerKey(const QByteArray& pem)
{
    std::shared_ptr<EVP_PKEY> key = privateKeyFromPem(pem);
    if (!key)
        logMessage(kLogFatal, "The key for client requests can't be read: they can't be encrypted");
    return key;
}

} // namespace

ClientCertificatePtr ClientCertificates::find(const QByteArray& serialNumber) const
{
    const std::shared_lock lock(m_mutex);
    return m_items.value(serialNumber);
}

ClientCertificatePtr ClientCertificates::findValid(qint64 serial)
{
    const QByteArray number = QByteArray::number(serial);
    ClientCertificatePtr known = find(number);
    // Revoked certificates need no test of their own here, as they are stored without a public
    // key. A notice of revocation works at once through isDoubtful, before the row has been read.
    if (!known || !known->owner.isProven() || !known->publicKey || known->isDoubtful)
        return nullptr;
    // The caller gets the known certificate without waiting; what the background thread reads
    // serves later calls.
    if (known->readAgainAt <= Clock::now())
        readSoon(number);
    return known;
}

void ClientCertificates::refresh(const ZT::DatabaseConnectionPtr& connection)
{
    readChanges(connection, nullptr);
    const std::unique_lock lock(m_mutex);
    // Cleared only after a successful read: when the database throws, the marks stay, and
    // readAgainSoon() goes on ignoring these certificates until a refresh succeeds.
    m_readAgain.clear();
}

void ClientCertificates::readAgainSoon(const QByteArray& serialNumber)
{
    std::unique_lock lock(m_mutex);
    if (serialNumber.isEmpty() || m_readAgain.contains(serialNumber))
        return;
    m_readAgain.insert(serialNumber);
    // Released first because readSoon() takes the mutex of the queue.
    lock.unlock();
    readSoon(serialNumber);
}

bool ClientCertificates::needsLookUp(qint64 serial)
{
    const QByteArray number = QByteArray::number(serial);
    const std::shared_lock lock(m_mutex);
    if (const auto known = m_items.constFind(number); known != m_items.constEnd())
        return (*known)->isDoubtful || isKeyOutdated(**known);
    // A number that was never missed gives the default time point, which lies in the past, so it
    // is looked up. One that was just missed gives a time up to a minute ahead and is not.
    return serial != 0 && m_unknown.value(number) <= Clock::now();
}

bool ClientCertificates::lookUp(qint64 serial, qint64 bytes, std::function<void()> done)
{
    // The shares stay in the queued entry until the reader has called `done`, so they limit the
    // callers that wait at one time. When either is refused, nothing is queued and `done` is never
    // called.
    Waiting waiting{QByteArray::number(serial), m_places.take(1), m_bytes.take(bytes),
                    std::move(done)};
    if (!waiting.place || !waiting.bytes)
        return false;
    enqueue(std::move(waiting));
    return true;
}

void ClientCertificates::onAdded(qint64 serial)
{
    const QByteArray number = QByteArray::number(serial);
    {
        const std::unique_lock lock(m_mutex);
        // Otherwise a request that came just before the certificate was issued would keep
        // needsLookUp() false for up to a minute.
        m_unknown.remove(number);
    }
    readSoon(number);
}

void ClientCertificates::onRevoked(qint64 serial)
{
    const QByteArray number = QByteArray::number(serial);
    {
        const std::unique_lock lock(m_mutex);
        // Not forgotten: a false notice would make a stranger of its device.
        if (const auto known = m_items.find(number); known != m_items.end()) {
            // A copy, since other threads may be using the stored one without a lock. The new
            // pointer also tells a readChanges() in progress that its answer may be older than
            // this notice, and makes it read the row again.
            const auto doubtful = std::make_shared<ClientCertificate>(**known);
            doubtful->isDoubtful = true;
            *known = doubtful;
        }
    }
    readSoon(number); // also an unknown one: a query that is under way may be about to bring it
}

void ClientCertificates::enqueue(Waiting waiting)
{
    const std::lock_guard lock(m_queueMutex);
    // Copied before `waiting` is moved from. Callers with a `done` are queued even when m_wanted
    // is full, because lookUp() has already limited them.
    const QByteArray serial = waiting.serial;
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
    // Set after the thread has been created, so that a failed start leaves the flag false and the
    // next call tries again. The new thread can't look at the queue before this function releases
    // the mutex.
    m_hasReader = true;
}

void ClientCertificates::runReader()
{
    nameThisThread("certificates");
    reportStackOverflowsOfThisThread();
    std::unique_lock lock(m_queueMutex);
    // Ends after kReaderIdle without work. The flag is cleared under the same lock as this last
    // test, so enqueue() either finds a reader that will see its serial or starts a new one.
    while (m_wakeReader.wait_for(lock, kReaderIdle, [this] { return !m_wanted.isEmpty(); })) {
        // Both are taken in one step, so the serial of each waiting caller is among those read.
        // What arrives during the query forms the next round.
        const QSet<QByteArray> serials = std::exchange(m_wanted, {});
        std::vector<Waiting> served = std::exchange(m_waiting, {});
        lock.unlock();
        readRows(serials, served);
        // Also after a failed read, as readRows() catches the exceptions of the database; the
        // callers have to look up the result for themselves.
        for (const Waiting& waiting : served)
            waiting.done();
        // Destroys the callbacks and their shares of the budgets before the lock is taken again,
        // so that their destructors don't run under it.
        served.clear();
        lock.lock();
    }
    m_hasReader = false;
}

std::vector<ClientCertificatePtr>
ClientCertificates::readChanges(const ZT::DatabaseConnectionPtr& connection,
                                const QSet<QByteArray>* serials)
{
    // Compared with the answer. What has changed since the question may be newer than that.
    Items before;
    std::shared_lock reading(m_mutex);
    // The secrets below are made with this key. It is remembered so that a change by
    // setServerKey() during the queries is noticed before anything is stored.
    const std::shared_ptr<EVP_PKEY> serverKey = m_serverKey;
    if (!serials)
        before = m_items;
    for (const QByteArray& serial : serials ? *serials : QSet<QByteArray>()) {
        if (const ClientCertificatePtr known = m_items.value(serial))
            before.insert(serial, known);
    }
    reading.unlock();
    const QHash<QByteArray, Row> rows = rowsOf(connection, serials);
    struct Change {
        QByteArray serial;
        ClientCertificatePtr before;                 // null for a new one
        std::shared_ptr<ClientCertificate> now = {}; // null for one whose rows have gone
    };
    std::vector<Change> changes;
    QHash<qint64, ClientCertificate*> withoutKey;

    const auto now = Clock::now();
    for (auto row = rows.begin(); row != rows.end(); ++row) {
        const ClientCertificatePtr known = before.value(row.key());
        const bool isCurrent = known && !isKeyOutdated(*known);
        if (isCurrent && row->isThatOf(*known) && !known->isDoubtful && known->readAgainAt > now)
            continue;
        // The same key row means the same text, so key, verifier and secret are copied and only
        // the flags are new. An outdated key is read again even from the same row.
        const bool hasKey = isCurrent && known->keyRow == row->keyRow;
        const auto next = hasKey ? std::make_shared<ClientCertificate>(*known)
                                 : std::make_shared<ClientCertificate>();
        next->owner.id = row->client;
        // Qt gives 0 when the number doesn't fit into 64 bits; the table itself still names the
        // certificate by its full text.
        next->owner.serial = row.key().toLongLong();
        next->isDevice = row->isDevice;
        next->isRevoked = row->isRevoked;
        next->isDoubtful = false;
        // It may get its client any time.
        const bool hasNoClient = row->keyRow != 0 && row->client == 0;
        next->readAgainAt = hasNoClient ? now + kRetryRow : Clock::time_point::max();
        next->keyRow = row->keyRow;
        // These plain pointers stay valid because `changes` owns the certificates until the end of
        // the function, also when the vector grows.
        if (!hasKey && next->keyRow != 0)
            withoutKey.insert(next->keyRow, next.get());
        changes.push_back({row.key(), known, next});
    }
    // Known certificates without a row are marked for removal by a null `now`. For a partial read,
    // `before` holds only the requested ones, so others are not touched.
    for (auto item = before.constBegin(); item != before.constEnd(); ++item) {
        if (!rows.contains(item.key()))
            changes.push_back({item.key(), item.value()});
    }
    before.clear(); // or the table would be copied for its next change

    const QList<qint64> texts = withoutKey.keys();
    // With 12,000 keys to read, this makes three queries of 5,000, 5,000 and 2,000 numbers.
    for (qsizetype first = 0; first < texts.size(); first += kTextsAtOnce) {
        ZT::DatabaseQuery query(
            connection,
            "SELECT id, pem_data FROM ztauth_clientcertificate WHERE id = ANY(?::bigint[])");
        query.addBindValue(ZT::idArray(texts.mid(first, kTextsAtOnce)));
        while (query.next())
            readKey(*withoutKey.value(query.valueLongLong(0)), query.valueByteArray(1),
                    serverKey.get());
    }

    std::unique_lock changing(m_mutex);
    if (serverKey != m_serverKey) {
        changing.unlock();
        return readChanges(connection, serials); // the secrets are the old key's
    }
    std::vector<ClientCertificatePtr> added;
    QByteArrayList unclear; // another thread has just read them, or they have become doubtful
    for (const Change& change : changes) {
        // Equal pointers prove that nobody replaced the entry since the snapshot: `before` keeps
        // the old object alive, so its address can't be reused. Otherwise the answer is dropped
        // and the row is read again.
        if (m_items.value(change.serial) != change.before) {
            unclear.append(change.serial);
            continue;
        }
        if (!change.now) {
            m_items.remove(change.serial);
            continue;
        }
        m_items.insert(change.serial, change.now);
        if (!change.before)
            added.push_back(change.now);
    }
    changing.unlock();
    for (const QByteArray& serial : unclear)
        readSoon(serial);
    return added;
}

void ClientCertificates::readRows(const QSet<QByteArray>& serials,
                                  const std::vector<Waiting>& waiting)
{
    std::vector<ClientCertificatePtr> added;
    try {
        added = readChanges(ZT::DatabaseMgr::getConnection(), &serials);
    } catch (const std::exception& error) {
        logMessage(kLogFatal,
                   "Messaging::ServerMessageSecurityHandler: on-demand load of certificate with "
                   "serial %1 failed: %2",
                   *serials.begin(), error.what());
        // Nothing is marked as missing after an error, so the next request may ask at once.
        return;
    }
    // A notice can be here before its row: only what a request has asked for counts as missing.
    QSet<QByteArray> requested;
    for (const Waiting& one : waiting)
        requested.insert(one.serial);

    std::unique_lock lock(m_mutex);
    // Forgetting all of them costs no more than some repeated queries, and keeps the table bounded
    // when many unknown numbers are asked for.
    if (m_unknown.size() >= kMaxSerials)
        m_unknown.clear();
    for (const QByteArray& serial : serials) {
        if (m_items.contains(serial))
            m_unknown.remove(serial);
        else if (requested.contains(serial))
            m_unknown.insert(serial, Clock::now() + kRetryRow);
    }
    lock.unlock();
    for (const ClientCertificatePtr& certificate : added)
        logMessage(kLogInfo,
                   requested.contains(QByteArray::number(certificate->owner.serial))
                       ? "Messaging::ServerMessageSecurityHandler: loaded cert with serial %1 for "
                         "ucgid %2 on demand (missed add-notification)"
                       : "Messaging::ServerMessageSecurityHandler: received cert with serial %1 "
                         "for ucgid %2",
                   certificate->owner.serial, certificate->owner.id);
}

void ClientCertificates::setServerKey(const QByteArray& pem)
{
    std::unique_lock lock(m_mutex);
    if (pem == m_serverKeyPem)
        return;
    // The agreements take long for a whole fleet, so they are made from this snapshot while other
    // threads go on using the table.
    const Items old = m_items;
    lock.unlock();
    const std::shared_ptr<EVP_PKEY> key = readServerKey(pem);
    // The stored text stays the old one, so a later call with the same unreadable text tries it
    // again.
    if (!key)
        return;
    const auto renew = [&](const ClientCertificatePtr& item) -> ClientCertificatePtr {
        if (!item->publicKey)
            return item;
        const auto next = std::make_shared<ClientCertificate>(*item);
        next->sharedSecret = agree(key.get(), item->publicKey.get(), item->owner.id);
        return next;
    };
    Items renewed;
    renewed.reserve(old.size());
    for (auto item = old.begin(); item != old.end(); ++item)
        renewed.insert(item.key(), renew(item.value()));
    lock.lock();
    m_serverKeyPem = pem;
    // Key and secrets change under one lock. A readChanges() that began with the old key then
    // finds another one and starts again, so secrets of two keys don't mix in the table.
    m_serverKey = key;
    for (auto item = m_items.begin(); item != m_items.end(); ++item) {
        const bool hasChanged = old.value(item.key()) != item.value(); // a few, meanwhile
        // Entries that were replaced during the agreement are renewed from their present state;
        // taking the prepared copy would undo that change, for example a doubt set by onRevoked().
        item.value() = hasChanged ? renew(item.value()) : renewed.value(item.key());
    }
}

} // namespace msg
