#include "runtime/host/storage.h"

#include "runtime/host/files.h"
#include "runtime/text.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QStorageInfo>

#include <algorithm>
#include <array>
#include <sys/statvfs.h>
#include <unistd.h>

namespace {

using Word = QLatin1StringView;

constexpr std::array kNetworkTypes{Word("nfs"),
                                   Word("nfs4"),
                                   Word("cifs"),
                                   Word("smb3"),
                                   Word("smbfs"),
                                   Word("ncpfs"),
                                   Word("afs"),
                                   Word("ceph"),
                                   Word("glusterfs"),
                                   Word("9p"),
                                   Word("davfs"),
                                   Word("fuse.sshfs"),
                                   Word("fuse.glusterfs"),
                                   Word("fuse.davfs2"),
                                   Word("fuse.rclone"),
                                   Word("fuse.s3fs"),
                                   Word("autofs")};

// Wider than the list above: whatever other machines may change as well.
constexpr std::array kSharedTypePrefixes{Word("nfs"), Word("smb"), Word("fuse.")};
constexpr std::array kSharedTypes{Word("cifs"),     Word("fuse"),      Word("davfs"),  Word("9p"),
                                  Word("virtiofs"), Word("vboxsf"),    Word("prl_fs"), Word("afs"),
                                  Word("ceph"),     Word("glusterfs"), Word("lustre"), Word("gfs2"),
                                  Word("ocfs2"),    Word("autofs")};
// File systems without a device below /dev that are still of this machine alone.
constexpr std::array kLocalTypes{Word("zfs"), Word("tmpfs"), Word("ramfs"), Word("overlay"),
                                 Word("ecryptfs")};
constexpr Word kBlockDevices("/sys/class/block/");

template <typename Words>
bool holds(const Words& words, const QString& text)
{
    return std::find(words.begin(), words.end(), text) != words.end();
}

QByteArray readAttribute(const QString& path)
{
    return readFileContents(path).trimmed();
}

bool isRemovableBlockDevice(const QString& name)
{
    const QString node = QFileInfo(kBlockDevices + name).canonicalFilePath();
    if (node.isEmpty())
        return false;
    if (node.contains(QLatin1String("/usb")))
        return true;
    const QString disk =
        QFile::exists(node + QLatin1String("/partition")) ? QFileInfo(node).path() : node;
    if (readAttribute(disk + QLatin1String("/removable")) == "1")
        return true;
    const QByteArray type = readAttribute(disk + QLatin1String("/device/type"));
    if (type == "SD" || type == "SDcombo")
        return true;
    // An encrypted or logical volume is as removable as the disks below it.
    const QStringList parts =
        QDir(node + QLatin1String("/slaves")).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
    return std::any_of(parts.begin(), parts.end(), isRemovableBlockDevice);
}

bool isOnRemovableDevice(const QStorageInfo& volume)
{
    const QString root = volume.rootPath();
    if (root.startsWith(QLatin1String("/media/")) || root.startsWith(QLatin1String("/run/media/")))
        return true;
    const QString device = QFile::decodeName(volume.device());
    if (!device.startsWith(QLatin1String("/dev/")))
        return false;
    const QString real = QFileInfo(device).canonicalFilePath();
    const QString name = QFileInfo(real.isEmpty() ? device : real).fileName();
    return !name.isEmpty() && isRemovableBlockDevice(name);
}

bool isShared(const QString& type)
{
    return holds(kSharedTypes, type) ||
           std::any_of(kSharedTypePrefixes.begin(), kSharedTypePrefixes.end(),
                       [&type](Word prefix) { return type.startsWith(prefix); });
}

} // namespace

std::optional<MountEntry> findMountPointForPath(const QString& path,
                                                const QList<MountEntry>& mounts)
{
    const QString clean = QDir::cleanPath(path);
    const MountEntry* best = nullptr;
    for (const MountEntry& mount : mounts) {
        const QString& point = mount.mountPoint;
        const bool holdsPath = point == QLatin1String("/") || point == clean ||
                               clean.startsWith(point + QLatin1Char('/'));
        if (holdsPath && (!best || point.size() >= best->mountPoint.size()))
            best = &mount;
    }
    return best ? std::optional(*best) : std::nullopt;
}

QString pathOfFileDescriptor(int descriptor)
{
    const QString path = readSymlinkTarget(fillText("/proc/self/fd/%1", descriptor));
    return path.startsWith(QLatin1Char('/')) ? path : QString();
}

bool isNetworkFileSystemType(const QString& type)
{
    return holds(kNetworkTypes, type);
}

bool isNetworkFileSystemPath(const QString& path, const QList<MountEntry>& mounts)
{
    const auto mount = findMountPointForPath(path, mounts);
    return mount && isNetworkFileSystemType(mount->fileSystemType);
}

bool isNetworkFileSystemAt(int folderDescriptor, const QByteArray& name,
                           const QList<MountEntry>& mounts)
{
    const QString folder = pathOfFileDescriptor(folderDescriptor);
    return folder.isEmpty() ||
           isNetworkFileSystemPath(folder + QLatin1Char('/') + QFile::decodeName(name), mounts);
}

bool isLocalFixedStorage(const QString& path)
{
    const QStorageInfo volume(path);
    const QString type = QString::fromLatin1(volume.fileSystemType());
    if (!volume.isValid() || !volume.isReady() || isShared(type) || isOnRemovableDevice(volume))
        return false;
    return volume.device().startsWith("/dev/") || holds(kLocalTypes, type);
}

bool isRemovableStorage(const QString& path)
{
    const QStorageInfo volume(path);
    return volume.isValid() && volume.isReady() && isOnRemovableDevice(volume);
}

quint64 availableDiskSpace(const QString& path)
{
    struct statvfs status = {};
    if (statvfs(QFile::encodeName(path).constData(), &status) != 0)
        return 0;
    return quint64(status.f_frsize) * status.f_bavail;
}

DiskSpace rootDiskSpace()
{
    return diskSpaceOf(QStringLiteral("/"));
}

DiskSpace diskSpaceOf(const QString& folder)
{
    struct statvfs status = {};
    if (statvfs(QFile::encodeName(folder), &status) != 0)
        return {};
    return {quint64(status.f_frsize) * status.f_blocks, quint64(status.f_frsize) * status.f_bavail};
}
