// Which desktop client a name, a serial or a machine id means. These read what the clients have
// reported themselves; names compare whatever their case, and lists are in the order of the rows.
#pragma once

#include "runtime/db/connection.h"

#include <QStringList>
#include <QVariantMap>

#include <utility>

// Of the oldest row with this name; empty without one.
QString dbUserGetUniqueMachineId(const ZT::DatabaseConnectionPtr& connection, const QString& name);

// The row of a client that is part of the model; 0 without one. An empty machine id asks for a row
// that has none, an empty serial for any.
quint32 dbUserFindByNameAndMachineId(const ZT::DatabaseConnectionPtr& connection,
                                     const QString& name, const QString& machineId,
                                     const QString& serial);

QStringList dbUserGetSerialByNameAndMachineId(const ZT::DatabaseConnectionPtr& connection,
                                              const QString& name, const QString& machineId);
QStringList dbUserNamesByMachineId(const ZT::DatabaseConnectionPtr& connection,
                                   const QString& machineId);

using TextPairs = QList<std::pair<QString, QString>>;
TextPairs dbUserGetSerialAndMachineIdByName(const ZT::DatabaseConnectionPtr& connection,
                                            const QString& name);
TextPairs dbUserGetNameAndMachineIdBySerial(const ZT::DatabaseConnectionPtr& connection,
                                            const QString& serial);

// Whether a machine on another desktop platform has reported this name: kNameOfNewClient or
// kNameOfEnrolledClient. Else 0, and always for a platform that is no desktop.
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
