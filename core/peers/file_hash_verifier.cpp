#include "peers/file_hash_verifier.h"

#include "filesets/formats/variant_maps.h"
#include "rest/django_service.h"
#include "runtime/log.h"

#include <QCryptographicHash>
#include <QFile>

namespace {
constexpr char kPlatform[] = "LIN";
}

NetworkReply fetchPackageHashes(const QString& platform, const QString& application)
{
    return ZT::DjangoService::instance().get(fillText("api/get-package-hashes?platform=%1&app=%2",
                                                      encodeForUrl(platform),
                                                      encodeForUrl(application)));
}

FileHashVerifier::FileHashVerifier(const QString& application, TrustedHashFetcher fetcher)
    : m_fetcher(fetcher ? std::move(fetcher) : fetchPackageHashes), m_application(application)
{}

QStringList FileHashVerifier::fetchTrustedHashes() const
{
    NetworkReply reply;
    try {
        reply = m_fetcher(kPlatform, m_application);
    } catch (const std::exception& error) {
        reply.error = QString::fromUtf8(error.what());
    }
    if (reply.failed()) {
        logMessage(kLogFatal, "Failed to fetch hashes from trusted url: %1", reply.toString());
        return {};
    }
    QStringList hashes;
    for (const QVariant& hash : elementsOf(reply.json().toMap().value("hashes")))
        hashes.append(hash.toString());
    return hashes;
}

QString FileHashVerifier::computeMd5(const QString& path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) {
        logMessage(kLogFatal, "Failed to open file %1 for MD5 calculation: %2", path,
                   file.errorString());
        return {};
    }
    QCryptographicHash hash(QCryptographicHash::Md5);
    if (!hash.addData(&file)) {
        logMessage(kLogFatal, "Failed to read file %1 for MD5 calculation", path);
        return {};
    }
    const QString digest = QString::fromLatin1(hash.result().toHex());
    logMessage(kLogDebug, "Calculated MD5 for file %1: %2", path, digest);
    return digest;
}

bool FileHashVerifier::verify(const QString& path) const
{
    const QString digest = computeMd5(path);
    if (digest.isEmpty()) {
        logMessage(kLogFatal, "Failed to calculate MD5 for file %1. Aborting verification.", path);
        return false;
    }
    const QStringList hashes = fetchTrustedHashes();
    if (hashes.contains(digest))
        return true;
    if (hashes.isEmpty())
        logMessage(
            kLogFatal,
            "Failed to retrieve trusted MD5 hash for file verification. Aborting verification.");
    else
        logMessage(kLogFatal, "MD5 %1 of file %2 is not among the %3 trusted hashes for %4/%5",
                   digest, path, hashes.size(), m_application, kPlatform);
    return false;
}
