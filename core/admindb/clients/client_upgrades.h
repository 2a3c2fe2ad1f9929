// What the web application knows about upgrading the client software on desktops.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <unordered_map>

struct ClientPackage { // all empty when there is none
    QString clientVersion;
    QString clientRevision;
    QString upgraderVersion;
};

struct ClientUpgradeInfo {
    int scheduled_for_upgrade = 0;
    ClientPackage publicPackage;
    ClientPackage customPackage;
    ClientPackage betaPackage;
    int upgrade_status = 0;
    int upgrade_failure_count = 0;
    bool archived = false; // or removed from the model
};

using ClientUpgrades = std::unordered_map<ucgid_t, ClientUpgradeInfo>;

ClientUpgrades dbClientUpgradeInfo(const ZT::DatabaseConnectionPtr& connection);
