// The end of a file, with the MD5 digest of just that part, for consoles that show log files: they
// may be large, so it is read twice and never held.
#pragma once

#include <QFile>

#include <memory>

struct FileExcerpt {
    std::shared_ptr<QFile> file; // stands at the first of the bytes
    qint64 size = 0;
    QByteArray hash;
};

// At most `limit` bytes. Without a file when there is none that can be read.
FileExcerpt openFileTail(const QString& path, qint64 limit);
