// What a device says about itself when it logs on, before anybody has decided which client it is.
#pragma once

#include "runtime/ids.h"

#include <QHostAddress>
#include <QString>

struct ClientReport {
    QString name{};
    QString machineId{};
    QString serialOrMac{};
    QHostAddress address{};
    quint64 freeRootSpace = 0; // KiB
    quint64 time = 0;          // seconds since 1970
    quint8 platform = 0;       // platform code
};

// A report of a client, and the row that it is written to.
struct ClientLogon {
    ucgid_t ucgId = 0;
    quint32 row = 0;
    ClientReport report{};
};
