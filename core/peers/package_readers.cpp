#include "peers/package_readers.h"

#include "filesets/formats/plist_xml.h"
#include "peers/archives.h"

#include <QFile>
#include <QXmlStreamReader>

#include <archive.h>
#include <archive_entry.h>

namespace {

constexpr size_t kBlockSize = 4096;
// However many members claim to be descriptions.
constexpr qsizetype kMaxDescriptionBytes = 64 * 1024 * 1024;

Archive readerOfAnyFormat()
{
    Archive reader(archive_read_new());
    archive_read_support_filter_all(reader.get());
    archive_read_support_format_all(reader.get());
    return reader;
}

// Null when it can't be opened.
Archive openPackage(const QString& path)
{
    Archive reader = readerOfAnyFormat();
    return archive_read_open_filename(reader.get(), QFile::encodeName(path), kBlockSize) ==
                   ARCHIVE_OK
               ? std::move(reader)
               : nullptr;
}

// The data of the next member whose path passes the test; nothing when none follows.
std::optional<QByteArray> nextMember(const Archive& reader,
                                     bool (*isWanted)(const QByteArray& path))
{
    archive_entry* entry = nullptr;
    while (reader && archive_read_next_header(reader.get(), &entry) == ARCHIVE_OK) {
        if (isWanted(archive_entry_pathname(entry)))
            return readArchiveEntryData(reader.get(), entry);
    }
    return std::nullopt;
}

QString controlTextOf(const QString& packagePath)
{
    const Utf8Names utf8;
    const auto members = nextMember(openPackage(packagePath), [](const QByteArray& path) {
        return path.startsWith("control.tar");
    });
    const Archive reader = readerOfAnyFormat();
    if (!members || archive_read_open_memory(reader.get(), members->constData(),
                                             size_t(members->size())) != ARCHIVE_OK)
        return {};
    const auto control = nextMember(
        reader, [](const QByteArray& path) { return path == "control" || path == "./control"; });
    return QString::fromUtf8(control.value_or(QByteArray()));
}

} // namespace

QByteArrayList readPackageInfo(const QString& packagePath)
{
    const Utf8Names utf8;
    const Archive reader = openPackage(packagePath);
    QByteArrayList documents;
    qsizetype bytes = 0;
    while (const auto data = nextMember(
               reader, [](const QByteArray& path) { return path.contains("PackageInfo"); })) {
        if ((bytes += data->size()) > kMaxDescriptionBytes)
            break;
        if (!data->isEmpty())
            documents.append(*data);
    }
    return documents;
}

gpb_installer::InstallerInfoList readPkgInstallerInfo(const QString& packagePath)
{
    gpb_installer::InstallerInfoList list;
    for (const QByteArray& document : readPackageInfo(packagePath)) {
        QXmlStreamReader xml(document);
        refuseDeclaredEntities(xml);
        while (!xml.atEnd()) {
            if (xml.readNext() != QXmlStreamReader::StartElement || xml.name() != u"pkg-info")
                continue;
            gpb_installer::InstallerInfo& item = *list.add_installer_info_list();
            item.set_unique_identifier(
                xml.attributes().value("identifier").toString().toStdString());
            item.set_version(xml.attributes().value("version").toString().toStdString());
        }
    }
    return list;
}

gpb_installer::InstallerInfoList readDebianControl(const QString& packagePath)
{
    const QString control = controlTextOf(packagePath);
    const auto field = [&](QStringView label) {
        std::string value;
        for (const QStringView line : control.tokenize(u'\n')) {
            if (line.startsWith(label))
                value = line.mid(label.size()).trimmed().toString().toStdString();
        }
        return value;
    };
    gpb_installer::InstallerInfoList list;
    if (const std::string name = field(u"Package:"); !name.empty()) {
        gpb_installer::InstallerInfo& item = *list.add_installer_info_list();
        item.set_unique_identifier(name);
        item.set_pkg_name(name);
        if (const std::string version = field(u"Version:"); !version.empty())
            item.set_version(version);
    }
    return list;
}
