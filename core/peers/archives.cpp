/*
 * Unpacks zip files onto disk and builds new ones in memory, both through libarchive. Extraction
 * pairs a reader with a disk writer: each entry's name is resolved against the real target folder
 * and checked, the folders above it are made, and then its header and data blocks go from one
 * handle to the other. Creation sends libarchive's output through a callback into the caller's
 * byte array. Both hold a Utf8Names for as long as they run, and both report a failure by
 * returning false with the reason in errorText.
 */
#include "peers/archives.h"

#include <QDir>

#include <archive.h>
#include <archive_entry.h>

namespace {

// Bounds the buffer that is allocated on the word of the entry's header; an entry of exactly this
// size is still read.
constexpr qint64 kMaxEntrySize = 64 * 1024 * 1024;
constexpr size_t kBlockSize = 10240;

// `root` is free of links.
bool makeFoldersBelow(const QString& root, const QString& relative)
{
    QString path = root;
    // One level at a time, so that each is checked before anything is made in it: "a/b" checks
    // root/a first, then root/a/b.
    for (const QString& name : relative.split(u'/', Qt::SkipEmptyParts)) {
        path += u'/' + name;
        const QFileInfo folder(path);
        // isDir follows links, so a link to a folder would pass without the check before it. Where
        // a plain file has the name, mkdir fails.
        if (folder.isSymLink() || !(folder.isDir() || QDir().mkdir(path)))
            return false;
    }
    return true;
}

// The handle that has failed, if one has. A wrong checksum is only a warning to the library.
archive* copyEntryData(archive* reader, archive* writer)
{
    const void* block = nullptr;
    size_t size = 0;
    la_int64_t offset = 0;
    for (int status;
         (status = archive_read_data_block(reader, &block, &size, &offset)) != ARCHIVE_EOF;) {
        // Warnings count as failures here, so a wrong checksum ends the extraction.
        if (status != ARCHIVE_OK)
            return reader;
        // libarchive's warnings and errors are negative. The offset goes along so that a block
        // lands in its place even after a gap.
        if (archive_write_data_block(writer, block, size, offset) < ARCHIVE_OK)
            return writer;
    }
    return archive_write_finish_entry(writer) == ARCHIVE_OK ? nullptr : writer;
}

// libarchive hands over its output piece by piece; returning the full size tells it that nothing
// is left to write again.
la_ssize_t appendToBytes(archive*, void* bytes, const void* data, size_t size)
{
    static_cast<QByteArray*>(bytes)->append(static_cast<const char*>(data), qsizetype(size));
    return la_ssize_t(size);
}

} // namespace

void ArchiveDeleter::operator()(archive* handle) const
{
    archive_free(handle);
}

// uselocale changes only the calling thread and returns what it had, so the object must end on the
// thread that made it. The locale is made once and shared. Were it null, uselocale would change
// nothing and still return the current one.
Utf8Names::Utf8Names()
{
    static const locale_t utf8 = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    m_usual = uselocale(utf8);
}

QString archiveErrorString(archive* handle)
{
    // Null when the handle has no error text.
    const char* text = archive_error_string(handle);
    return text ? QString::fromUtf8(text) : QObject::tr("unknown libarchive error");
}

QByteArray readArchiveEntryData(archive* reader, archive_entry* entry)
{
    const qint64 size = archive_entry_size(entry);
    if (size <= 0 || size > kMaxEntrySize)
        return {};
    QByteArray data(size, Qt::Uninitialized);
    // A read that fails or stops early gives another number than the size: 60 bytes out of a
    // stated 100 give an empty result.
    return archive_read_data(reader, data.data(), size_t(size)) == size ? data : QByteArray();
}

