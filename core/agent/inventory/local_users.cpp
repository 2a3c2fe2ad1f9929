/*
 * Collects accounts from the password file, the accounts service's folder and the login manager,
 * then keeps those that look human and have a local home. The three sources may name the same
 * user, so regularUsers drops repeated ids, and the order in which knownUsers joins them decides
 * which entry stays. Homes are checked against a mount table that is read once for each call.
 */
#include "agent/inventory/local_users.h"

#include "agent/inventory/local_files.h"
#include "agent/inventory/login_sessions.h"
#include "runtime/host/files.h"

#include <QDir>

namespace {

constexpr unsigned kUsualUidMin = 1000;
constexpr uid_t kNobody = 65534;
constexpr char kPasswd[] = "/etc/passwd";

QList<UserAccount> knownUsers()
{
    QList<UserAccount> users = readPasswdFile(kPasswd);
    const QDir accountsService(QStringLiteral("/var/lib/AccountsService/users"));
    // The file names in this folder serve as user names; those that no longer belong to an account
    // are passed over.
    for (const QString& name : accountsService.entryList(QDir::Files, QDir::Unsorted)) {
        if (const auto user = userByName(name))
            users.append(*user);
    }
    for (const uid_t uid : usersWithSessions()) {
        if (const UserAccount user = userById(uid); !user.userName.isEmpty())
            users.append(user);
    }
    return users;
}

} // namespace

unsigned readUidMin(const QString& path)
{
    unsigned lowest = kUsualUidMin;
    for (const QByteArray& line : readFileContents(path).split('\n')) {
        const QByteArrayList words = line.simplified().split(' ');
        // The last such line wins. One whose value isn't a number puts the usual 1000 back, even
        // after a valid line.
        if (words.size() >= 2 && words[0] == "UID_MIN") {
            bool isNumber = false;
            const unsigned number = words[1].toUInt(&isNumber);
            lowest = isNumber ? number : kUsualUidMin;
        }
    }
    return lowest;
}

QList<UserAccount> readPasswdFile(const QString& path)
{
    QList<UserAccount> users;
    for (const QByteArray& line : readFileContents(path).split('\n')) {
        const QByteArrayList fields = line.split(':');
        // An entry has seven fields. Lines that begin with a plus or minus are references to a
        // directory service, not accounts. The test for an empty name also makes sure that line[0]
        // exists.
        if (fields.size() < 7 || fields[0].isEmpty() || QByteArrayView("#+-").contains(line[0]))
            continue;
        bool isNumber = false;
        const uid_t uid = fields[2].toUInt(&isNumber);
        if (isNumber)
            users.append({.userName = QString::fromUtf8(fields[0]),
                          .uid = uid,
                          .homeFolder = QFile::decodeName(fields[5])});
    }
    return users;
}

QSet<QString> passwdUserNames()
{
    QSet<QString> names;
    for (const UserAccount& user : readPasswdFile(kPasswd))
        names.insert(user.userName);
    return names;
}

QList<UserAccount> regularUsers()
{
    const unsigned uidMin = readUidMin(QStringLiteral("/etc/login.defs"));
    const QList<MountEntry> mounts = readMountInfo();
    QList<UserAccount> users;
    QSet<uid_t> seen;
    for (const UserAccount& user : knownUsers()) {
        if (user.uid < uidMin || user.uid == kNobody || user.userName == QLatin1String("nobody") ||
            user.homeFolder.isEmpty() || seen.contains(user.uid))
            continue;
        // Noted before the home is checked, so a later entry with the same id isn't tried when
        // this one's home fails.
        seen.insert(user.uid);
        const auto home = resolveLocalPath(user.homeFolder, mounts);
        // A path can be resolved even if nothing is there; opening it shows that it is a folder.
        // The descriptor closes again at once.
        if (home && openLocalDirectory(*home, mounts))
            users.append(user);
    }
    return users;
}
