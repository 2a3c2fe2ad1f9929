// Describes the machine itself: firmware, processor, memory, root file system, operating system and
// the directory user at its console. Scans on the pool.
#pragma once

#include "agent/inventory/inventory_scanner.h"

class SystemInfoScanner : public InventoryScanner {
public:
    explicit SystemInfoScanner(QObject* parent = nullptr)
        : InventoryScanner(&scan, Place::Pool, parent)
    {}

    static ZTIDesktopClient scan();
};
