#include "adminserver/file_excerpt.h"

#include <QCryptographicHash>
#include <QFileInfo>

FileExcerpt openFileTail(const QString& path, qint64 limit)
{
    constexpr qint64 kPieceSize = 256 << 10;
    const auto file = std::make_shared<QFile>(path);
    if (!QFileInfo(path).isFile() || !file->open(QIODevice::ReadOnly))
        return {};
    const qint64 end = file->size(); // it may grow meanwhile
    const qint64 size = std::min(limit, end);
    bool isRead = file->seek(end - size);
    QCryptographicHash hash(QCryptographicHash::Md5);
    for (qint64 left = size; isRead && left > 0;) {
        const QByteArray piece = file->read(std::min(left, kPieceSize));
        isRead = !piece.isEmpty();
        hash.addData(piece);
        left -= piece.size();
    }
    if (!isRead || !file->seek(end - size))
        return {};
    return {file, size, hash.result()};
}
