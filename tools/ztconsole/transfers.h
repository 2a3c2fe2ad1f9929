// What a console does with the contents of filesets: the requests that take more than one frame and
// one answer. Nothing comes back when the connection ends on the way.
#pragma once

#include "filesets/store/container.h"
#include "ztconsole/console_client.h"

#include <QMap>

// What code 88 and 89 are about.
enum ForkKind : quint64 { kDataFork = 0, kResourceFork = 1, kContainer = 2 };

// The payload of code 71.
QByteArray batchPayload(const ContainerRecords& records);
// The 32-bit numbers that an answer's data consists of.
QList<quint32> idsIn(const QByteArray& data);
// The data of code 71's answer: from the ids in the payload to those in the database.
QMap<quint32, quint32> idPairsIn(const QByteArray& data);

// Sends all of the open device; the answer to the last chunk, or to the first that is refused.
std::optional<ConsoleAnswer> uploadFork(ConsoleClient& console, quint32 fileId, ForkKind kind,
                                        QIODevice& content, qint64 chunkSize = 4 << 20);
// Writes what follows the answer of code 89 to the open device.
std::optional<ConsoleAnswer> downloadFork(ConsoleClient& console, quint32 id, quint64 kind,
                                          QIODevice& content);

// Puts a local folder with its regular files into the root of the revision, in place of files of
// the same name, and declares the fileset complete. The last answer, or the first that is a
// refusal. Throws std::runtime_error when a file can't be read.
std::optional<ConsoleAnswer> uploadFolder(ConsoleClient& console, const QString& path,
                                          quint32 filesetId, quint32 revisionId);

struct FilesetDuplication {
    std::optional<gpb_server::AdminAnswer> refusal; // when it hasn't begun
    gpb_server::DuplicateFilesetFileInfoList files;
    std::vector<gpb_server::DuplicateFilesetReply> replies; // the final one last

    int result() const;
};
std::optional<FilesetDuplication> askForDuplicate(ConsoleClient& console, quint32 sourceId,
                                                  quint32 targetId);
