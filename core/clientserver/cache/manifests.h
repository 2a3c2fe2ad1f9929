// The manifests of the published model: which filesets and restrictions each client and each smart
// group gets. The model update works them out; here they are read once and kept ready to be sent.
// Any thread may call, except for what a cycle calls.
#pragma once

#include "clientserver/cache/cycle.h"
#include "clientserver/cache/imaging.h"
#include "filesets/formats/manifest_blob.h"

#include <QDeadlineTimer>

#include <mutex>
#include <optional>
#include <unordered_set>

namespace gpb_client {
class UserManifestResponse;
}

// Those of one model. Equal manifests are there once, and get their id and name when they are sent.
class Manifests {
public:
    struct Texts {
        TextsById filesetNames;
        TextsById revisionNames;
        TextsById timeslots;
    };
    // Whose manifest is wanted. One that has none gets a default, where that is allowed: what the
    // group for new devices gets if its platform joined this model by itself, else the general one.
    struct Wanted {
        ucgid_t id = 0;
        quint8 platform = 0;
        bool isDefaultAllowed = false;
    };

    Manifests() = default;
    // `clients` are the ids that are neither groups, clones nor defaults. A manifest that lacks a
    // required field is nobody's, and its client gets no other in its place: by a default one it
    // would drop all that it has.
    Manifests(gpb_client::UserManifestResponse&& stored, Texts texts,
              const std::unordered_set<ucgid_t>& clients, bool desktopsJoin);

    bool hasOwnManifest(ucgid_t id) const; // the two defaults are nobody's
    bool isOfClient(ucgid_t id) const;

    // In the compact form; empty when there is none.
    QByteArray getUserManifestBytes(const Wanted& wanted) const;
    // With names and time slots; uninitialised when there is none.
    gpb_client::UserManifest getUserManifest(const Wanted& wanted) const;
    // For its lists alone, since id and name can be another's. Null when there is none; it lives as
    // long as this object.
    const gpb_client::UserManifest* contentFor(const Wanted& wanted) const;

private:
    struct Content;
    struct Entry {
        std::shared_ptr<const Content> content = nullptr; // null: it can't be used
        std::optional<std::string> name = {};             // of a duplicate
        bool isClient = false;
    };

    const Entry* find(const Wanted& wanted) const;

    std::unordered_map<ucgid_t, Entry> m_entries;
    Texts m_texts;
    bool m_desktopsJoin = false;
};

class ManifestCache : public CycleStep {
public:
    static ManifestCache& instance();

    std::shared_ptr<const Manifests> manifests() const { return m_manifests.get(); }
    // The model number, and all manifests for imaging.
    QByteArray getImagingManifests() const;

    // False, and all stays as it is, when what is stored can't be read.
    bool readModel(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle) override;
    void exchange(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle) override;

private:
    Snapshot<Manifests> m_manifests;
    Snapshot<ImagingManifests> m_imaging;
    std::optional<ImagingManifests> m_newImaging; // between the two calls of one cycle

    // The last answer, for the others of a classroom: with a large fleet it takes long to write.
    mutable std::mutex m_sentMutex;
    mutable QByteArray m_sent;
    mutable qint32 m_sentModel = 0;
    mutable QDeadlineTimer m_sentUntil{0};
};
