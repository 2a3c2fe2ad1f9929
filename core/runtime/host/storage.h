// What kind of storage a path lies on, and how much room is left there.
#pragma once

#include <QList>
#include <QString>

#include <optional>
#include <utility>

struct MountEntry {
    QString mountPoint;
    QString fileSystemType;
};

// The entry with the longest mount point that holds the path; of equal ones the later, which hides
// the earlier.
std::optional<MountEntry> findMountPointForPath(const QString& path,
                                                const QList<MountEntry>& mounts);

// The absolute path that the descriptor was opened with; empty when it has none (a socket, a pipe).
QString pathOfFileDescriptor(int descriptor);

bool isNetworkFileSystemType(const QString& type);
// A path below no mount point isn't on a network file system.
bool isNetworkFileSystemPath(const QString& path, const QList<MountEntry>& mounts);
// For an entry of an open folder; true as well when the folder's path can't be found out.
bool isNetworkFileSystemAt(int folderDescriptor, const QByteArray& name,
                           const QList<MountEntry>& mounts);

// Neither removable nor reached over a network.
bool isLocalFixedStorage(const QString& path);
bool isRemovableStorage(const QString& path);

// Bytes that a user without privileges may still write; 0 when unknown.
quint64 availableDiskSpace(const QString& path);

struct DiskSpace {
    quint64 total = 0;
    quint64 available = 0;
};
DiskSpace diskSpaceOf(const QString& folder); // zeros when unknown
DiskSpace rootDiskSpace();
inline quint64 availableRootDiskSpace()
{
    return rootDiskSpace().available;
}
