#include "runtime/host/accounts.h"

#include "runtime/text.h"

#include <QMutex>

#include <cerrno>
#include <cstring>
#include <grp.h>
#include <pwd.h>
#include <vector>

namespace {

UserAccount toAccount(const passwd& entry)
{
    return {QString::fromUtf8(entry.pw_name), QString::fromUtf8(entry.pw_gecos), entry.pw_uid,
            entry.pw_gid, QString::fromLocal8Bit(entry.pw_dir)};
}

GroupAccount toAccount(const group& entry)
{
    return {QString::fromUtf8(entry.gr_name), entry.gr_gid};
}

// Calls one of the re-entrant look-ups with a buffer that grows until the entry fits.
template <typename Entry, typename Key>
auto lookUp(int (*function)(Key, Entry*, char*, size_t, Entry**), Key key)
    -> std::optional<decltype(toAccount(std::declval<Entry>()))>
{
    Entry entry = {};
    Entry* found = nullptr;
    std::vector<char> buffer(1024);
    int error = 0;
    while ((error = function(key, &entry, buffer.data(), buffer.size(), &found)) == ERANGE)
        buffer.resize(buffer.size() * 2);
    if (error != 0 || !found)
        return std::nullopt;
    return toAccount(entry);
}

// The walks through the databases keep one position a process.
QMutex walkMutex;

} // namespace

std::optional<UserAccount> userByName(const QString& name)
{
    const QByteArray bytes = name.toUtf8();
    return lookUp(getpwnam_r, bytes.constData());
}

std::optional<GroupAccount> groupByName(const QString& name)
{
    const QByteArray bytes = name.toUtf8();
    return lookUp(getgrnam_r, bytes.constData());
}

UserAccount userById(uid_t uid)
{
    return lookUp(getpwuid_r, uid).value_or(UserAccount());
}
GroupAccount groupById(gid_t gid)
{
    return lookUp(getgrgid_r, gid).value_or(GroupAccount());
}

uid_t userIdByName(const QString& name)
{
    const auto user = userByName(name);
    return user ? user->uid : 0;
}

std::optional<gid_t> groupIdByName(const QString& name)
{
    const auto group = groupByName(name);
    return group ? std::optional(group->gid) : std::nullopt;
}

QList<GroupAccount> allGroups()
{
    QMutexLocker lock(&walkMutex);
    QList<GroupAccount> groups;
    setgrent();
    while (const group* entry = getgrent())
        groups.append(toAccount(*entry));
    endgrent();
    return groups;
}

QList<UserAccount> listLocalUserAccounts()
{
    QMutexLocker lock(&walkMutex);
    QList<UserAccount> users;
    setpwent();
    while (const passwd* entry = getpwent())
        users.append(toAccount(*entry));
    endpwent();
    return users;
}

QString errnoText()
{
    const int number = errno;
    const char* text = strerrordesc_np(number);
    return text ? QString::fromUtf8(text) : fillText("Unknown error %1", number);
}
