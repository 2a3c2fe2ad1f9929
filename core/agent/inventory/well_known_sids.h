// The accounts and groups that every Windows knows, by their security identifier.
#pragma once

#include <QString>

struct WellKnownSid {
    bool isAccount = false; // else a group
    qint32 id = 0;          // the number that stands for it here
    QString name = {};      // null for an identifier that isn't known
};

WellKnownSid wellKnownSidInfo(const QString& sid);
