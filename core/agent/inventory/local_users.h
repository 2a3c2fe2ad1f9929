// The people who use this machine. Any thread may ask; what can't be read counts as empty.
#pragma once

#include "runtime/host/accounts.h"

#include <QSet>

// The lowest id of an account that isn't the system's; 1000 unless the file sets another.
unsigned readUidMin(const QString& path);

// Name, id and home folder of what the file itself lists: no directory is asked.
QList<UserAccount> readPasswdFile(const QString& path);
QSet<QString> passwdUserNames();

// Human users whose home is a folder on this machine, each once: the local ones, then those of a
// directory who have signed in here.
QList<UserAccount> regularUsers();
