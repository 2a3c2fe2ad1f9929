// For root looking into folders that users own. Nothing that they put there may hold it up (a link
// into a network mount whose server is gone, a FIFO, an endless file) or show it what the user
// couldn't read. So the mount table is asked before any path is touched.
//
// Nothing here logs or keeps state. With an empty table, no path is on a network file system.
#pragma once

#include "runtime/host/storage.h"

#include <functional>
#include <sys/types.h>

inline const QString kMountTablePath = QStringLiteral("/proc/self/mountinfo");

// Closes its descriptor; false without one.
class FileDescriptor {
public:
    explicit FileDescriptor(int descriptor = -1) : m_descriptor(descriptor) {}
    FileDescriptor(FileDescriptor&& other) : m_descriptor(other.release()) {}
    FileDescriptor& operator=(FileDescriptor other)
    {
        std::swap(m_descriptor, other.m_descriptor);
        return *this;
    }
    ~FileDescriptor();

    explicit operator bool() const { return m_descriptor >= 0; }
    int get() const { return m_descriptor; }
    int release() { return std::exchange(m_descriptor, -1); }

private:
    int m_descriptor;
};

QList<MountEntry> readMountInfo(const QString& path = kMountTablePath);

// The path without links, whether it exists or not. Nothing when the way leads over a network file
// system or through more than 40 links, or 1024 steps, or is no path at all.
std::optional<QString> resolveLocalPath(const QString& path, const QList<MountEntry>& mounts);
bool isPathOutsideLocalFileSystems(const QString& path, const QString& mountTablePath);
// In /proc, /sys, /dev or on a file system of their kind.
bool isPseudoFileSystemPath(const QString& path, const QList<MountEntry>& mounts);

FileDescriptor openLocalDirectory(const QString& path, const QList<MountEntry>& mounts);

// Files and links whose name passes the test, down to eight folders deep. Hidden names, links to
// folders and other file systems aren't entered.
QStringList findLocalFiles(const QString& folder, const QList<MountEntry>& mounts, qsizetype limit,
                           const std::function<bool(const QByteArray&)>& nameTest,
                           const std::function<bool()>& cancelTest = {});

// Also behind a link. Never a FIFO or a device, whatever is put there meanwhile.
FileDescriptor openRegularFile(const QString& path);
// A regular file, no link to one, that belongs to the user or that everybody may read.
FileDescriptor openOwnedRegularFile(const QString& path, uid_t uid);
// Of at most 1 MiB. When `restricted`, only such a one; else any regular file, also behind a link.
std::optional<QByteArray> readRegularFile(const QString& path, uid_t uid, bool restricted);
