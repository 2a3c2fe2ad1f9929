// Who is signed in, as the login manager knows it. Without one, nobody is.
#pragma once

#include <QStringList>

#include <sys/types.h>

// The user of the active graphical session at the machine's own screen; empty for a local account.
QString consoleDirectoryUser();
// One name a graphical session; empty where its user can't be found out.
QStringList graphicalSessionUsers();
QList<uid_t> usersWithSessions();

QString userFromEnvironment();
