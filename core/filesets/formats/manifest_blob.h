// A device's manifest on its way out: in the compact form that devices read, or as a message with
// its texts filled in.
#pragma once

#include <QByteArray>
#include <QHash>
#include <QString>

namespace gpb_client {
class UserManifest;
}

// The ids under which the manifests are stored for devices that have none of their own: those that
// will join the model by themselves, and all others.
constexpr quint64 kAutoAddManifestId = 101;
constexpr quint64 kDefaultManifestId = 0;

using TextsById = QHash<quint32, QString>;

// The names come from the two maps, never from the message; an unknown id has an empty one.
// `imaging` takes the imaging filesets in place of the ordinary ones; both have the restrictions.
QByteArray buildUserManifest(const gpb_client::UserManifest& manifest,
                             const TextsById& filesetNames, const TextsById& revisionNames,
                             bool imaging);

// The same compact form for another client.
QByteArray withManifestUserId(QByteArray blob, quint64 userId);

// Both leave the imaging filesets alone.
void fillManifestFilesetNames(gpb_client::UserManifest& manifest, const TextsById& filesetNames,
                              const TextsById& revisionNames);
void fillManifestTimeslots(gpb_client::UserManifest& manifest, const TextsById& timeslots);

QString userManifestResponseCacheKey();
