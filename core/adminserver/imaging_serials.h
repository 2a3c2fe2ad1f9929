// The serials and network addresses of all desktop clients, as the inventory has them. A serial
// that has changed there is written into the model, and the consoles are told.
#pragma once

#include "admindb/clients/imaging_data.h"
#include "runtime/snapshot.h"

#include <QObject>

#include <atomic>

class RestrictionManager;

class ImagingSerialsCache : public QObject {
public:
    static ImagingSerialsCache& instance(); // on the main thread

    // Refreshes in the background: at once, and again after a pause of 20 times what the last run
    // took, but at least 20 seconds and at most 5 minutes. Not while `locks` say that the model is
    // being reverted.
    void start(const RestrictionManager& locks);

    // One refresh, on the calling thread and its connection. Does nothing while the model is being
    // changed or exchanged with the client server; after a failure everything is as before.
    void fetchImagingSerials();

    // The model may have other serials than were written: the next refresh writes all that differ.
    void forgetWrittenSerials() { m_isWrittenOutdated = true; }

    // Empty for a client that the inventory doesn't know. Any thread may call.
    ImagingInformation serialInfo(ucgid_t id) const;

private:
    void refresh();

    Snapshot<ImagingInformationById> m_clients;
    std::atomic<bool> m_isWrittenOutdated{false};
};
