// What the names, platforms and classes of clients say about them.
#pragma once

#include "runtime/db/connection.h"

#include <QVariantMap>

// Whether a machine without an item has reported this name, whatever its case, on another desktop
// platform: kNameOfNewClient or kNameOfEnrolledClient. Else 0, and always for a platform that is no
// desktop.
int dbUserGetPlatformAndNewFlag(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                                quint8 platform);

// The platform code in a `platform` column; 0 for one that is empty or no code.
quint8 platformFromColumn(const QString& column);

// A guess: Windows clients report a MAC address, Macs a serial. Else 0.
quint8 platformFromSerial(const QString& serialOrMac);

// Whether the records of this inventory class are clients of the tree.
bool clientClassNames(const QString& className);
// The same of the main component of an inventory query.
bool buildClientQuery(const QVariantMap& query);
