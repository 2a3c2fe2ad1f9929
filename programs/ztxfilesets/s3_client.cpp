/*
 * Carries out the bucket's operations as S3 requests over one shared S3Connection, and turns the
 * answers into plain values or exceptions. Deletions go out in batches, and listings page after
 * page through listAll(), which serves both the objects and the unfinished uploads. A failed
 * request comes back as an answer with an error in it. The helpers therefore read the elements
 * first and test the answer afterwards, since reading can itself turn a malformed answer into a
 * failed one. Presigned addresses are made without a request, and their own query tells later
 * whether they need renewal.
 */
#include "ztxfilesets/s3_client.h"

#include "runtime/log.h"
#include "ztxfilesets/multipart_upload.h"

#include <QCryptographicHash>
#include <QDateTime>
#include <QUrl>
#include <QUrlQuery>

#include <set>
#include <span>

namespace {

// S3 takes at most this many keys in one DeleteObjects request.
constexpr size_t kKeysPerDelete = 1000;
constexpr std::chrono::seconds kUrlValidity = std::chrono::days(7);
// Together with the validity above: an address is renewed once six of its seven days are over.
constexpr std::chrono::seconds kRenewalMargin = std::chrono::days(1);

// Gives what the service has refused.
std::vector<S3Answer::Element> batchDeleteObjects(const S3Connection& connection,
                                                  std::span<const std::string> keys)
{
    // "Quiet" makes the service name only the keys that it couldn't delete, so a successful answer
    // without "Error" elements means that the whole batch is gone.
    std::string body =
        R"(<Delete xmlns="http://s3.amazonaws.com/doc/2006-03-01/"><Quiet>true</Quiet>)";
    for (const std::string& key : keys)
        body += "<Object><Key>" + escapeForXml(key) + "</Key></Object>";
    body += "</Delete>";
    const QByteArray md5 = QCryptographicHash::hash(body, QCryptographicHash::Md5).toBase64();
    S3Answer answer = connection.send(
        {.operation = "DeleteObjects",
         .method = "POST",
         .query = {{"delete", ""}},
         .headers = {{"Content-MD5", md5.toStdString()}, {"Content-Type", "application/xml"}},
         .body = &body,
         .mayTakeLong = true}); // a thousand deletions, and no byte before the last is done
    // Comes before the test for failure: elements() marks an answer that isn't valid XML as
    // failed, which then throws below instead of passing for a full success.
    std::vector<S3Answer::Element> refused = answer.elements("Error");
    if (answer.errorName == "AccessDenied") { // some services say it once for all keys
        // Each key is given back as if the service had named it, so deleteObjects() counts the
        // batch as kept and goes on with the next.
        for (const std::string& key : keys)
            refused.push_back({{"Key", key}, {"Message", answer.errorMessage}});
    } else if (answer.failed()) {
        throw std::runtime_error("Batch delete failed: " + answer.errorMessage);
    }
    return refused;
}

// Sends a listing's request for one page after the other, and gives the elements named `item` of
// them all. `markers` says which parameter takes which text of the page before.
std::vector<S3Answer::Element> listAll(const S3Connection& connection, S3Request request,
                                       const char* root, const char* item,
                                       const std::map<std::string, QString>& markers)
{
    std::vector<S3Answer::Element> items;
    // `asked` holds the queries sent so far. A service that answers token A with token A again
    // would be asked forever; here the second insertion fails, the loop ends and the listing
    // throws.
    for (std::set<decltype(request.query)> asked; asked.insert(request.query).second;) {
        S3Answer answer = connection.send(request);
        S3Answer::Element page = answer.element(root);
        for (S3Answer::Element& found : answer.elements(item)) {
            // A space arrives as + and a plus as %2B, so + is replaced before decoding: a+b%2Bc
            // becomes "a b+c". In the other order both would end as spaces.
            if (page["EncodingType"] == "url") {
                QByteArray key = QByteArray::fromStdString(found["Key"]).replace('+', ' ');
                found["Key"] = QByteArray::fromPercentEncoding(key).toStdString();
            }
            items.push_back({{"Key", found["Key"]}, {"UploadId", found["UploadId"]}});
        }
        if (answer.failed())
            throw std::runtime_error(answer.errorMessage);
        // Either sign is enough to go on: a continuation token counts even when IsTruncated isn't
        // "true".
        if (page["IsTruncated"] != "true" && page["NextContinuationToken"].empty())
            return items;
        for (const auto& [parameter, name] : markers)
            request.query[parameter] = page[name];
    }
    throw std::runtime_error("The pages of the listing repeat");
}

} // namespace

// Takes what follows the last slash of the path, without the query, and decodes it: a path that
// ends in a%20b gives "a b". The way from key to address and back thus needs keys without a slash.
std::string objectKeyOfUrl(const std::string& url)
{
    return QUrl(QString::fromStdString(url)).fileName(QUrl::FullyDecoded).toStdString();
}

// The key is read out of the old address, so callers needn't keep it beside the address.
void AbstractS3Client::refreshPresignedUrl(std::string& url)
{
    if (needsPresignedUrlRenewal(url))
        url = generatePresignedUrl(objectKeyOfUrl(url));
}

