/*
 * Computes CRC-32 values over memory, devices and files, keeps them in four-byte side files, and
 * reads or writes small files in one go. The file functions feed updateCrc32 chunk by chunk
 * through updateCrc32FromDevice, so a large fork needs just one small buffer. Both writers end in
 * writeAllOrRemove, so that a file cut short isn't left to be taken for a whole one.
 */
#include "filesets/store/store_files.h"

#include "filesets/store/fileset_paths.h"
#include "runtime/log.h"
#include "runtime/paths.h"

#include <QFile>
#include <QFileInfo>
#include <QtEndian>

#include <zlib.h>

#include <algorithm>
#include <limits>

namespace {

constexpr qint64 kChunkSize = 51200;
constexpr qint64 kNoLimit = std::numeric_limits<qint64>::max();

// Closes the file, and removes it unless all of the bytes have reached it.
bool writeAllOrRemove(QFile& file, const QByteArray& bytes)
{
    // QFile buffers, so a full disk may show only at the flush. The error text is logged before
    // close(), which resets it.
    if (file.write(bytes) == bytes.size() && file.flush()) {
        file.close();
        return true;
    }
    logMessage(kLogFatal, "%1 can't be written: %2", file.fileName(), file.errorString());
    file.close();
    QFile::remove(file.fileName());
    return false;
}

} // namespace

void updateCrc32(quint32& crc, const void* bytes, qsizetype length)
{
    if (length > 0) // zlib starts anew at a null pointer
        crc = quint32(crc32_z(crc, static_cast<const Bytef*>(bytes), size_t(length)));
}

void updateCrc32(quint32& crc, const QByteArray& bytes)
{
    updateCrc32(crc, bytes.constData(), bytes.size());
}

bool updateCrc32FromDevice(QIODevice& device, quint32& crc, qint64 maxBytes)
{
    QByteArray chunk(kChunkSize, Qt::Uninitialized);
    while (maxBytes > 0 && !device.atEnd()) {
        // With a limit of 120000 the reads ask for 51200, 51200 and 17600 bytes.
        const qint64 count = device.read(chunk.data(), std::min(kChunkSize, maxBytes));
        // A read of nothing before the end counts as a failure too; otherwise the loop might not
        // end.
        if (count <= 0) {
            crc = 0;
            return false;
        }
        updateCrc32(crc, chunk.constData(), count);
        maxBytes -= count;
    }
    return true;
}

quint32 crc32OfDevice(QIODevice& device)
{
    quint32 crc = 0;
    // The result can be passed over, as a failed read has set the CRC to 0.
    updateCrc32FromDevice(device, crc, kNoLimit);
    return crc;
}

std::optional<quint32> tryCrc32OfFile(const QString& path)
{
    QFile file(path);
    quint32 crc = 0;
    if (file.open(QIODevice::ReadOnly) && updateCrc32FromDevice(file, crc, kNoLimit))
        return crc;
    return std::nullopt;
}

quint32 crc32OfFile(const QString& path)
{
    return tryCrc32OfFile(path).value_or(0);
}

int addCRCFileForFileID(quint32 fileId, quint32 crc, char kind, const QString& dataFolder)
{
    QFile file(filesetContainerPath(dataFolder, fileId, kind));
    if (!file.open(QIODevice::ReadWrite | QIODevice::Truncate)) {
        logMessage(kLogFatal, "addCRCFileForFileID(): Error opening CRC file to write value");
        return -1;
    }
    QByteArray bytes(sizeof crc, Qt::Uninitialized);
    // The byte order is fixed, so that the file reads alike on every machine: 0x12345678 is stored
    // as 12 34 56 78.
    qToBigEndian(crc, bytes.data());
    if (!writeAllOrRemove(file, bytes))
        return -1;
    // It logs its failure, and the CRC is stored all the same.
    [[maybe_unused]] const bool handedOver = setFileOwnership(file.fileName(), 0660);
    return int(bytes.size());
}

quint32 getCRCFromCRCFileForFileID(quint32 fileId, char kind, const QString& dataFolder)
{
    QFile file(filesetContainerPath(dataFolder, fileId, kind));
    // Padding keeps the conversion within four bytes when the file is shorter; an empty one gives
    // 0, like a missing one.
    if (file.open(QIODevice::ReadOnly))
        return qFromBigEndian<quint32>(file.read(4).leftJustified(4, '\0').constData());
    if (file.exists())
        logMessage(kLogFatal, "getCRCFromCRCFileForFileID(): Error opening CRC file to read value");
    else
        logMessage(kLogDebug, "getCRCFromCRCFileForFileID(): no crc file found: %1",
                   file.fileName());
    return 0;
}

int readWholeFile(QByteArray& out, const QString& path)
{
    QFile file(path);
    if (!QFileInfo(path).isFile() || !file.open(QIODevice::ReadOnly))
        return -1;
    QByteArray bytes = file.readAll();
    // readAll() can't report a failure itself, and what it got until then is no whole file.
    if (file.error() != QFileDevice::NoError)
        return -1;
    out = std::move(bytes);
    return 0;
}

int writeBytesToFile(const QByteArray& bytes, const QString& path)
{
    if (bytes.isEmpty())
        return -2;
    QFile file(path);
    if (!file.open(QIODevice::ReadWrite | QIODevice::Truncate))
        return -1;
    return writeAllOrRemove(file, bytes + '\0') ? 0 : -3;
}