bool extractZipArchive(const QString& archivePath, const QString& targetFolder,
                       bool skipMacMetadata, QString& errorText)
{
    const auto fail = [&](const QString& text) {
        errorText = text;
        return false;
    };
    const Utf8Names utf8;
    // Declared after the locale, so both handles are freed before the thread gets its old one
    // back.
    const Archive reader(archive_read_new()), writer(archive_write_disk_new());
    archive_read_support_format_zip(reader.get());
    if (archive_read_open_filename(reader.get(), QFile::encodeName(archivePath), kBlockSize) !=
        ARCHIVE_OK)
        return fail(archiveErrorString(reader.get()));
    archive_write_disk_set_options(writer.get(), ARCHIVE_EXTRACT_PERM | ARCHIVE_EXTRACT_TIME |
                                                     ARCHIVE_EXTRACT_ACL | ARCHIVE_EXTRACT_FFLAGS |
                                                     ARCHIVE_EXTRACT_SECURE_SYMLINKS);
    archive_write_disk_set_standard_lookup(writer.get());

    // The writer refuses every link on the way, also those above the target.
    const QString target = QDir::cleanPath(targetFolder);
    // canonicalFilePath resolves the links, and is empty for a path that doesn't exist.
    const QString root = QDir().mkpath(target) ? QFileInfo(target).canonicalFilePath() : QString();
    if (root.isEmpty())
        return fail(QObject::tr("Failed to create directory %1").arg(target));
    // Without the slash at the end, "/srv/out-old/x" would pass as being below "/srv/out".
    const QString prefix = root.endsWith(u'/') ? root : root + u'/';

    archive_entry* entry = nullptr;
    for (int status; (status = archive_read_next_header(reader.get(), &entry)) != ARCHIVE_EOF;) {
        if (status != ARCHIVE_OK)
            return fail(QObject::tr("Failed to read %1: %2")
                            .arg(archivePath, archiveErrorString(reader.get())));
        const QString name = QString::fromUtf8(archive_entry_pathname(entry));
        // cleanPath resolves ".." in the text alone: below "/srv/out", "a/../b" becomes
        // "/srv/out/b", while "../b" becomes "/srv/b" and is refused.
        const QString destination = QDir::cleanPath(prefix + name);
        // An entry such as "./" means the target itself, which exists already. Anything but a
        // folder in its place is refused.
        if (destination == root && archive_entry_filetype(entry) == AE_IFDIR)
            continue;
        if (destination == root || !destination.startsWith(prefix))
            return fail(QObject::tr("Refusing to extract %1 outside of %2").arg(name, target));
        // Keeps the leading slash, so that "/__MACOSX" is also found at the top level.
        const QString relative = destination.mid(prefix.size() - 1);
        if (skipMacMetadata && (relative.contains(u"/__MACOSX") || relative.contains(u".DS_Store")))
            continue;

        // Drops the last name: "/a/b.txt" needs "/a". An archive may have no entries of its own
        // for its folders.
        if (!makeFoldersBelow(root, relative.section(u'/', 0, -2)))
            return fail(
                QObject::tr("Failed to create directory %1").arg(destination.section(u'/', 0, -2)));
        // The writer would take a relative name from the working directory.
        archive_entry_set_pathname(entry, QFile::encodeName(destination));
        if (archive_write_header(writer.get(), entry) != ARCHIVE_OK)
            return fail(QObject::tr("Failed to extract file %1: %2")
                            .arg(destination, archiveErrorString(writer.get())));
        if (archive* const failed = copyEntryData(reader.get(), writer.get()))
            return fail(QObject::tr("Failed to write file data for %1: %2")
                            .arg(destination, archiveErrorString(failed)));
    }
    // Folders get their modes and times only now.
    return archive_write_close(writer.get()) == ARCHIVE_OK ||
           fail(archiveErrorString(writer.get()));
}

bool createZipArchive(const QList<ZipEntry>& entries, QByteArray& zipBytes, QString& errorText)
{
    const Utf8Names utf8;
    zipBytes.clear();
    const Archive owner(archive_write_new());
    archive* const writer = owner.get();
    archive_write_set_format_zip(writer);
    // Keeps libarchive from padding the end of the output to a full block.
    archive_write_set_bytes_in_last_block(writer, 1);
    const auto succeeds = [&](int status) {
        if (status != ARCHIVE_OK)
            errorText = archiveErrorString(writer);
        return status == ARCHIVE_OK;
    };
    if (!succeeds(archive_write_open(writer, &zipBytes, nullptr, appendToBytes, nullptr)))
        return false;
    for (const ZipEntry& file : entries) {
        const std::unique_ptr<archive_entry, void (*)(archive_entry*)> entry(archive_entry_new(),
                                                                             archive_entry_free);
        archive_entry_set_pathname(entry.get(), file.name.toUtf8());
        archive_entry_set_mode(entry.get(), AE_IFREG | 0644);
        // Must be set before the header is written; the writer takes no more data than the entry's
        // size.
        archive_entry_set_size(entry.get(), file.contents.size());
        archive_entry_set_mtime(entry.get(), file.modified.toSecsSinceEpoch(), 0);
        if (archive_write_header(writer, entry.get()) != ARCHIVE_OK ||
            archive_write_data(writer, file.contents.constData(), size_t(file.contents.size())) !=
                file.contents.size()) {
            errorText = QObject::tr("Failed to add %1 to the zip file: %2")
                            .arg(file.name, archiveErrorString(writer));
            return false;
        }
    }
    // Closing writes the zip's central directory, so zipBytes is a complete archive only once this
    // has succeeded.
    return succeeds(archive_write_close(writer));
}