S3Client::S3Client(const S3Settings& settings)
    : m_connection(std::make_shared<S3Connection>(settings))
{}

std::set<std::string> S3Client::deleteObjects(const std::vector<std::string>& keys)
{
    logMessage(kLogInfo, "[%1] Number of keys: %2", __func__, keys.size());
    std::vector<S3Answer::Element> refused;
    // 2500 keys go out as 1000, 1000 and 500, and no keys send nothing. When a batch throws, the
    // later ones aren't sent.
    for (size_t done = 0; done < keys.size(); done += kKeysPerDelete) {
        const std::span batch(&keys[done], std::min(kKeysPerDelete, keys.size() - done));
        std::ranges::move(batchDeleteObjects(*m_connection, batch), std::back_inserter(refused));
    }
    if (keys.empty())
        logMessage(kLogInfo, "No keys provided for batch delete.");
    else if (refused.empty())
        logMessage(kLogInfo, "Successfully deleted batch of %1 objects.", keys.size());
    else
        logMessage(kLogWarn, "Batch delete failed: %1 (%2; %3 keys in all)",
                   refused.front()["Message"], refused.front()["Key"], refused.size());
    std::set<std::string> kept;
    for (S3Answer::Element& error : refused)
        kept.insert(error["Key"]);
    return kept;
}

void S3Client::getObject(const std::string& key, const std::string& destination) const
{
    logMessage(kLogInfo, "[%1] objectKey: %2, destination: %3", __func__, key, destination);
    const S3Answer answer = m_connection->send(
        {.operation = "GetObject", .method = "GET", .key = key, .destination = destination});
    if (answer.failed())
        throw std::runtime_error("Error: GetObject " + key + ": " + answer.errorName + ": " +
                                 answer.errorMessage);
}

std::vector<std::string> S3Client::listObjects()
try {
    // Encoded, since a key may hold characters that XML can't.
    const S3Request request{.operation = "ListObjectsV2",
                            .method = "GET",
                            .query = {{"list-type", "2"}, {"encoding-type", "url"}}};
    std::vector<std::string> keys;
    for (S3Answer::Element& object : listAll(*m_connection, request, "ListBucketResult", "Contents",
                                             {{"continuation-token", "NextContinuationToken"}}))
        keys.push_back(std::move(object["Key"]));
    return keys;
} catch (const std::runtime_error& error) {
    throw std::runtime_error(std::string("Error listing object on S3 - ") + error.what());
}

bool S3Client::abortMultipartUploads()
try {
    // The listing is complete before the first upload is aborted, so aborting can't shift pages
    // that are still to be read.
    std::vector<S3Answer::Element> uploads =
        listAll(*m_connection,
                {.operation = "ListMultipartUploads", .method = "GET", .query = {{"uploads", ""}}},
                "ListMultipartUploadsResult", "Upload",
                {{"key-marker", "NextKeyMarker"}, {"upload-id-marker", "NextUploadIdMarker"}});
    if (uploads.empty())
        logMessage(kLogInfo, "No ongoing multipart uploads found in bucket: proceeding");
    for (S3Answer::Element& upload : uploads)
        abortMultipartUpload(*m_connection, upload["Key"], upload["UploadId"], kLogInfo);
    return true;
} catch (const std::runtime_error& error) {
    logMessage(kLogFatal, "Failed to list multipart uploads: %1", error.what());
    return false;
}

std::string S3Client::generatePresignedUrl(const std::string& key)
{
    logMessage(kLogInfo, "[%1] filename: %2", __func__, key);
    return m_connection->presign("GET", key, kUrlValidity);
}

// Signed at noon of day 1 for 604800 seconds, an address ends at noon of day 8 and is renewed
// after noon of day 7. One without a readable X-Amz-Date is renewed too.
bool S3Client::needsPresignedUrlRenewal(const std::string& url)
{
    if (url.empty())
        return false;
    const QUrlQuery query{QUrl(QString::fromStdString(url))};
    const QString stamp = query.queryItemValue(QStringLiteral("X-Amz-Date"));
    // In two halves: read as one it would be a local time, of which some don't exist.
    const QDate day = QDate::fromString(stamp.left(8), u"yyyyMMdd");
    const QTime time = QTime::fromString(stamp.mid(8), u"'T'HHmmss'Z'");
    const int validity = query.queryItemValue(QStringLiteral("X-Amz-Expires")).toInt();
    const QDateTime signedAt(day, time, Qt::UTC), now = QDateTime::currentDateTimeUtc();
    // The storage refuses an address from the future: it was signed while the clock was ahead.
    return !day.isValid() || !time.isValid() || signedAt > now ||
           now.addSecs(kRenewalMargin.count()) > signedAt.addSecs(validity);
}

std::unique_ptr<AbstractZstdBufferProvider>
S3Client::createUploadBufferProvider(const std::string& key, int attempt)
{
    return makeZstdS3BufferProvider(m_connection, key, attempt);
}
