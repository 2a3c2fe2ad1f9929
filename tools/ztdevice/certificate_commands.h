// `ztdevice enrol` and `ztdevice probe`. Each reads its own command line, which begins with its
// name, and gives the program's exit code.
#pragma once

#include <QStringList>

int enrolCommand(const QStringList& arguments);
int probeCommand(const QStringList& arguments);
