// The manifests of the clients that are to get an image, each with what its machine is recognised
// by before any system runs on it. An imaging server fetches all of them at once.
#pragma once

#include "admindb/clients/imaging_data.h"
#include "filesets/formats/manifest_blob.h"

class ImagingManifests {
public:
    // Does nothing for a manifest without imaging filesets.
    void add(const gpb_client::UserManifest& manifest, const TextsById& filesetNames,
             const TextsById& revisionNames);

    // Serials and addresses: those that the clients were entered with, and those that the inventory
    // has now, in place of what it had before. No serial that many machines report: another one
    // that is taken for this client loses all that it has.
    void addRecordedHardware(const ZT::DatabaseConnectionPtr& connection);
    void getImagingInformationFromInventory(const ZT::DatabaseConnectionPtr& connection);

    // Asks the server's cache which clients are locked.
    QByteArray toBytes(qint32 modelNumber) const;

private:
    struct Client {
        QByteArray manifest; // in the compact form, which holds none of the following
        QString name;
        QString serial;
        QStringList macAddresses;
        ImagingInformation inInventory{};
    };

    std::map<ucgid_t, Client> m_clients;
};
