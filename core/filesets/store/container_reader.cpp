/*
 * Opens a container, checks its header, and reads its properties or file records from the same
 * open file. readFilesetContainerHeader comes first: it fills the descriptor's header, on whose
 * lengths, offset and counts the other steps rely. These are held against the file's size before
 * they are used, and a mismatch ends in a ContainerError. The folder scan is separate: it knows
 * containers by their file names, without opening them.
 */
#include "filesets/store/container_reader.h"

#include "filesets/store/fileset_paths.h"
#include "runtime/log.h"
#include "runtime/paths.h"
#include "runtime/text/text_forms.h"

#include <QRegularExpression>

#include <filesystem>

namespace {

constexpr qint64 kHeaderSize = sizeof(FilesetContainerHeader);
constexpr qint64 kFileRecordSize = sizeof(FilesetContainerFileRecord);
constexpr qint64 kFolderRecordSize = sizeof(FilesetContainerFolderRecord);

[[noreturn]] void throwDamaged(const FilesetContainerDescriptor& descriptor)
{
    throw ContainerError(ContainerError::Damaged,
                         fillText("(Step 1) Damaged Fileset Container! The container will be "
                                  "deleted. (Fileset ID: %1, path: %2)",
                                  descriptor.revisionId, descriptor.path));
}

bool readExactly(QFile& file, void* to, qint64 size)
{
    return file.read(static_cast<char*>(to), size) == size;
}

// Reads the record at `position`, and moves that behind it. Nothing when it is damaged.
std::optional<FilesetContainerFileEntry> readFileRecord(QFile& file, qint64& position, qint64 end)
{
    FilesetContainerFileRecord record;
    if (!file.seek(position) || !readExactly(file, &record, kFileRecordSize))
        return std::nullopt;
    record.swapByteOrder();
    // The sum is taken in 64 bits, as kFileRecordSize is a qint64, so lengths near 4 GB can't wrap
    // round to a small number. A name of 10 bytes and a descriptor of 40 need a recordLength of at
    // least 166. The name's memory is taken only after this check, so it is never more than the
    // file could fill.
    if (record.startTag != kContainerRecordTag || record.recordLength > end - position ||
        record.recordLength < kFileRecordSize + record.nameLength + record.descriptorLength)
        return std::nullopt;
    std::u16string name(record.nameLength / 2, 0);
    if (!readExactly(file, name.data(), qint64(name.size()) * 2))
        return std::nullopt;
    // Passes over the descriptor unread. The length is at least 116 and at most what was left, so
    // the position moves on with each record and never goes beyond the end.
    position += record.recordLength;
    return FilesetContainerFileEntry{
        record.id,
        record.dataForkSize,
        record.resourceForkSize,
        record.dataForkCrc,
        record.resourceForkCrc,
        record.modificationDate,
        fromUtf16BigEndian(name.data(), qsizetype(name.size())).replace(u'/', u':')};
}

} // namespace

std::unique_ptr<QFile> readFilesetContainerHeader(FilesetContainerDescriptor& descriptor)
{
    auto file = std::make_unique<QFile>(descriptor.path);
    if (!file->open(QIODevice::ReadOnly))
        throw ContainerError(ContainerError::CannotOpen,
                             fillText("Cannot open fileset container for reading: %1  (%2)",
                                      file->errorString(), descriptor.path));
    FilesetContainerHeader header;
    // A failed read gives -1, and so ends in the same error as a file of 59 bytes.
    if (const qint64 count = file->read(reinterpret_cast<char*>(&header), kHeaderSize);
        count != kHeaderSize)
        throw ContainerError(
            ContainerError::ShortHeader,
            fillText("Wrong Fileset Container, %1, header size read!\nexpected: %1 read: %2",
                     kHeaderSize, count));
    header.swapByteOrder();
    // Set before the revisions are compared, so after OtherRevision the caller can still see the
    // header that was found.
    descriptor.header = header;
    if (header.revisionId != descriptor.revisionId)
        throw ContainerError(
            ContainerError::OtherRevision,
            fillText("Wrong Fileset Container RevisionID downloaded!\nexpected: %1 downloaded: %2",
                     descriptor.revisionId, header.revisionId));
    return file;
}

void seekFilesetContainerProperties(const FilesetContainerDescriptor& descriptor, QFile& file)
{
    // In a file of 1000 bytes the properties can have at most 940. This also bounds the buffer
    // that readFilesetContainerProperties allocates after the call.
    if (descriptor.header.propertiesLength > file.size() - kHeaderSize || !file.seek(kHeaderSize))
        throwDamaged(descriptor);
}

