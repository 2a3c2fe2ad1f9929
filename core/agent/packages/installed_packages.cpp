/*
 * Tells which Debian packages are installed by reading dpkg's status file. `parseStatusFile` cuts
 * the text into paragraphs and keeps those whose status says installed; `installedPackages` caches
 * the result for as long as the file's path and modification time stay the same. The status checks
 * share `statusWords`, which accepts exactly three words.
 */
#include "agent/packages/installed_packages.h"

#include "peers/version_compare.h"
#include "zephtor/zt_gpb/InstallersInfo.pb.h"

#include <QDateTime>
#include <QFile>
#include <QFileInfo>

#include <mutex>

namespace {

using Packages = QMap<QString, InstalledPackage>;

QStringList statusWords(const QString& status)
{
    const QStringList words = status.trimmed().split(u' ', Qt::SkipEmptyParts);
    // Anything but three words gives an empty list, from which `value` reads empty strings, so
    // callers needn't check the length.
    return words.size() == 3 ? words : QStringList();
}

// The fields of one paragraph that matter here.
struct Paragraph {
    QString package, status, version, maintainer, size;

    QString* field(std::string_view key)
    {
        return key == "Package"          ? &package
               : key == "Status"         ? &status
               : key == "Version"        ? &version
               : key == "Maintainer"     ? &maintainer
               : key == "Installed-Size" ? &size
                                         : nullptr;
    }
    void addTo(Packages& packages) const
    {
        // dpkg counts in units of 1024 bytes: "2048" becomes 2097152. A missing or unreadable size
        // becomes 0.
        const qint64 bytes = qint64(size.toULongLong() * 1024);
        if (!package.isEmpty() && isPackageStatusInstalled(status))
            packages.insert(package, {package, version, maintainer, bytes});
    }
};

Packages parseStatusFile(std::string_view text)
{
    const auto trimmed = [](std::string_view part) {
        return QString::fromUtf8(part.data(), qsizetype(part.size())).trimmed();
    };
    Packages packages;
    Paragraph paragraph;
    QString* field = nullptr;
    while (!text.empty()) {
        const std::string_view line = text.substr(0, text.find('\n'));
        // The last line may lack its line break; `min` then keeps the step within the text.
        text.remove_prefix(std::min(text.size(), line.size() + 1));
        if (line.empty() || line == "\r") {
            // Leaves an empty paragraph for the next one. Further blank lines add nothing, because
            // a paragraph without a package name is passed over.
            std::exchange(paragraph, {}).addTo(packages);
            field = nullptr;
        } else if (line.front() == ' ') {
            // A line that begins with a space continues the field before it.
            if (field)
                *field += u'\n' + trimmed(line);
        } else if (const size_t colon = line.find(':'); colon != line.npos && colon > 0) {
            // The assignment is also wanted when it yields null: the continuation lines of a field
            // that isn't kept, such as a long description, are then skipped.
            if ((field = paragraph.field(line.substr(0, colon))))
                *field = trimmed(line.substr(colon + 1));
        }
    }
    // The last paragraph needn't be followed by a blank line.
    paragraph.addTo(packages);
    return packages;
}

} // namespace

Packages installedPackages(const QString& dpkgDirectory)
{
    static struct {
        std::mutex mutex; // held while reading, so that those who come meanwhile needn't
        std::pair<QString, QDateTime> source;
        Packages packages;
    } cache;

    QFile file(dpkgDirectory + QLatin1String("/status"));
    // The time is taken before reading. If the file changes in between, the cache holds the older
    // time and the next call reads again.
    const std::pair source(file.fileName(), QFileInfo(file).lastModified());
    const std::lock_guard lock(cache.mutex);
    if (source == cache.source)
        return cache.packages;
    if (!file.open(QIODevice::ReadOnly))
        return {};
    const QByteArray text = file.readAll();
    // A partly read file is neither parsed nor cached; an earlier result stays in the cache.
    if (file.error() != QFile::NoError)
        return {};
    cache.packages = parseStatusFile({text.constData(), size_t(text.size())});
    cache.source = source;
    return cache.packages;
}

bool isInstallerPackageInstalled(const gpb_installer::InstallerInfo& info, bool checkVersion)
{
    const Packages packages = installedPackages();
    const auto package = packages.find(QString::fromStdString(info.unique_identifier()));
    // An equal or newer version will do: 2.1 installed satisfies 2.0. If the installer states no
    // version, being installed is enough.
    return package != packages.end() &&
           (!checkVersion || !info.has_version() ||
            compareDebianVersions(package->version, QString::fromStdString(info.version())) >= 0);
}

bool isPackageStatusInstalled(const QString& status)
{
    const QStringList words = statusWords(status);
    // The first word doesn't matter here, so "hold ok installed" counts as installed as well as
    // held.
    return words.value(1) == QLatin1String("ok") && words.value(2) == QLatin1String("installed");
}

bool isPackageStatusHold(const QString& status)
{
    return statusWords(status).value(0) == QLatin1String("hold");
}
