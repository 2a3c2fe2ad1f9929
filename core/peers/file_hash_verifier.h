// Whether a downloaded package is one that the web application vouches for: its MD5, which is all
// that the service lists, must be among those of the application for this platform.
#pragma once

#include <QStringList>

#include <functional>

struct NetworkReply;

using TrustedHashFetcher =
    std::function<NetworkReply(const QString& platform, const QString& application)>;

// Asks the web application, and waits for the answer.
NetworkReply fetchPackageHashes(const QString& platform, const QString& application);

class FileHashVerifier {
public:
    // Without a fetcher, the web application is asked.
    explicit FileHashVerifier(const QString& application, TrustedHashFetcher fetcher = {});
    virtual ~FileHashVerifier() = default;

    // False, after a log line, also when the file or the list can't be had.
    [[nodiscard]] bool verify(const QString& path) const;

    virtual QStringList fetchTrustedHashes() const;
    static QString computeMd5(const QString& path); // in lower case; empty after a failure

private:
    const TrustedHashFetcher m_fetcher;
    const QString m_application;
};
