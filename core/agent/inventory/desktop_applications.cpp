#include "agent/inventory/desktop_applications.h"

#include "agent/inventory/desktop_entry.h"
#include "agent/inventory/local_files.h"
#include "agent/inventory/local_users.h"
#include "agent/packages/installed_packages.h"
#include "agent/packages/package_owners.h"
#include "runtime/host/files.h"
#include "runtime/log.h"

#include <QDir>
#include <QFutureWatcher>

namespace {

constexpr const char* kSystemFolders[] = {
    "/usr/share/applications", "/usr/local/share/applications",
    "/var/lib/flatpak/exports/share/applications", "/var/lib/snapd/desktop/applications"};
constexpr const char* kUserFolders[] = {"/.local/share/applications",
                                        "/.local/share/flatpak/exports/share/applications"};
constexpr const char* kMergedTexts[] = {"name",          "vendor", "version",
                                        "short_version", "path",   "product_id"};
constexpr char kPlainSource[] = "desktop-entry";
// Thousands of real entries. One large file under many names costs its owner nothing, and would
// cost us all memory.
constexpr qsizetype kMaxUserFolderBytes = 32 * 1024 * 1024;

struct Folder {
    QString path;
    std::optional<uid_t> user; // of a folder in somebody's home
};

struct Record {
    ZTIApplication application;
    QString desktopFilePath;
    QString desktopFileRealPath;
    QString resolvedProgramPath;
    bool fromUserDirectory;
};

QStringList sourcesOf(const ZTIApplication& application)
{
    return application.source().split(u'+', Qt::SkipEmptyParts);
}

class EntryCollector {
public:
    explicit EntryCollector(const std::function<bool()>& isCancelled) : m_isCancelled(isCancelled)
    {}

    void search(const Folder& folder)
    {
        m_folderBytes = 0;
        for (const QString& file : filesOf(folder)) {
            if (m_isCancelled())
                return;
            if (folder.user && m_folderBytes >= kMaxUserFolderBytes) {
                logMessage(kLogWarn,
                           "The desktop entries in %1 are too large; the rest is left out",
                           folder.path);
                return;
            }
            read(folder, file);
        }
    }

    std::vector<Record> records;

private:
    QStringList filesOf(const Folder& folder) const
    {
        if (folder.user)
            return findLocalFiles(
                folder.path, m_mounts, std::numeric_limits<qsizetype>::max(),
                [](const QByteArray& name) { return name.endsWith(".desktop"); }, m_isCancelled);
        QStringList files =
            QDir(folder.path)
                .entryList({QStringLiteral("*.desktop")}, QDir::Files | QDir::Readable);
        for (QString& name : files)
            name.prepend(folder.path + u'/');
        return files;
    }

    // Empty when there is none. Only absolute paths: the working folder is nobody's business.
    QString realPath(const Folder& folder, const QString& path) const
    {
        if (!path.startsWith(u'/'))
            return {};
        return folder.user ? resolveLocalPath(path, m_mounts).value_or(QString())
                           : QFileInfo(path).canonicalFilePath();
    }

    void read(const Folder& folder, const QString& file)
    {
        const QString real = realPath(folder, file);
        if (real.isEmpty() || (folder.user && isPseudoFileSystemPath(real, m_mounts)) ||
            m_seen.contains(real))
            return;
        const auto content =
            readRegularFile(real, folder.user.value_or(0), folder.user.has_value());
        if (!content) // it may still be read for its owner
            return;
        m_seen.insert(real);
        m_folderBytes += content->size();
        const DesktopEntry entry = parseDesktopEntry(*content);
        if (!entry.isApplication())
            return;

        const QString relative = file.mid(folder.path.size() + 1);
        const QString program = execProgramPath(entry.exec);
        ZTIApplication application;
        application.setName(entry.name);
        application.setProductId(relative.left(relative.lastIndexOf(u'.')).replace(u'/', u'-'));
        application.setPath(program.isNull() ? QLatin1String("") : program);
        application.setSource(file.contains(u"/flatpak/") ? "flatpak"
                              : file.contains(u"/snapd/") ? "snap"
                                                          : kPlainSource);
        records.push_back(
            {application, file, real, realPath(folder, program), folder.user.has_value()});
    }

