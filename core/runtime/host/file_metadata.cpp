#include "runtime/host/file_metadata.h"

#include "runtime/host/accounts.h"
#include "runtime/log.h"

#include <QFile>

#include <acl/libacl.h>
#include <algorithm>
#include <fcntl.h>
#include <memory>
#include <sys/acl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

using Entry = FileAclEntry;

struct AclDeleter {
    void operator()(void* memory) const { acl_free(memory); }
};
using AclHandle = std::unique_ptr<std::remove_pointer_t<acl_t>, AclDeleter>;
using Qualifier = std::unique_ptr<void, AclDeleter>;

// libacl follows symbolic links and knows files by path or by an ordinary descriptor only. A path
// through a descriptor that was opened without following names exactly this file.
class OpenedFile {
public:
    explicit OpenedFile(const QString& path)
        : m_descriptor(open(QFile::encodeName(path).constData(), O_PATH | O_NOFOLLOW | O_CLOEXEC)),
          m_path("/proc/self/fd/" + QByteArray::number(m_descriptor))
    {}
    ~OpenedFile()
    {
        if (m_descriptor >= 0)
            close(m_descriptor);
    }
    OpenedFile(const OpenedFile&) = delete;
    OpenedFile& operator=(const OpenedFile&) = delete;

    // False for a symbolic link as well: links have no access control lists.
    bool readStatus(struct stat& status) const
    {
        return m_descriptor >= 0 && fstat(m_descriptor, &status) == 0 && !S_ISLNK(status.st_mode);
    }
    const char* path() const { return m_path.constData(); }

private:
    int m_descriptor;
    QByteArray m_path;
};

QByteArray rawId(quint32 id)
{
    return {reinterpret_cast<const char*>(&id), sizeof id};
}

bool isNamed(acl_tag_t tag)
{
    return tag == ACL_USER || tag == ACL_GROUP;
}

QList<Entry> readEntries(acl_t list, bool isDirectory, bool isDefaultList)
{
    QList<Entry> entries;
    acl_entry_t source = nullptr;
    for (int found = acl_get_entry(list, ACL_FIRST_ENTRY, &source); found == 1;
         found = acl_get_entry(list, ACL_NEXT_ENTRY, &source)) {
        acl_tag_t tag = ACL_UNDEFINED_TAG;
        acl_permset_t permissions = nullptr;
        if (acl_get_tag_type(source, &tag) != 0 || acl_get_permset(source, &permissions) != 0)
            continue;
        Entry entry;
        entry[Entry::SourcePlatform] = kAclCapturedOnLinux;
        entry[Entry::TagType] = tag;
        entry[Entry::IsFile] = !isDirectory;
        if (isNamed(tag)) {
            const Qualifier qualifier(acl_get_qualifier(source));
            if (!qualifier)
                continue;
            const quint32 id = *static_cast<const quint32*>(qualifier.get());
            const bool isUser = tag == ACL_USER;
            entry[isUser ? Entry::UserId : Entry::GroupId] = qint32(id);
            entry[Entry::IsUser] = isUser;
            entry.name = (isUser ? userById(id).userName : groupById(id).name).toUtf8();
            if (entry.name.isEmpty())
                entry.name = rawId(id);
        }
        entry[Entry::NameLength] = qint32(entry.name.size());
        entry[Entry::Length] = qint32(sizeof entry.words) + entry[Entry::NameLength];
        entry[Entry::Read] = acl_get_perm(permissions, ACL_READ) == 1;
        entry[Entry::Write] = acl_get_perm(permissions, ACL_WRITE) == 1;
        entry[Entry::Execute] = acl_get_perm(permissions, ACL_EXECUTE) == 1;
        entry[Entry::FileInherit] = isDefaultList;
        entry[Entry::DirectoryInherit] = isDefaultList;
        entry[Entry::InheritOnly] = isDefaultList;
        entries.append(entry);
    }
    return entries;
}

// The id that the entry's name has on this machine, else the one it was captured with.
quint32 localId(const Entry& entry, bool isUser)
{
    const quint32 captured = quint32(entry[isUser ? Entry::UserId : Entry::GroupId]);
    // A raw id stands for a missing name; cut at its zero byte it could name somebody.
    if (entry.name.isEmpty() || entry.name.contains('\0'))
        return captured;
    const QString name = QString::fromUtf8(entry.name);
    if (isUser) {
        const auto user = userByName(name);
        return user ? user->uid : captured;
    }
    return groupIdByName(name).value_or(captured);
}

