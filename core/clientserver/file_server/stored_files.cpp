#include "clientserver/file_server/stored_files.h"

#include "clientserver/file_server/file_map.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/store_files.h"
#include "runtime/log_throttle.h"
#include "runtime/paths.h"
#include "transport/request.h"

#include <QFileInfo>

namespace {

bool isFork(char letter)
{
    return letter == kREQUEST_DATA_FORK || letter == kREQUEST_RESOURCE_FORK;
}

bool hasBothTags(const FilesetContainerHeader& header)
{
    return header.startTag == kContainerHeaderTag && header.endTag == kContainerHeaderTag;
}

const char* complaintAbout(const ContainerError& error, const FilesetContainerHeader& header)
{
    if (error.kind() == ContainerError::CannotOpen)
        return "can't open local Fileset Container %1";
    if (!hasBothTags(header))
        return "local Fileset Container %1 has damaged header";
    return error.kind() == ContainerError::OtherRevision
               ? "local Fileset Container %1 has wrong filesetID"
               : "error reading from local Fileset Container %1";
}

bool isSoundFork(const StoredFile& fork, quint64 size, quint32 crc)
{
    if (size == 0 || crc == 0 || getFilesetFileSize(fork, size) != size)
        return true;
    const std::optional<quint32> found = tryCrc32OfFile(fork.path());
    if (found == crc ||
        found == getCRCFromCRCFileForFileID(fork.id, fork.fork, serverPaths().dataFolder))
        return true;
    static LogThrottle throttle;
    throttle.log(kLogFatal, "%1 fork of fileID: %2 has an invalid crc",
                 fork.fork == kREQUEST_DATA_FORK ? "data" : "resource", fork.id);
    return false;
}

} // namespace

QString StoredFile::path() const
{
    const QString& dataFolder = serverPaths().dataFolder;
    return fork == kREQUEST_FILESET_CONTAINER ? filesetsZtFolderPath(dataFolder, id)
                                              : filesetRevisionZtdPath(dataFolder, id, fork);
}

std::optional<quint64> getFilesetFileSize(const StoredFile& file, std::optional<quint64> expected)
{
    if (file.fork == kREQUEST_FILESET_CONTAINER) {
        FilesetContainerDescriptor container{file.id, file.path()};
        const std::unique_ptr<QFile> opened = openContainerOfVersion(container, file.version);
        return opened ? std::optional<quint64>(opened->size()) : std::nullopt;
    }
    if (!isFork(file.fork))
        return std::nullopt;
    if (expected && knownFileSize(file.id, file.fork) == expected)
        return expected;
    forgetFile(file.id, file.fork);
    const QFileInfo status(file.path());
    if (!status.isFile())
        return std::nullopt;
    recordKnownFileSize(file.id, file.fork, quint64(status.size()));
    return status.size();
}

std::unique_ptr<QFile> openContainerOfVersion(FilesetContainerDescriptor& container,
                                              quint32 version)
{
    constexpr char kName[] = "ZTBFilesetContainerIsVersion"; // as the log has always had it
    static LogThrottle throttle;
    try {
        std::unique_ptr<QFile> file = readFilesetContainerHeader(container);
        if (container.header.revisionVersion >= version)
            return file;
    } catch (const ContainerError& error) {
        if (error.kind() == ContainerError::CannotOpen) {
            throttle.log(kLogFatal, "%1 - Cannot open fileset container: %2", kName,
                         container.path);
        } else if (error.kind() == ContainerError::ShortHeader) {
            throttle.log(kLogFatal, "%1 - Wrong Fileset Container header size read!", kName);
            throttle.log(kLogFatal, "%1 - expected: %2 read: %3", kName, sizeof container.header,
                         QFileInfo(container.path).size());
        } else {
            throttle.log(kLogFatal, "%1 - %2", kName, error.what());
        }
    }
    return nullptr;
}

std::optional<ContainerFileList> readFilesetContainerFileList(const StoredFile& wanted)
{
    FilesetContainerDescriptor container{wanted.id, wanted.path()};
    const char* complaint = nullptr;
    try {
        const std::unique_ptr<QFile> file = readFilesetContainerHeader(container);
        if (!hasBothTags(container.header))
            complaint = "local Fileset Container %1 has damaged header";
        else if (container.header.revisionVersion < wanted.version)
            complaint = "local Fileset Container %1 has wrong version";
        else
            return ContainerFileList{container.header.fileCount,
                                     readFilesetContainerFileRecords(container, *file)};
    } catch (const ContainerError& error) {
        complaint = complaintAbout(error, container.header);
    }
    logMessage(kLogInfo, complaint, container.path);
    return std::nullopt;
}

bool hasSoundForks(const FilesetContainerFileEntry& file)
{
    return isSoundFork({file.id, 0, kREQUEST_DATA_FORK}, file.dataForkSize, file.dataForkCrc) &&
           isSoundFork({file.id, 0, kREQUEST_RESOURCE_FORK}, file.resourceForkSize,
                       file.resourceForkCrc);
}

void nameAsMissing(BoosterReply& reply, const StoredFile& file)
{
    reply.status = BoosterReply::kFailure;
    reply.platform = file.fork;
    reply.sizeHigh = file.id;
    reply.word24 = file.version;
}
