// Reads the containers that lie in the store. Nothing in a container is believed: a length, offset
// or count that reaches past the file's end makes it damaged. Any thread may call.
//
// The readers throw ContainerError, and leave no file open and none changed.
#pragma once

#include "filesets/store/container.h"

#include <QFile>

#include <memory>
#include <stdexcept>
#include <unordered_map>

class ContainerError : public std::runtime_error {
public:
    enum Kind { CannotOpen, ShortHeader, OtherRevision, Damaged };

    ContainerError(Kind kind, const QString& text) : runtime_error(text.toStdString()), m_kind(kind)
    {}
    Kind kind() const { return m_kind; }

private:
    Kind m_kind;
};

struct FilesetContainerDescriptor {
    quint32 revisionId = 0; // that the caller expects
    QString path;
    FilesetContainerHeader header = {}; // filled by the readers, in host order
};

struct FilesetContainerFileEntry {
    quint32 id = 0;
    quint64 dataForkSize = 0;
    quint64 resourceForkSize = 0;
    quint32 dataForkCrc = 0;
    quint32 resourceForkCrc = 0;
    quint32 modificationDate = 0;
    QString name; // with ":" for every "/"
};

struct FilesetContainerFiles {
    quint32 revisionId = 0;
    quint32 version = 0;
    std::vector<FilesetContainerFileEntry> entries; // in the container's order
    QString path;
};

// The open file, right behind its header. Neither the tags nor the version are looked at.
std::unique_ptr<QFile> readFilesetContainerHeader(FilesetContainerDescriptor& descriptor);
QByteArray readFilesetContainerProperties(FilesetContainerDescriptor& descriptor);
// Without the placeholders, which only keep empty folders in a revision.
FilesetContainerFiles readFilesetContainerFiles(FilesetContainerDescriptor& descriptor);

// The same for the file that readFilesetContainerHeader has opened: a model update can put another
// one in its place at any time.
QByteArray readFilesetContainerProperties(const FilesetContainerDescriptor& descriptor,
                                          QFile& file);
// For who reads the properties piece by piece: `file` stands before them, and has all.
void seekFilesetContainerProperties(const FilesetContainerDescriptor& descriptor, QFile& file);
std::vector<FilesetContainerFileEntry>
readFilesetContainerFileRecords(const FilesetContainerDescriptor& descriptor, QFile& file);
FilesetContainerFiles readFilesetContainerFiles(const FilesetContainerDescriptor& descriptor,
                                                QFile& file);

// The paths of the containers in the data folder, by revision. Never throws: a folder that can't be
// listed to its end is logged, gives what was found, and sets `isComplete` to false.
std::unordered_map<quint32, QString> scanFilesetFolders(bool* isComplete = nullptr);