bool addAclEntry(AclHandle& list, const Entry& entry)
{
    const acl_tag_t tag = entry[Entry::TagType];
    acl_t raw = list.release(); // creating an entry may move the list
    acl_entry_t target = nullptr;
    const bool created = acl_create_entry(&raw, &target) == 0;
    list.reset(raw);
    if (!created || acl_set_tag_type(target, tag) != 0)
        return false;
    if (isNamed(tag)) {
        const quint32 id = localId(entry, tag == ACL_USER);
        if (acl_set_qualifier(target, &id) != 0)
            return false;
    }
    acl_permset_t permissions = nullptr;
    if (acl_get_permset(target, &permissions) != 0 || acl_clear_perms(permissions) != 0)
        return false;
    const std::pair<Entry::Word, acl_perm_t> flags[] = {
        {Entry::Read, ACL_READ}, {Entry::Write, ACL_WRITE}, {Entry::Execute, ACL_EXECUTE}};
    for (const auto& [word, permission] : flags) {
        if (entry[word] && acl_add_perm(permissions, permission) != 0)
            return false;
    }
    return acl_set_permset(target, permissions) == 0;
}

bool setAcl(const char* path, acl_type_t type, AclHandle& list)
{
    if (acl_valid(list.get()) != 0) {
        acl_t raw = list.release();
        const bool masked = acl_calc_mask(&raw) == 0;
        list.reset(raw);
        if (!masked || acl_valid(list.get()) != 0)
            return false;
    }
    return acl_set_file(path, type, list.get()) == 0;
}

bool resetAcl(const char* path, const struct stat& status)
{
    const AclHandle list(acl_from_mode(status.st_mode));
    const bool reset = list && acl_set_file(path, ACL_TYPE_ACCESS, list.get()) == 0;
    if (S_ISDIR(status.st_mode))
        acl_delete_def_file(path);
    return reset;
}

} // namespace

void ZTFileMetadata::readStat()
{
    if (m_statLoaded)
        return;
    m_statLoaded = true;
    struct stat status = {};
    if (lstat(path.toUtf8().constData(), &status) != 0)
        return;
    exists = true;
    isDirectory = S_ISDIR(status.st_mode);
    isSymlink = S_ISLNK(status.st_mode);
    size = isDirectory ? 0 : status.st_size;
    changeTime = status.st_ctime;
    modificationTime = status.st_mtime;
    ownerId = status.st_uid;
    groupId = status.st_gid;
    mode = status.st_mode;
}

const FileAcl& ZTFileMetadata::captureAcl()
{
    if (m_aclLoaded)
        return acl;
    m_aclLoaded = true;
    readStat();
    const OpenedFile file(path);
    struct stat status = {};
    if (!file.readStatus(status))
        return acl;

    const AclHandle access(acl_get_file(file.path(), ACL_TYPE_ACCESS));
    const AclHandle inherited(isDirectory ? acl_get_file(file.path(), ACL_TYPE_DEFAULT) : nullptr);
    const bool inherits = inherited && acl_entries(inherited.get()) > 0;
    const bool extended = access && acl_equiv_mode(access.get(), nullptr) != 0;
    if (!inherits && !extended)
        return acl;

    acl.sourcePlatform = kAclCapturedOnLinux;
    acl.owner = rawId(ownerId);
    acl.group = rawId(groupId);
    if (access)
        acl.entries = readEntries(access.get(), isDirectory, false);
    if (inherits)
        acl.entries += readEntries(inherited.get(), isDirectory, true);
    return acl;
}

bool ZTFileMetadata::applyAcl(const FileAcl& list)
{
    const bool applicable =
        std::all_of(list.entries.begin(), list.entries.end(), [](const Entry& entry) {
            return entry[Entry::SourcePlatform] == qint32(kAclCapturedOnLinux) &&
                   entry[Entry::TagType] != 0;
        });
    if (!applicable) {
        logMessage(kLogWarn,
                   "[ZTFileMetadata] not applying ACL to %1: it was not captured on Linux", path);
        return false;
    }
    acl = list;
    m_aclLoaded = true;
    readStat();

    const OpenedFile file(path);
    struct stat status = {};
    if (!file.readStatus(status))
        return false;
    if (acl.isEmpty())
        return resetAcl(file.path(), status);

    AclHandle access(acl_init(int(acl.entries.size())));
    AclHandle inherited(acl_init(int(acl.entries.size())));
    if (!access || !inherited)
        return false;
    const bool isFolder = S_ISDIR(status.st_mode);
    for (const Entry& entry : std::as_const(acl.entries)) {
        if (isFolder && (entry[Entry::FileInherit] || entry[Entry::DirectoryInherit])) {
            if (!addAclEntry(inherited, entry))
                return false;
            if (entry[Entry::InheritOnly])
                continue;
        }
        if (!addAclEntry(access, entry))
            return false;
    }

    const bool accessWritten =
        acl_entries(access.get()) == 0 || setAcl(file.path(), ACL_TYPE_ACCESS, access);
    if (!isFolder)
        return accessWritten;
    const bool inheritedWritten = acl_entries(inherited.get()) == 0
                                      ? acl_delete_def_file(file.path()) == 0
                                      : setAcl(file.path(), ACL_TYPE_DEFAULT, inherited);
    return accessWritten && inheritedWritten;
}