QByteArray readFilesetContainerProperties(const FilesetContainerDescriptor& descriptor, QFile& file)
{
    seekFilesetContainerProperties(descriptor, file);
    const qint64 length = descriptor.header.propertiesLength;
    QByteArray properties(length, Qt::Uninitialized);
    if (!readExactly(file, properties.data(), length))
        throwDamaged(descriptor);
    return properties;
}

QByteArray readFilesetContainerProperties(FilesetContainerDescriptor& descriptor)
{
    const std::unique_ptr<QFile> file = readFilesetContainerHeader(descriptor);
    return readFilesetContainerProperties(descriptor, *file);
}

std::vector<FilesetContainerFileEntry>
readFilesetContainerFileRecords(const FilesetContainerDescriptor& descriptor, QFile& file)
{
    const FilesetContainerHeader& header = descriptor.header;
    const qint64 end = file.size();
    qint64 position = header.firstFileOffset;
    // Each record needs at least its fixed part, so 3 files need 348 bytes behind the offset. An
    // offset beyond the end makes the difference negative, and then even a count of 0 fails.
    if (position < kHeaderSize || header.propertiesLength > end - kHeaderSize ||
        header.fileCount * kFileRecordSize > end - position)
        throwDamaged(descriptor);
    if (!file.seek(position))
        throw ContainerError(ContainerError::Damaged,
                             fillText("Error seeking in fileset ID %1, revision ID %2 - %3 (%4)",
                                      header.filesetId, header.revisionId, file.errorString(),
                                      descriptor.path));
    std::vector<FilesetContainerFileEntry> entries;
    for (quint32 i = 0; i < header.fileCount; ++i) {
        std::optional<FilesetContainerFileEntry> entry = readFileRecord(file, position, end);
        if (!entry)
            throwDamaged(descriptor);
        // There can thus be fewer entries than the header's fileCount.
        if (entry->name != QLatin1String(".ztplaceholder"))
            entries.push_back(std::move(*entry));
    }
    // The folder records aren't read. `position` is behind the last file record by now, and at
    // least 84 bytes for each folder must follow, so a container that ends here although it should
    // have folders is damaged.
    if (header.folderCount * kFolderRecordSize > end - position)
        throwDamaged(descriptor);
    return entries;
}

FilesetContainerFiles readFilesetContainerFiles(FilesetContainerDescriptor& descriptor)
{
    const std::unique_ptr<QFile> file = readFilesetContainerHeader(descriptor);
    return readFilesetContainerFiles(descriptor, *file);
}

FilesetContainerFiles readFilesetContainerFiles(const FilesetContainerDescriptor& descriptor,
                                                QFile& file)
{
    const FilesetContainerHeader& header = descriptor.header;
    logMessage(kLogInfo,
               "Fileset Container ID %1, revision ID %2 has version %3. It contains %4 files and "
               "%5 folders",
               header.filesetId, header.revisionId, header.revisionVersion, header.fileCount,
               header.folderCount);
    FilesetContainerFiles files{descriptor.revisionId, header.revisionVersion,
                                readFilesetContainerFileRecords(descriptor, file), descriptor.path};
    logMessage(kLogInfo, "Total number of files read: %1", files.entries.size());
    return files;
}

std::unordered_map<quint32, QString> scanFilesetFolders(bool* isComplete)
{
    // Must match the whole name: "ZT42F" gives 42, "ZT42F.tmp" nothing. A number above 4294967295
    // matches but fails in toUInt, as does the empty capture of a name that doesn't match.
    static const QRegularExpression containerName(QStringLiteral("\\AZT([0-9]+)F\\z"));
    std::unordered_map<quint32, QString> paths;
    bool listed = false;
    try {
        const QByteArray folder = QFile::encodeName(filesetsFolderPath(serverPaths().dataFolder));
        for (const auto& entry : std::filesystem::directory_iterator(folder.constData())) {
            bool isId = false;
            const quint32 id =
                containerName.match(QFile::decodeName(entry.path().filename().c_str()))
                    .captured(1)
                    .toUInt(&isId);
            // A link that leads nowhere mustn't hide the containers behind it.
            if (std::error_code error; isId && entry.is_regular_file(error))
                paths[id] = QFile::decodeName(entry.path().c_str());
        }
        // Reached only when the loop has run to its end. An exception from opening or advancing
        // the iterator goes past it, and `paths` keeps what was found so far.
        listed = true;
    } catch (const std::exception& error) {
        logMessage(kLogFatal, "Error during the read of Data Folder/FILESETS: %1", error.what());
    }
    if (isComplete)
        *isComplete = listed;
    return paths;
}
