#include "agent/packages/package_owners.h"

#include "runtime/host/files.h"

#include <QDateTime>
#include <QDir>

#include <mutex>

namespace {

using Owners = QHash<QByteArray, QString>;

void readList(const QByteArray& list, const QString& package, const QSet<QByteArray>& paths,
              Owners& owners)
{
    for (qsizetype begin = 0, end = 0; begin < list.size(); begin = end + 1) {
        end = list.indexOf('\n', begin);
        if (end < 0)
            end = list.size();
        const auto path =
            paths.find(QByteArray::fromRawData(list.constData() + begin, end - begin));
        if (path != paths.end() && !owners.contains(*path))
            owners.insert(*path, package);
    }
}

} // namespace

Owners packageOwners(const QString& dpkgDirectory, const QSet<QByteArray>& paths,
                     const std::function<bool()>& isCancelled)
{
    using Question = std::tuple<QString, QDateTime, QDateTime, QSet<QByteArray>>;
    static struct {
        std::mutex mutex;
        Question question;
        Owners owners;
    } cache;

    const QFileInfo info(dpkgDirectory + QLatin1String("/info"));
    if (paths.isEmpty() || !info.isDir())
        return {};
    const Question question(dpkgDirectory,
                            QFileInfo(dpkgDirectory + QLatin1String("/status")).lastModified(),
                            info.lastModified(), paths);
    const std::lock_guard lock(cache.mutex);
    if (question == cache.question)
        return cache.owners;

    Owners owners;
    const QDir folder(info.filePath());
    for (const QString& name : folder.entryList(QDir::Files, QDir::Name | QDir::IgnoreCase)) {
        if (isCancelled && isCancelled())
            return owners;
        if (!name.endsWith(QLatin1String(".list")))
            continue;
        const QString package = name.chopped(5).section(u':', 0, 0); // without the architecture
        if (!package.isEmpty())
            readList(readFileContents(folder.filePath(name)), package, paths, owners);
    }
    cache.question = question;
    cache.owners = owners;
    return owners;
}
