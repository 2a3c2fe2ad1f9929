// How a device treats a fileset's file that it already has, in the words of the audit.
#pragma once

#include <QString>

QString fileVerificationModeName(quint32 mode); // "?" for an unknown one
QString fileOverwriteModeName(quint32 flag);    // empty for an unknown one
