/*
 * Keeps the revocation lists of the CAs for clients and looks certificates up in them. A refresh
 * downloads one list per CA, accepts it only with that CA's signature, merges it with what is
 * known and publishes the result as a new, constant Revocations object. Readers take a shared
 * pointer to the current object under the mutex and search it without the lock, so a lookup never
 * waits for a download. The CAs and the download function have to be set before a refresh can
 * succeed.
 */
#include "transport/trust/revocation_store.h"

#include "runtime/clock.h"
#include "runtime/log.h"
#include "transport/crypto/openssl.h"
#include "transport/trust/cert_and_pkey.h"
#include "transport/trust/certificates.h"

#include <QRandomGenerator>
#include <QSet>
#include <QTimeZone>

#include <openssl/pem.h>

#include <algorithm>
#include <mutex>
#include <optional>
#include <vector>

namespace {

// One CA's revocation list.
struct CrlRecord {
    QSslCertificate ca;
    // This list alone, encoded again, so that validCrlsPem() can join the lists by appending them.
    QByteArray pem;
    QDateTime issued;
    qint64 number = 0;    // orders lists of the same second
    QDateTime nextUpdate; // invalid when the list names none
    QList<CertificateId> revoked;

    // The time of issue decides first and the number only on a tie: a list issued later is newer
    // even if its number is lower.
    bool isOlderThan(const CrlRecord& other) const
    {
        return std::pair(issued, number) < std::pair(other.issued, other.number);
    }
};

struct Revocations {
    std::vector<CrlRecord> records; // in the order of the CAs
    QSet<CertificateId> certificates;
    // Without the issuer, so a number found here may belong to another CA's certificate. For
    // callers that know only the short form.
    QSet<qint64> serials;

    Revocations() = default;
    explicit Revocations(std::vector<CrlRecord> lists) : records(std::move(lists))
    {
        for (CrlRecord& record : records) {
            for (const CertificateId& id : std::as_const(record.revoked)) {
                certificates.insert(id);
                bool fits = false;
                // "a3f" gives 2623. Serial numbers can be longer than 64 bits; those that don't
                // fit are found through `certificates` only.
                const qint64 serial = id.serial.toLongLong(&fits, 16);
                if (fits)
                    serials.insert(serial);
            }
        }
    }
};

struct Store {
    std::mutex mutex; // guards the members; held for copies only
    QList<QSslCertificate> caForClients;
    // Never null, so readers need no check before the first refresh.
    std::shared_ptr<const Revocations> revocations = std::make_shared<const Revocations>();
    std::function<CrlAnswer(const QUrl&)> download;
};

Store& store()
{
    static Store instance;
    return instance;
}

// The copied pointer keeps its tables alive even if a refresh replaces them while the caller is
// still reading.
std::shared_ptr<const Revocations> currentRevocations()
{
    const std::lock_guard lock(store().mutex);
    return store().revocations;
}

QDateTime toDateTime(const ASN1_TIME* time)
{
    tm parts{};
    // ASN1_TIME_to_tm() takes a null pointer for the current time. Without the test, a list
    // without a next update would seem to expire right now.
    if (!time || ASN1_TIME_to_tm(time, &parts) != 1)
        return {};
    // tm counts years from 1900 and months from 0: 99 and 11 stand for December 1999.
    return QDateTime(QDate(parts.tm_year + 1900, parts.tm_mon + 1, parts.tm_mday),
                     QTime(parts.tm_hour, parts.tm_min, parts.tm_sec), Qt::UTC);
}

qint64 crlNumber(X509_CRL* crl)
{
    const std::unique_ptr<ASN1_INTEGER, OpenSslDelete<ASN1_INTEGER_free>> number(
        static_cast<ASN1_INTEGER*>(X509_CRL_get_ext_d2i(crl, NID_crl_number, nullptr, nullptr)));
    int64_t value = 0;
    // A list without a number, or with one beyond 64 bits, gets 0 and is then ordered by its time
    // of issue alone.
    return number && ASN1_INTEGER_get_int64(&value, number.get()) == 1 ? value : 0;
}

CrlRecord toRecord(X509_CRL* crl, const QSslCertificate& ca)
{
    CrlRecord record;
    record.ca = ca;
    record.issued = toDateTime(X509_CRL_get0_lastUpdate(crl));
    record.number = crlNumber(crl);
    record.nextUpdate = toDateTime(X509_CRL_get0_nextUpdate(crl));
    const BioPtr pem = makeBio();
    PEM_write_bio_X509_CRL(pem.get(), crl);
    record.pem = bioToByteArray(pem.get());
    const STACK_OF(X509_REVOKED)* entries = X509_CRL_get_REVOKED(crl);
    for (int i = 0; i < sk_X509_REVOKED_num(entries); ++i) {
        const X509_REVOKED* entry = sk_X509_REVOKED_value(entries, i);
        CertificateId id(X509_CRL_get_issuer(crl), X509_REVOKED_get0_serialNumber(entry));
        // The id is null when the serial number is 0, and null ids are not looked up either.
        if (id.isNull())
            continue;
        // QByteArray shares its data on assignment, which saves memory when a list has many
        // entries.
        if (!record.revoked.isEmpty())
            id.issuer = record.revoked.first().issuer; // one copy for the whole list
        record.revoked.append(id);
    }
    return record;
}

// The newest list in `body` that this CA signed: after the renewal of a CA, the old and the new one
// can share an address.
std::optional<CrlRecord> findCrl(const QByteArray& body, const QSslCertificate& ca)
{
    const OpenSslCall call;
    const X509Ptr certificate = evpCertificate(ca);
    EVP_PKEY* caKey = certificate ? X509_get0_pubkey(certificate.get()) : nullptr;
    const BioPtr bio = makeBio(body);
    std::optional<CrlRecord> newest;
    // Each read continues after the previous list, so `continue` moves on to the next one. The
    // loop ends when no further list can be read; without a key for the CA it doesn't start.
    while (caKey && bio) {
        const X509CrlPtr crl(PEM_read_bio_X509_CRL(bio.get(), nullptr, noPassPhrase, nullptr));
        if (!crl)
            break;
        if (X509_CRL_verify(crl.get(), caKey) != 1)
            continue;
        CrlRecord record = toRecord(crl.get(), ca);
        if (!newest || newest->isOlderThan(record))
            newest = std::move(record);
    }
    return newest;
}

QUrl crlAddress(const QSslCertificate& ca)
{
    // The address comes from the CA's own certificate. The pair is only a means to reach the
    // parser.
    const QUrl url = CertAndPKey(ca, {}, {}).crlDistributionPointUrl();
    if (!url.isEmpty() && url.host(QUrl::FullyDecoded) != QLatin1String("localhost"))
        return url;
    logMessage(kLogDebug, "[%1]: No CRL in CA for clients.",
               "updateRevokedSerialNumbersAndCheckCA");
    return {};
}

// Another refresh may have finished in the meantime with a newer list of the same CA. When some
// couldn't be had, whatever is known stays: also a CA's that has just been renewed.
void keepKnownLists(std::vector<CrlRecord>& lists, const Revocations& current, bool isWhole)
{
    const QDateTime now = currentUtcDateTime();
    for (const CrlRecord& known : current.records) {
        // Matched by the whole certificate, so a renewed CA counts as a different one.
        const auto same = std::ranges::find(lists, known.ca, &CrlRecord::ca);
        if (same == lists.end()) {
            // Say A's list arrived and B's download failed: B's known list is added, and its
            // revocations stay in force. After a complete refresh, lists of CAs that are no longer
            // configured drop out here.
            if (!isWhole)
                lists.push_back(known);
        } else if (same->isOlderThan(known) && known.issued <= now) {
            *same = known; // one from the future would keep out all that follow
        }
    }
}

} // namespace

