// Users and groups of the system database.
#pragma once

#include <QList>
#include <QString>

#include <optional>
#include <sys/types.h>

struct UserAccount {
    QString userName;
    QString fullName = {}; // the account's comment field
    uid_t uid = 0;
    gid_t gid = 0;
    QString homeFolder = {};
};

struct GroupAccount {
    QString name;
    gid_t gid = 0;
};

std::optional<UserAccount> userByName(const QString& name);
std::optional<GroupAccount> groupByName(const QString& name);
// An empty name and 0 when there is no such account.
UserAccount userById(uid_t uid);
GroupAccount groupById(gid_t gid);
uid_t userIdByName(const QString& name);
std::optional<gid_t> groupIdByName(const QString& name);

QList<GroupAccount> allGroups();
QList<UserAccount> listLocalUserAccounts();

// The system's text for the current errno.
QString errnoText();
