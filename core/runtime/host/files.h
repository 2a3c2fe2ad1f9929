// Small operations on files that Qt has no single call for.
#pragma once

#include <QByteArray>
#include <QFile>
#include <QSet>
#include <QString>

// The whole file; empty when it can't be opened. `exists` tells a missing file from an empty one.
QByteArray readFileContents(const QString& path, bool* exists = nullptr);

// Lower-case hexadecimal; null when the file can't be read to its end.
QString fileMd5Hex(const QString& path);

// Replaces `to`. Across file systems the copy is made beside the target and renamed over it, so
// that a failure leaves both files as they were.
[[nodiscard]] bool moveFile(const QString& from, const QString& to);

// Deletes a file, a link (not what it points to) or a folder with all it holds. Names that end in
// "_deleted" stay, and so do the folders around them. With `removableStorageOnly`, folders on any
// other storage stay too. False when something is left or the path doesn't exist.
[[nodiscard]] bool removePathRecursively(const QString& path, bool removableStorageOnly);

// Empty when there is no symbolic link at the path.
QString readSymlinkTarget(const QString& path);

// Whether the folder can be listed or the file opened.
bool isReadablePath(const QString& path);

// Adds the path in its shortest form, as UTF-8; an empty path adds nothing.
void insertCleanPath(QSet<QByteArray>& paths, const QString& path);

// For readers whose callers expect an exception: a std::runtime_error that names the step and the
// device's own reason.
[[noreturn]] void throwIoError(const QByteArray& step, const QIODevice& device);

// Reads a text file with every control character but tab, line feed and carriage return turned into
// "?": XML readers refuse the others.
class SkipInvalidCharFile : public QFile {
public:
    using QFile::QFile;

protected:
    qint64 readData(char* data, qint64 maxSize) override;
    qint64 readLineData(char* data, qint64 maxSize) override;
};
