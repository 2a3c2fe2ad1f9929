/*
 * Finds, opens and reads local files in folders whose owners may change them at any moment. Paths
 * are first resolved as text against the mount table, then the folder is opened again from the
 * root, one name at a time, without following links. Searching and reading work on the descriptors
 * gained that way, so what was checked is also what is used. Failures come back as a closed
 * descriptor, an empty list or no value.
 */
#include "agent/inventory/local_files.h"

#include "runtime/host/files.h"

#include <QDir>

#include <climits>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr int kMaxLinks = 40;
constexpr int kMaxSteps = 1024; // forty links can hold 80,000
constexpr int kMaxDepth = 8;
constexpr qsizetype kMaxFileSize = 1024 * 1024;

constexpr const char* kPseudoRoots[] = {"/proc/", "/sys/", "/dev/"};
constexpr const char* kPseudoTypes[] = {
    "proc",   "sysfs",   "devtmpfs", "devpts", "debugfs",  "tracefs",     "securityfs", "configfs",
    "cgroup", "cgroup2", "bpf",      "pstore", "efivarfs", "binfmt_misc", "fusectl",    "mqueue"};

QStringList partsOf(const QString& path)
{
    return path.split(u'/', Qt::SkipEmptyParts);
}

// The kernel writes a blank as "\040".
QString unescapeMountPoint(const QByteArray& field)
{
    QByteArray bytes;
    for (qsizetype i = 0; i < field.size(); ++i) {
        bool isEscape = false;
        // Three octal digits must follow the backslash: \040 is 32, a blank. If they aren't a
        // number, the backslash is kept as it stands.
        const int code =
            field[i] == '\\' && i + 3 < field.size() ? field.mid(i + 1, 3).toInt(&isEscape, 8) : 0;
        bytes += isEscape ? char(code) : field[i];
        if (isEscape)
            i += 3;
    }
    return QFile::decodeName(bytes);
}

// All zero, which is no kind of file, when there is none.
struct stat statusAt(int folder, const char* name, int flags)
{
    struct stat status = {};
    fstatat(folder, name, &status, flags);
    return status;
}

struct stat statusOf(const FileDescriptor& file)
{
    // An empty name with this flag asks about the open file itself, not about whatever its path
    // leads to by now.
    return statusAt(file.get(), "", AT_EMPTY_PATH);
}

