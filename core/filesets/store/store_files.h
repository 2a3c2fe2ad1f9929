// Checksums of the store's files, the side files that hold them, and small files as a whole.
// Every CRC is zlib's CRC-32, continued from 0. `kind` is a letter of fileset_paths.h.
#pragma once

#include <QByteArray>
#include <QString>

#include <optional>

class QIODevice;

void updateCrc32(quint32& crc, const void* bytes, qsizetype length);
void updateCrc32(quint32& crc, const QByteArray& bytes);

// Up to the end of the open device, or `maxBytes`. A read that fails gives false and a `crc` of 0.
bool updateCrc32FromDevice(QIODevice& device, quint32& crc, qint64 maxBytes);
quint32 crc32OfDevice(QIODevice& device);

// Nothing when the file can't be read to its end. For whoever deletes or overwrites on a mismatch.
[[nodiscard]] std::optional<quint32> tryCrc32OfFile(const QString& path);
// 0 for an empty file, and for one that can't be read.
quint32 crc32OfFile(const QString& path);

// The number of bytes written, 4, or -1.
[[nodiscard]] int addCRCFileForFileID(quint32 fileId, quint32 crc, char kind,
                                      const QString& dataFolder);
// 0: no CRC is known.
quint32 getCRCFromCRCFileForFileID(quint32 fileId, char kind, const QString& dataFolder);

// 0, or -1 with `out` unchanged when this is no regular file that can be read.
[[nodiscard]] int readWholeFile(QByteArray& out, const QString& path);

// Writes the bytes and a zero byte after them. 0, or -1: the file can't be opened; -2: there are no
// bytes, and nothing is touched; -3: not all was written, and the file is removed.
[[nodiscard]] int writeBytesToFile(const QByteArray& bytes, const QString& path);