QList<QSslCertificate> caForClients()
{
    const std::lock_guard lock(store().mutex);
    return store().caForClients;
}

bool isCertificateRevoked(const QSslCertificate& certificate)
{
    const CertificateId id(certificate);
    // A certificate that can't be read has a null id, and the answer is false.
    return !id.isNull() && currentRevocations()->certificates.contains(id);
}

bool isSerialRevoked(qint64 serial)
{
    return currentRevocations()->serials.contains(serial);
}

qsizetype revokedSerialCount()
{
    // Counts pairs of issuer and serial number, including those missing from `serials`. An entry
    // that occurs twice counts once.
    return currentRevocations()->certificates.size();
}

QByteArray validCrlsPem()
{
    QByteArray result;
    const QDateTime now = QDateTime::currentDateTimeUtc();
    const auto revocations = currentRevocations();
    for (const CrlRecord& record : revocations->records) {
        // A list that names no next update is left out here, and outdatedRevocationLists() doesn't
        // report it either. One that ends at this very moment is still valid.
        if (record.nextUpdate.isValid() && record.nextUpdate >= now)
            result += record.pem;
    }
    return result;
}

bool hasRevocationLists()
{
    return !currentRevocations()->records.empty();
}

QStringList outdatedRevocationLists()
{
    QStringList names;
    const QDateTime now = QDateTime::currentDateTimeUtc();
    const auto revocations = currentRevocations();
    for (const CrlRecord& record : revocations->records) {
        if (record.nextUpdate.isValid() && record.nextUpdate < now)
            names += record.ca.subjectInfo(QSslCertificate::CommonName).join(", ");
    }
    return names;
}

void setCrlDownload(std::function<CrlAnswer(const QUrl&)> download)
{
    const std::lock_guard lock(store().mutex);
    // A refresh works with its own copy, so one that is already running keeps the previous
    // function.
    store().download = std::move(download);
}