FileDescriptor openSubfolder(int folder, const QByteArray& name, const QList<MountEntry>& mounts)
{
    // The table is asked first, because opening a folder on a network mount could already hang.
    // O_NOFOLLOW then refuses a link that has been put in the folder's place.
    if (!mounts.isEmpty() && isNetworkFileSystemAt(folder, name, mounts))
        return FileDescriptor();
    return FileDescriptor(openat(folder, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

// Holds references to the arguments of findLocalFiles and so must not outlive that call. The
// device is that of the start folder.
struct Search {
    const QList<MountEntry>& mounts;
    const qsizetype limit;
    const std::function<bool(const QByteArray&)>& nameTest;
    const std::function<bool()>& cancelTest;
    const dev_t device;
    QStringList found = {};

    void walk(FileDescriptor descriptor, const QString& path, int depth)
    {
        // On success the listing owns the descriptor and closes it, hence the release below. On
        // failure the descriptor still belongs to its object, which closes it.
        const std::unique_ptr<DIR, int (*)(DIR*)> listing(fdopendir(descriptor.get()), closedir);
        if (!listing)
            return;
        const int folder = descriptor.release();
        while (const dirent* entry = readdir(listing.get())) {
            // Asked before each entry and on every level, so a full list or a cancel ends the
            // whole walk with what has been found.
            if (found.size() >= limit || (cancelTest && cancelTest()))
                return;
            const QByteArray name = entry->d_name;
            if (name.startsWith('.'))
                continue;
            int type = entry->d_type;
            // Some file systems don't tell the kind in the listing. Asking for it touches the
            // entry, which is why a network mount is ruled out before.
            if (type == DT_UNKNOWN && !isNetworkFileSystemAt(folder, name, mounts))
                type = IFTODT(statusAt(folder, name, AT_SYMLINK_NOFOLLOW).st_mode);
            // The start folder has depth 0, so folders of the eighth level are still read, but
            // none below them.
            if (type == DT_DIR && depth < kMaxDepth) {
                FileDescriptor below = openSubfolder(folder, name, mounts);
                // Another device number means that something else is mounted here.
                if (below && statusOf(below).st_dev == device)
                    walk(std::move(below), path + u'/' + QFile::decodeName(name), depth + 1);
            } else if ((type == DT_REG || type == DT_LNK) && nameTest(name)) {
                found.append(path + u'/' + QFile::decodeName(name));
            }
        }
    }
};

// Opening a device can do harm by itself, so the kind is asked before, and again afterwards.
FileDescriptor openRegularFileAt(int folder, const QByteArray& name, bool followLink)
{
    if (!S_ISREG(statusAt(folder, name, followLink ? 0 : AT_SYMLINK_NOFOLLOW).st_mode))
        return FileDescriptor();
    // Should a FIFO have taken the file's place since the check, O_NONBLOCK keeps the open from
    // waiting for a writer, and the second check then turns it away.
    FileDescriptor file(
        openat(folder, name, O_RDONLY | O_NONBLOCK | O_CLOEXEC | (followLink ? 0 : O_NOFOLLOW)));
    return file && S_ISREG(statusOf(file).st_mode) ? std::move(file) : FileDescriptor();
}

} // namespace

FileDescriptor::~FileDescriptor()
{
    if (m_descriptor >= 0)
        close(m_descriptor);
}

QList<MountEntry> readMountInfo(const QString& path)
{
    QList<MountEntry> mounts;
    for (const QByteArray& line : readFileContents(path).split('\n')) {
        QByteArrayList fields = line.split(' ');
        fields.removeAll(QByteArray());
        // The number of optional fields before the dash varies, so the type is found from the dash
        // and not by a fixed index. In "29 1 8:2 / /home rw - ext4 ..." the mount point is field
        // 4, the dash field 6 and the type field 7.
        const qsizetype dash = fields.indexOf("-");
        if (fields.size() > 4 && dash >= 0 && dash + 1 < fields.size())
            mounts.append({unescapeMountPoint(fields[4]), QString::fromUtf8(fields[dash + 1])});
    }
    return mounts;
}

std::optional<QString> resolveLocalPath(const QString& path, const QList<MountEntry>& mounts)
{
    // The kernel would stop at a zero byte, at a place that the mount table wasn't asked about.
    if (path.size() > PATH_MAX || path.contains(QChar::Null))
        return std::nullopt;
    QStringList pending = partsOf(path);
    QString resolved;
    // Parts move from pending to resolved one by one, and a link's target goes back in front of
    // what is pending. For /home/a/link/x, where link leads to ../b, resolved is /home/a when the
    // link is met; pending becomes .., b, x, and the result is /home/b/x.
    for (int links = 0, steps = 0; !pending.isEmpty();) {
        if (++steps > kMaxSteps)
            return std::nullopt;
        const QString part = pending.takeFirst();
        if (part == u".")
            continue;
        if (part == u"..") {
            // At the root there is no slash to find; the -1 then truncates to an empty text, so
            // ".." stays at the root.
            resolved.truncate(resolved.lastIndexOf(u'/'));
            continue;
        }
        const QString candidate = resolved + u'/' + part;
        // Must come before the link is read, since even that would touch a network mount.
        if (candidate.size() > PATH_MAX || isNetworkFileSystemPath(candidate, mounts))
            return std::nullopt;
        const QString target = readSymlinkTarget(candidate);
        if (target.isEmpty()) {
            resolved = candidate;
            continue;
        }
        if (++links > kMaxLinks)
            return std::nullopt;
        // A relative target goes on from the folder that holds the link, as the link's own name
        // was not added to resolved.
        if (target.startsWith(u'/'))
            resolved.clear();
        pending = partsOf(target) + pending;
    }
    // Nothing is left for the root itself, which hasn't been looked up in the mount table yet; the
    // last check does so.
    if (resolved.isEmpty())
        resolved = u'/';
    return isNetworkFileSystemPath(resolved, mounts) ? std::nullopt : std::optional(resolved);
}

bool isPathOutsideLocalFileSystems(const QString& path, const QString& mountTablePath)
{
    return !resolveLocalPath(path, readMountInfo(mountTablePath));
}

bool isPseudoFileSystemPath(const QString& path, const QList<MountEntry>& mounts)
{
    // The added slash lets /proc itself match "/proc/", while /process doesn't.
    const QString folder = QDir::cleanPath(path) + u'/';
    const QString type = findMountPointForPath(path, mounts).value_or(MountEntry()).fileSystemType;
    return std::ranges::any_of(
               kPseudoRoots,
               [&](const char* root) { return folder.startsWith(QLatin1String(root)); }) ||
           std::ranges::any_of(kPseudoTypes,
                               [&](const char* pseudo) { return type == QLatin1String(pseudo); });
}

// The kernel never follows a link here: it might not lead where it did a moment ago, or where its
// text, read as UTF-8, seems to.
FileDescriptor openLocalDirectory(const QString& path, const QList<MountEntry>& mounts)
{
    // A relative path is refused, as the names are opened from the root.
    const auto resolved =
        path.startsWith(u'/') ? resolveLocalPath(QDir::cleanPath(path), mounts) : std::nullopt;
    if (!resolved)
        return FileDescriptor();
    FileDescriptor folder(open("/", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    for (const QString& part : partsOf(*resolved)) {
        // Once a step has failed, the descriptor stays closed and the remaining names are skipped.
        if (folder)
            folder = openSubfolder(folder.get(), QFile::encodeName(part), mounts);
    }
    return folder;
}

QStringList findLocalFiles(const QString& folder, const QList<MountEntry>& mounts, qsizetype limit,
                           const std::function<bool(const QByteArray&)>& nameTest,
                           const std::function<bool()>& cancelTest)
{
    FileDescriptor start = openLocalDirectory(folder, mounts);
    if (!start)
        return {};
    Search search{mounts, limit, nameTest, cancelTest, statusOf(start).st_dev};
    // The paths found begin with the folder as the caller named it, not with its resolved form.
    search.walk(std::move(start), QDir::cleanPath(folder), 0);
    return search.found;
}

FileDescriptor openRegularFile(const QString& path)
{
    return openRegularFileAt(AT_FDCWD, QFile::encodeName(path), true);
}

FileDescriptor openOwnedRegularFile(const QString& path, uid_t uid)
{
    // Without a slash the folder part is empty, and openLocalDirectory refuses it.
    const qsizetype name = path.lastIndexOf(u'/') + 1;
    const FileDescriptor folder = openLocalDirectory(path.left(name), {});
    if (!folder)
        return FileDescriptor();
    FileDescriptor file = openRegularFileAt(folder.get(), QFile::encodeName(path.mid(name)), false);
    // Owner and mode are taken from the open file, so swapping the name afterwards changes
    // nothing.
    const struct stat status = statusOf(file);
    return status.st_uid == uid || (status.st_mode & S_IROTH) ? std::move(file) : FileDescriptor();
}

std::optional<QByteArray> readRegularFile(const QString& path, uid_t uid, bool restricted)
{
    const FileDescriptor file =
        restricted ? openOwnedRegularFile(path, uid) : openRegularFile(path);
    QByteArray content;
    char chunk[16384];
    // A file of exactly 1 MiB passes, because one more read finds its end. A longer one leaves the
    // loop and gives no value, not a shortened one. An empty file gives an empty array, which
    // differs from a failure.
    while (file && content.size() <= kMaxFileSize) {
        const ssize_t size = read(file.get(), chunk, sizeof chunk);
        if (size == 0)
            return content;
        if (size > 0)
            content.append(chunk, size);
        else if (errno != EINTR)
            break;
    }
    return std::nullopt;
}
