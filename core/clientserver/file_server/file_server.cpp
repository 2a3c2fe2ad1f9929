/*
 * Takes each download from the worker pool and hands it to the function that answers it. The setup
 * call registers that handler and adds a step to the database cache's cycle that empties the file
 * map. Two short answers come straight from caches, with the bandwidth limit lifted, and are
 * reported with their outcome. The others are counted and then chosen by request type, with a
 * single file as the fallback.
 */
#include "clientserver/file_server/file_server.h"

#include "clientserver/cache/manifests.h"
#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "clientserver/dispatch.h"
#include "clientserver/file_server/file_map.h"
#include "clientserver/file_server/transfer.h"
#include "runtime/log.h"
#include "runtime/text/text_forms.h"

namespace {

constexpr int kDownloadsPerLogLine = 500;

// Raised by several worker threads at once, hence atomic.
std::atomic<quint32> takenDownloads{0};

class FileMapReset : public CycleStep {
    bool readModel(const ZT::DatabaseConnectionPtr&, Cycle&) override
    {
        clearFileMap();
        return true;
    }
};

// These two tell whether the peer has taken all. The connection ends either way.

bool sendImagingManifests(Transfer& transfer)
{
    const QByteArray bytes = ManifestCache::instance().getImagingManifests();
    BoosterReply header = transfer.header();
    header.setSize(quint64(bytes.size()));
    transfer.socket.setBandwidthLimit(0); // which is for files
    // The body is written only if the header went out, and the result is true only if both did.
    return transfer.write(header) && transfer.write(bytes);
}

bool sendKioskCategories(Transfer& transfer)
{
    transfer.socket.setBandwidthLimit(0);
    return transfer.write(ServerDBCache::instance().getKioskCategories());
}

} // namespace

void serveDownloads()
{
    // Static, because the cache is given a reference to it and the step has to outlive this call.
    static FileMapReset reset;
    ServerDBCache::instance().addStep(reset);
    WorkerThreadPool::setRequestHandler(workerThreadProcessRequest);
}

void workerThreadProcessRequest(ServerWorkItemNetwork& item)
{
    if (!item.socket) {
        logMessage(kLogFatal, "%1 was called without a valid socket.", __func__);
        return;
    }
    logMessage(kLogTrace, "[%1]:  request %2 socket %3 descriptor %4", __func__,
               fourCharCodeToString(item.requestType), item.socket->socketId(),
               item.socket->socketDescriptor());
    // Set before any branch, so each kind of download starts with the configured limit, and the
    // two answers from caches take it off again.
    item.socket->setBandwidthLimit(int(gPrefs()->bandwidthlimit()));
    Transfer transfer(item);
    if (item.requestType == BR_GET_KIOSK_CATEGORY_LIST)
        return countWorkerAnswer(item.requestType, sendKioskCategories(transfer));
    // This request is known by its fork, not its type, so it has to be caught before the switch,
    // whose default would look for a file of that name.
    if (item.fork == kREQUEST_IMAGING_MANIFEST)
        return countWorkerAnswer(item.requestType, sendImagingManifests(transfer));
    // The increment returns the new value, so just one thread sees 500, one sees 1000, and no log
    // line is doubled. The two answers above have returned by now and aren't counted.
    if (const quint32 count = ++takenDownloads; count % kDownloadsPerLogLine == 0)
        logMessage(kLogInfo, "download requests added to worklist: %1", count);
    switch (item.requestType) {
    case BR_REQUEST_DOWNLOAD_ALL_FILESET_FILES:
        return workerThreadSendAllFilesetFiles(transfer);
    case BR_REQUEST_GET_FS_PROPERTIES_LIST:
        return workerThreadSendAllFilesetProperties(transfer);
    default:
        return workerThreadSendFile(transfer);
    }
}

quint32 takenDownloadCount()
{
    return takenDownloads;
}
