// The published forks and containers, as requests name them. Nothing here changes the store. Any
// thread may call.
#pragma once

#include "filesets/store/container_reader.h"

struct BoosterReply;

struct StoredFile {
    quint32 id = 0;      // of a file, or for a container of its revision
    quint32 version = 0; // counts for a container only
    char fork = 0;       // 'D' or 'R', or 'F' for a container

    QString path() const; // empty for any other letter
    friend auto operator<=>(const StoredFile&, const StoredFile&) = default;
};

// Between the store's update and the next manifests, and for longer after an update that has failed
// at its end, containers are newer than devices ask for. These serve, as they do for a download.

// Nothing when the file isn't there, or is an older container. With an `expected` size, that which
// is remembered of a fork will do as long as it is the same: a damaged file may have been restored.
std::optional<quint64> getFilesetFileSize(const StoredFile& file,
                                          std::optional<quint64> expected = std::nullopt);

// The container, open behind its header; null unless it is of this revision, and no older.
std::unique_ptr<QFile> openContainerOfVersion(FilesetContainerDescriptor& container,
                                              quint32 version);

struct ContainerFileList {
    quint32 recordCount = 0; // with the placeholders, which `files` leaves out
    std::vector<FilesetContainerFileEntry> files;
};
// Nothing, after a line in the log, for a container that is missing, damaged or another one.
std::optional<ContainerFileList> readFilesetContainerFileList(const StoredFile& container);
// False, after a line in the log, when a fork has the size of its record, but neither its CRC nor
// the one that it was published with since.
bool hasSoundForks(const FilesetContainerFileEntry& file);

// Makes the header a refusal that says which file is missing.
void nameAsMissing(BoosterReply& reply, const StoredFile& file);