bool updateRevokedSerialNumbersAndCheckCA(bool* crlSignatureFailed)
{
    constexpr auto kName = "updateRevokedSerialNumbersAndCheckCA";
    if (crlSignatureFailed)
        *crlSignatureFailed = false;
    // Copies what the refresh needs and lets go of the lock, since downloads can take long and
    // each lookup needs the mutex.
    std::unique_lock lock(store().mutex);
    const QList<QSslCertificate> authorities = store().caForClients;
    const auto download = store().download;
    lock.unlock();
    if (authorities.isEmpty()) {
        logMessage(kLogFatal, "[%1]: No CA for clients has been set.", kName);
        return false;
    }

    std::vector<CrlRecord> lists;
    bool isWhole = true;
    for (const QSslCertificate& ca : authorities) {
        const QUrl address = crlAddress(ca);
        // A CA without a usable address isn't skipped: the function is then called with an empty
        // URL.
        const CrlAnswer answer =
            download ? download(address) : CrlAnswer{{}, QStringLiteral("no way to download it")};
        // A failed download and an unusable answer both make the refresh incomplete, but only the
        // second sets `crlSignatureFailed`. The other CAs are still processed.
        if (!answer.error.isEmpty()) {
            logMessage(kLogWarn, "Failed to get CRL: %1", answer.error);
            isWhole = false;
        } else if (std::optional<CrlRecord> record = findCrl(answer.body, ca)) {
            lists.push_back(std::move(*record));
        } else {
            logMessage(kLogFatal, "[%1]: the signature of the CRL could not be checked.", kName);
            if (crlSignatureFailed)
                *crlSignatureFailed = true;
            isWhole = false;
        }
    }

    // The tables are built outside the lock; when another refresh was faster, once more.
    std::shared_ptr<const Revocations> current = currentRevocations();
    for (;;) {
        // Merging changes its argument, and a further round has to start from the downloaded lists
        // again, hence the copy.
        std::vector<CrlRecord> merged = lists;
        keepKnownLists(merged, *current, isWhole);
        auto next = std::make_shared<const Revocations>(std::move(merged));
        lock.lock();
        if (store().caForClients != authorities)
            return false; // whoever changed the CAs refreshes as well
        // Comparing addresses is enough: each refresh publishes a new object, and `current` keeps
        // the old one alive, so its address can't be used again in the meantime.
        if (store().revocations == current) {
            // After the swap, local pointers hold the old tables, so they are not destroyed while
            // the mutex is locked.
            store().revocations.swap(next);
            lock.unlock();
            break;
        }
        current = store().revocations;
        lock.unlock();
    }
    if (isWhole)
        logMessage(kLogInfo, "CRL(s) updated");
    // False doesn't mean that nothing changed: the lists that did arrive have been published.
    return isWhole;
}

bool replaceCaForClients(const QList<QSslCertificate>& list)
{
    // Comparing and replacing under one lock means that of two threads bringing the same new list,
    // only one gets true and refreshes.
    const std::lock_guard lock(store().mutex);
    if (store().caForClients == list)
        return false;
    store().caForClients = list;
    return true;
}

void updateCaForClientsIfChanged(const QList<QSslCertificate>& list, bool* crlSignatureFailed)
{
    // If the list is the same, `crlSignatureFailed` isn't written, so the caller has to initialize
    // it.
    if (replaceCaForClients(list))
        updateRevokedSerialNumbersAndCheckCA(crlSignatureFailed);
}

int crlRefreshInterval()
{
    QDateTime earliest;
    const auto revocations = currentRevocations();
    for (const QSslCertificate& ca : caForClients()) {
        // A CA without a list calls for an early attempt. The invalid time selects the short
        // delay, however long the other lists last.
        if (std::ranges::find(revocations->records, ca, &CrlRecord::ca) ==
            revocations->records.end())
            return crlRefreshInterval({}, QDateTime::currentDateTimeUtc());
    }
    for (const CrlRecord& record : revocations->records) {
        // The list that ends first sets the pace; those without a next update have no say.
        if (record.nextUpdate.isValid() && (!earliest.isValid() || record.nextUpdate < earliest))
            earliest = record.nextUpdate;
    }
    return crlRefreshInterval(earliest, QDateTime::currentDateTimeUtc());
}

int crlRefreshInterval(const QDateTime& earliestNextUpdate, const QDateTime& now)
{
    constexpr qint64 kMinute = 60 * 1000;
    constexpr qint64 kHour = 60 * kMinute;
    qint64 delay = 15 * kMinute;
    qint64 jitter = delay / 10;
    // Negative once a list has run out, which leads to the short delay, as does an unknown time:
    // 15 minutes plus up to 90 seconds.
    const qint64 left = earliestNextUpdate.isValid() ? now.msecsTo(earliestNextUpdate) : 0;
    // With 24 hours left, the delay is 23 hours and the jitter, a tenth but no more than an hour,
    // is one hour: the refresh falls between 23 and 24 hours from now, not after the list's end.
    // The threshold of 75 minutes keeps this delay from falling below the short one.
    if (left > kHour + 15 * kMinute) {
        // A timer holds no more than 24 days.
        delay = qMin(left - kHour, 20 * 24 * kHour);
        jitter = qMin(delay / 10, kHour);
    }
    // The upper bound is exclusive, hence the 1. The random part spreads the requests of many
    // processes. At most 20 days and an hour, 1,731,600,000 milliseconds, fit into an int.
    return static_cast<int>(delay) +
           QRandomGenerator::global()->bounded(static_cast<int>(jitter) + 1);
}
