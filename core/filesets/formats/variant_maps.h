// Records that travel as plain variant maps, and variants as a log shows them.
#pragma once

#include <QList>
#include <QVariantMap>

// A list of any kind. Texts and bytes are none, though QVariant::toList would take them apart.
bool isList(const QVariant& value);
QVariantList elementsOf(const QVariant& value); // none unless it is a list

// How to reach a directory server. Such a map holds the password: never log it.
void setDirectoryServerHostname(QVariantMap& settings, const QString& hostname);
void setDirectoryServerPort(QVariantMap& settings, quint16 port);
void setDirectoryServerBaseDn(QVariantMap& settings, const QString& baseDn);
void setDirectoryServerUsername(QVariantMap& settings, const QString& username);
void setDirectoryServerPassword(QVariantMap& settings, const QString& password);
void setDirectoryServerType(QVariantMap& settings, int type);
void setDirectoryServerProtocol(QVariantMap& settings, int protocol);
void setDirectoryServerCertCheck(QVariantMap& settings, int check);
void setDirectoryServerSafety(QVariantMap& settings, uint safety);
void setDirectoryServerKeepRemoved(QVariantMap& settings, uint keepRemoved);

// 0 without the key.
uint directoryServerPort(const QVariantMap& settings);
int directoryServerType(const QVariantMap& settings);
int directoryServerProtocol(const QVariantMap& settings);
int directoryServerCertCheck(const QVariantMap& settings);

// The filesets of an imaging association's record, in stored order.
QList<quint32> imagingFilesetIds(const QVariantMap& association);
void setImagingFilesetIds(QVariantMap& association, const QList<quint32>& ids);

// "{[a]: 1,\n [b]: x}" for a map, "1, 2" for a list.
QString variantLogText(const QVariant& value);
QString variantMapLogText(const QVariantMap& map);
