// Where a package is downloaded from, according to the catalogue that the server publishes on the
// message bus: as a file to download, or whole in the key/value bucket. The bucket's serves when
// there is no file, and for an hour after its download has failed.
//
// All readers of a process share what was downloaded, and any thread may ask. Their one mutex is
// held across the download on purpose: those who come meanwhile wait instead of downloading too.
#pragma once

#include <QString>

#include <functional>

namespace msg {
class MessagingControllerBase;
}

struct AutopkgInfo {
    QString name;
    QString url;
    QString version;
    bool latest = false;
    QString createdAt;
    QString publisher;
    QString description;
    QString revision;
    QString recipeUrl;
};

class AutopkgReader {
public:
    // Gives the bytes at a path, or throws. Without one, only the bucket is read.
    using Downloader = std::function<QByteArray(const QString& path)>;

    explicit AutopkgReader(Downloader downloader = {}) : m_downloader(std::move(downloader)) {}
    virtual ~AutopkgReader() = default;

    // Address and version; with `latest`, `version` doesn't count. Two empty texts when the
    // catalogue has no such package or can't be had. Waits for the network, and throws nothing.
    virtual std::pair<QString, QString> find(msg::MessagingControllerBase& controller,
                                             const QString& name, const QString& version,
                                             bool latest) const;
    virtual qint64 now() const; // nanoseconds of a monotonic clock

    static void resetCatalogues();

private:
    const Downloader m_downloader;
};
