// What the server needs to know of a configuration profile: the values of its property list.
#pragma once

#include "filesets/formats/plist.h"

#include <QStringList>

QString getPayloadIdentifier(const QVariantMap& profile);
QString getPayloadDisplayName(const QVariantMap& profile);
QString getPayloadDescription(const QVariantMap& profile);
QString getPayloadScope(const QVariantMap& profile);

bool hasCommandPolicyPayload(const QVariantMap& profile);
bool hasExtensibleSsoPayload(const QVariantMap& profile);

// Of the first payload of the type. Without such a payload: false, and `out` is untouched.
bool findPayloadValueByType(const QVariantMap& profile, const QString& type, const QString& key,
                            QString& out);
bool getVpnUuid(const QVariantMap& profile, QString& out);
bool getContentFilterUuid(const QVariantMap& profile, QString& out);
bool getDnsProxyUuid(const QVariantMap& profile, QString& out);
bool getRelayUuid(const QVariantMap& profile, QString& out);
// Passes over payloads of the type that have no name.
bool getFileVaultConfigurationName(const QVariantMap& profile, QString& out);

const QStringList& accountPayloadTypes();
// Appends what `uuids` doesn't hold yet. True when there is an account, with a VPN or without.
bool collectAccountVpnUuids(const QVariantMap& profile, QStringList& uuids);
