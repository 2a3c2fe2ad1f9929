#include "adminserver/file_excerpt.h"

#include <QCryptographicHash>
#include <QFile>

namespace {

gpb_server::PartialFileData readPartialFile(const QString& path, qint64 limit, bool fromEnd)
{
    QByteArray data;
    QFile file(path);
    if (limit >= 0 && file.open(QIODevice::ReadOnly)) {
        const qint64 size = file.size();
        const qint64 length = limit == 0 ? size : std::min(limit, size);
        if (!fromEnd || file.seek(size - length))
            data = file.read(length);
    }
    gpb_server::PartialFileData excerpt;
    excerpt.set_data(data.toStdString());
    excerpt.set_hash(QCryptographicHash::hash(data, QCryptographicHash::Md5).toStdString());
    return excerpt;
}

} // namespace

gpb_server::PartialFileData readFileHead(const QString& path, qint64 limit)
{
    return readPartialFile(path, limit, false);
}

gpb_server::PartialFileData readFileTail(const QString& path, qint64 limit)
{
    return readPartialFile(path, limit, true);
}