    const std::function<bool()>& m_isCancelled;
    const QList<MountEntry> m_mounts = readMountInfo();
    QSet<QString> m_seen;
    qsizetype m_folderBytes = 0; // read from the present one
};

// The likeliest first. A user can name an entry as they like, so names count for the system's only.
QStringList candidatePackages(const Record& record, const QHash<QByteArray, QString>& owners)
{
    const auto ownerOf = [&](const QString& path) {
        return owners.value(QDir::cleanPath(path).toUtf8());
    };
    const auto ofSystem = [&](const QString& name) {
        return record.fromUserDirectory ? QString() : name;
    };
    QStringList names{ownerOf(record.desktopFilePath), ownerOf(record.desktopFileRealPath),
                      ofSystem(record.application.productId())};
    const QString program = record.application.path(), fileName = program.section(u'/', -1);
    if (!isLauncherProgram(fileName))
        names << ownerOf(program) << ownerOf(record.resolvedProgramPath) << ofSystem(fileName);
    return names;
}

void addPackageData(std::vector<Record>& records, const std::function<bool()>& isCancelled)
{
    const QMap<QString, InstalledPackage> packages = installedPackages();
    QSet<QByteArray> paths;
    for (const Record& record : records) {
        for (const QString& path : {record.desktopFilePath, record.desktopFileRealPath,
                                    record.application.path(), record.resolvedProgramPath})
            insertCleanPath(paths, path);
    }
    const QHash<QByteArray, QString> owners = packageOwners(kDpkgDirectory, paths, isCancelled);

    for (Record& record : records) {
        ZTIApplication& application = record.application;
        if (application.source() != kPlainSource)
            continue;
        const QStringList candidates = candidatePackages(record, owners);
        const auto name = std::ranges::find_if(
            candidates, [&](const QString& one) { return packages.contains(one); });
        if (name == candidates.end())
            continue;
        const InstalledPackage package = packages[*name];
        application.setVersion(package.version);
        application.setVendor(package.maintainer);
        if (package.installedSize != 0)
            application.setInstallSize(package.installedSize);
        addApplicationSource(application, QStringLiteral("dpkg"));
    }
}

void fillGaps(ZTIApplication& kept, const ZTIApplication& later)
{
    for (const char* key : kMergedTexts) {
        if (kept.value(key).toString().isEmpty())
            kept.setValue(key, later.valueOr(key, QLatin1String("")));
    }
    if (!kept.hasInstallSize() && later.hasInstallSize())
        kept.setInstallSize(later.installSize());
    for (const QString& source : sourcesOf(later))
        addApplicationSource(kept, source);
}

// Every entry has an id, since names that begin with a dot aren't listed.
std::vector<ZTIApplication> merged(const std::vector<ZTIApplication>& applications)
{
    QMap<QString, ZTIApplication> byId;
    for (const ZTIApplication& application : applications) {
        if (const auto kept = byId.find(application.productId()); kept != byId.end())
            fillGaps(*kept, application);
        else
            byId.insert(application.productId(), application);
    }
    return {byId.begin(), byId.end()};
}

} // namespace

std::vector<ZTIApplication> scanDesktopApplications(const QFutureWatcherBase* cancel)
{
    const std::function<bool()> isCancelled = [cancel] { return cancel && cancel->isCanceled(); };
    std::vector<Folder> folders;
    for (const char* path : kSystemFolders)
        folders.push_back({path, std::nullopt});
    for (const UserAccount& user : regularUsers()) {
        for (const char* path : kUserFolders)
            folders.push_back({QDir::cleanPath(user.homeFolder + path), user.uid});
    }

    EntryCollector collector(isCancelled);
    for (const Folder& folder : folders) {
        if (!isCancelled())
            collector.search(folder);
    }
    if (!isCancelled())
        addPackageData(collector.records, isCancelled);
    std::vector<ZTIApplication> applications;
    for (const Record& record : collector.records)
        applications.push_back(record.application);
    return isCancelled() ? applications : merged(applications);
}

void addApplicationSource(ZTIApplication& application, const QString& name)
{
    const QStringList sources = sourcesOf(application);
    if (!name.isEmpty() && !sources.contains(name))
        application.setSource((sources + QStringList{name}).join(u'+'));
}
