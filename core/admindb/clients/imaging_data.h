// How a machine is recognised before any system runs on it: its serial number and the addresses of
// its network cards, as the inventory knows them.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <QStringList>

#include <map>
#include <unordered_map>
#include <vector>

struct ImagingInformation {
    QString serial;           // of a Mac only
    QStringList macAddresses; // ascending, each once: the one for imaging, and all of a Windows PC

    friend bool operator==(const ImagingInformation&, const ImagingInformation&) = default;
};
using ImagingInformationById = std::unordered_map<ucgid_t, ImagingInformation>;

// Of these desktop clients; of all when there are no ids.
ImagingInformationById imagingInventoryData(const ZT::DatabaseConnectionPtr& connection,
                                            const std::vector<ucgid_t>& ids);

// Writes the serials into the items and their clients' rows. Gives the items that had another one.
std::vector<ucgid_t> dbUpdateSerials(const ZT::DatabaseConnectionPtr& connection,
                                     const std::map<ucgid_t, QString>& serials);
