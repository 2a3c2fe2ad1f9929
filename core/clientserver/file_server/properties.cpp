// The properties of revisions, out of their containers. After a model update all boosters ask the
// same at once: equal requests that overlap share one answer.

#include "clientserver/file_server/stored_files.h"
#include "clientserver/file_server/transfer.h"
#include "proto/messages.h"
#include "runtime/log_throttle.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QScopeGuard>

#include <future>

namespace {

constexpr char kName[] = "workerThreadSendAllFilesetProperties";
constexpr int kTimesInMemory = 16; // of a message's bytes, once it is parsed

LogThrottle throttle;

using Revisions = std::vector<std::pair<quint32, quint32>>; // id and version, ascending, each once

QByteArray readFilesetProperties(const Revisions& revisions)
{
    gpb_server::FilesetPropertiesList list;
    for (const auto& [id, version] : revisions) {
        gpb_server::FilesetProperty& entry = *list.add_fs_property();
        entry.set_id(id);
        entry.set_version(version);
        entry.set_found(false);
        FilesetContainerDescriptor container{
            id, StoredFile{id, version, kREQUEST_FILESET_CONTAINER}.path()};
        try {
            if (const std::unique_ptr<QFile> file = openContainerOfVersion(container, version)) {
                entry.set_plist_data(
                    readFilesetContainerProperties(container, *file).toStdString());
                entry.set_found(true);
            }
        } catch (const std::exception& error) {
            throttle.log(kLogFatal, "Failed to read FS container %1: %2", id, error.what());
        }
    }
    return serializeToByteArray(list);
}

class PendingAnswers {
public:
    // Read by the first worker that waits for it.
    QByteArray requestFilesetProperties(Revisions revisions)
    {
        std::unique_lock lock(m_mutex);
        const auto pending = m_pending.try_emplace(std::move(revisions)).first;
        if (!pending->second.answer.valid())
            pending->second.answer =
                std::async(std::launch::deferred, readFilesetProperties, std::cref(pending->first));
        ++pending->second.waiting;
        const std::shared_future<QByteArray> answer = pending->second.answer;
        lock.unlock();

        const auto leave = qScopeGuard([&] {
            lock.lock();
            if (--pending->second.waiting == 0)
                m_pending.erase(pending);
        });
        return answer.get();
    }

private:
    struct Pending {
        std::shared_future<QByteArray> answer;
        int waiting = 0;
    };

    std::mutex m_mutex;
    std::map<Revisions, Pending> m_pending;
};

std::optional<Revisions> readRequest(Transfer& transfer)
{
    const QByteArray bytes = transfer.read(transfer.item.fileNum, kTimesInMemory);
    if (bytes.size() != transfer.item.fileNum) {
        throttle.log(kLogFatal,
                     "%1. request from %2 failed to read request, expected: %3, read: %4", kName,
                     transfer.peer, transfer.item.fileNum, bytes.size());
        return std::nullopt;
    }
    gpb_server::FilesetPropertiesList request;
    if (!readProtobufFromByteArray(request, bytes)) {
        throttle.log(kLogFatal, "Could not parse request from %1", transfer.peer);
        return std::nullopt;
    }
    Revisions revisions;
    for (const gpb_server::FilesetProperty& entry : request.fs_property())
        revisions.emplace_back(entry.id(), entry.version());
    std::ranges::sort(revisions);
    revisions.erase(std::unique(revisions.begin(), revisions.end()), revisions.end());
    return revisions;
}

} // namespace

void workerThreadSendAllFilesetProperties(Transfer& transfer)
{
    static auto* const answers = new PendingAnswers; // a worker may outlive the end of main()
    logMessage(kLogDebug, "%1. request from %2", kName, transfer.peer);
    std::optional<Revisions> revisions = readRequest(transfer);
    if (!revisions)
        return;
    const QByteArray answer = answers->requestFilesetProperties(std::move(*revisions));

    BoosterReply header = transfer.header();
    header.setSize(quint64(answer.size()));
    if (const int sent = transfer.socket.write(header); sent != header.wireSize()) {
        throttle.log(kLogFatal, "%1. reply to %2 failed to send reply: %3, sent: %4", kName,
                     transfer.peer, header.wireSize(), sent);
        return;
    }
    const qint64 sent = transfer.socket.writeRawData(answer.constData(), answer.size());
    if (sent != answer.size())
        throttle.log(kLogFatal, "%1. reply to %2 failed to send return list: %3, sent: %4", kName,
                     transfer.peer, answer.size(), sent);
}
