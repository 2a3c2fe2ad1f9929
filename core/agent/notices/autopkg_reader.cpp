/*
 * Finds a package's address and version in a catalogue that is downloaded, or else read from the
 * key/value bucket. `find` first reads the record that names the file and its checksum;
 * `catalogueAt` then chooses between the shared download, a new try and the bucket's copy. Both
 * sources end in `parseCatalogue`, which gives an immutable list behind a shared pointer. The
 * checksum serves as the key of the shared state, so a newly published catalogue is noticed by its
 * record alone.
 */
#include "agent/notices/autopkg_reader.h"

#include "messaging/messaging_controller.h"
#include "rest/json.h"
#include "runtime/log.h"
#include "runtime/names/nats_subjects.h"

#include <QCryptographicHash>
#include <QJsonArray>

#include <zstd.h>

#include <mutex>

namespace {

using Catalogue = std::shared_ptr<const std::vector<AutopkgInfo>>;

// The size is stated by the frame itself, and this bounds what is allocated on its word.
constexpr unsigned long long kMaxCatalogueBytes = 512 * 1024 * 1024;
// In nanoseconds, since `now` counts in them.
constexpr std::chrono::nanoseconds kRetryAfter = std::chrono::hours(1);

// Read and written under `cataloguesMutex`. One checksum is remembered for the last success and
// one for the last failure, so a failed update doesn't discard the catalogue downloaded before it.
struct Catalogues {
    QByteArray downloadedChecksum;
    Catalogue downloaded;
    QByteArray failedChecksum;
    qint64 failedAt = 0;
    Catalogue stored; // the bucket's, while the download isn't tried
};
std::mutex cataloguesMutex;
Catalogues catalogues;

// Empty unless the frame states its size. The library's "unknown" and "error" are huge sizes.
QByteArray decompressed(const QByteArray& frame)
{
    const unsigned long long size =
        ZSTD_getFrameContentSize(frame.constData(), size_t(frame.size()));
    if (size > kMaxCatalogueBytes)
        return {};
    // Left uninitialized because the text is given out only if decompression filled exactly `size`
    // bytes. An error code is a huge number and can't equal a size within the limit.
    QByteArray text(qsizetype(size), Qt::Uninitialized);
    return ZSTD_decompress(text.data(), size, frame.constData(), size_t(frame.size())) == size
               ? text
               : QByteArray();
}

Catalogue parseCatalogue(const QByteArray& json)
{
    // Through a variant, numbers become text too: a version written as 7 reads as "7".
    const auto text = [](const QJsonValue& value) { return value.toVariant().toString(); };
    std::vector<AutopkgInfo> entries;
    const QJsonObject packages = jsonObjectFromBytes(json);
    // The loop yields the object's values; its keys aren't used. A package with three versions
    // gives three entries, each with a copy of the publisher and description.
    for (const QJsonValue package : packages) {
        const QJsonArray versions = package["versions"].toArray();
        for (const QJsonValue one : versions)
            entries.push_back({text(one["name"]), text(one["url"]), text(one["version"]),
                               one["latest"].toVariant().toBool(), text(one["created_at"]),
                               text(package["publisher"]), text(package["description"]),
                               text(one["revision"]), text(one["recipe_url"])});
    }
    return std::make_shared<const std::vector<AutopkgInfo>>(std::move(entries));
}

// Nothing for a missing key; other failures throw.
std::optional<QByteArray> valueOf(msg::KeyValueReaderBase& bucket, const char* key)
{
    try {
        return bucket.get(key).value;
    } catch (const std::out_of_range&) {
        return std::nullopt;
    }
}

QByteArray storedCatalogueText(msg::KeyValueReaderBase& bucket)
{
    try {
        // The compressed value has precedence. The plain one is read only if that key is missing,
        // not if its content can't be decompressed.
        const auto frame = valueOf(bucket, nats_bucket::kAutopkgDataZstd);
        if (!frame)
            return bucket.get(nats_bucket::kAutopkgData).value;
        const QByteArray text = decompressed(*frame);
        if (text.isEmpty())
            logMessage(kLogFatal, "The compressed autopkg data could not be decompressed");
        return text;
    } catch (const std::out_of_range& missing) {
        logMessage(kLogFatal, "%1", missing.what());
    } catch (const std::exception& error) {
        logMessage(kLogFatal, "An unexpected error occurred during autopkg the fetch process: %1",
                   error.what());
    }
    return {};
}

struct Location {
    QString path;
    QByteArray checksum;
};

std::optional<Location> locationOf(msg::KeyValueReaderBase& bucket)
{
    try {
        const auto record = valueOf(bucket, nats_bucket::kAutopkgCatalog);
        if (!record)
            return std::nullopt;
        const QJsonObject fields = jsonObjectFromBytes(*record);
        // Neither part may be empty. `catalogueAt` relies on it: an empty checksum would equal
        // that of a cache not yet filled, whose catalogue is null.
        const Location location{fields["path"].toString(), fields["sha256"].toString().toLatin1()};
        if (!location.path.isEmpty() && !location.checksum.isEmpty())
            return location;
        logMessage(kLogFatal, "Invalid autopkg catalog location: %1", *record);
    } catch (const std::exception& error) {
        logMessage(kLogFatal, "Could not read the autopkg catalog location: %1", error.what());
    }
    return std::nullopt;
}

// Null after a failure.
Catalogue download(const Location& location, const AutopkgReader::Downloader& downloader)
{
    try {
        const QByteArray frame = downloader(location.path);
        // The checksum covers the file as it arrives, still compressed. `toHex` writes lower-case
        // digits, and the comparison is exact.
        if (QCryptographicHash::hash(frame, QCryptographicHash::Sha256).toHex() !=
            location.checksum) {
            logMessage(kLogFatal,
                       "The downloaded autopkg catalog %1 (%2 bytes) does not match its checksum",
                       location.path, frame.size());
        } else if (const QByteArray text = decompressed(frame); text.isEmpty()) {
            logMessage(kLogFatal, "The downloaded autopkg catalog %1 could not be decompressed",
                       location.path);
        } else {
            logMessage(kLogInfo, "Downloaded the autopkg catalog %1", location.path);
            return parseCatalogue(text);
        }
    } catch (const std::exception& error) {
        logMessage(kLogFatal, "Could not download the autopkg catalog %1: %2", location.path,
                   error.what());
    }
    return nullptr;
}

Catalogue catalogueAt(const Location& location, msg::KeyValueReaderBase& bucket,
                      const AutopkgReader& reader, const AutopkgReader::Downloader& downloader)
{
    const std::lock_guard lock(cataloguesMutex);
    if (location.checksum == catalogues.downloadedChecksum)
        return catalogues.downloaded;
    // Another checksum is tried at once, the one that failed last only after the wait. With a
    // failure at 10:00, a call at 10:59 gets the bucket's catalogue and one at 11:00 downloads
    // again.
    if (location.checksum != catalogues.failedChecksum ||
        reader.now() - catalogues.failedAt >= kRetryAfter.count()) {
        if (const Catalogue downloaded = download(location, downloader)) {
            catalogues.downloadedChecksum = location.checksum;
            return catalogues.downloaded = downloaded;
        }
        catalogues.failedChecksum = location.checksum;
        // Read again after the download, so the wait counts from the end of the try and not from
        // its start.
        catalogues.failedAt = reader.now();
        // Makes the bucket be read anew after each failed try, so its copy is no older than that.
        catalogues.stored.reset();
    }
    if (catalogues.stored)
        return catalogues.stored;
    const QByteArray text = storedCatalogueText(bucket);
    // An empty text isn't kept as `stored`, so the next caller asks the bucket again. The result
    // is an empty list and not null, because `find` goes through it unchecked.
    if (text.isEmpty())
        return parseCatalogue({});
    logMessage(kLogInfo, "Using the autopkg catalog from NATS until its download is retried");
    return catalogues.stored = parseCatalogue(text);
}

} // namespace

std::pair<QString, QString> AutopkgReader::find(msg::MessagingControllerBase& controller,
                                                const QString& name, const QString& version,
                                                bool latest) const
{
    const auto bucket = controller.createKeyValueReader(nats_bucket::kName);
    // Without a downloader or a usable location, the bucket is read and parsed on every call,
    // outside the shared state and its mutex.
    const auto location = m_downloader ? locationOf(*bucket) : std::nullopt;
    const Catalogue catalogue = location ? catalogueAt(*location, *bucket, *this, m_downloader)
                                         : parseCatalogue(storedCatalogueText(*bucket));
    for (const AutopkgInfo& entry : *catalogue) {
        // The first entry that fits wins. Name and version must match to the letter.
        if (entry.name == name && (latest ? entry.latest : entry.version == version))
            return {entry.url, entry.version};
    }
    return {};
}

qint64 AutopkgReader::now() const
{
    // A steady clock, so that setting the system time neither shortens nor stretches the wait for
    // a retry.
    return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
}

void AutopkgReader::resetCatalogues()
{
    const std::lock_guard lock(cataloguesMutex);
    // Searches under way aren't disturbed: they hold their catalogue by a shared pointer.
    catalogues = {};
}
