// The properties of revisions, out of their containers. They are never held as a whole: scripts
// make them large, and after a model update all boosters ask at once.

#include "clientserver/file_server/stored_files.h"
#include "clientserver/file_server/transfer.h"
#include "proto/field_head.h"
#include "proto/messages.h"
#include "runtime/log_throttle.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

namespace {

constexpr char kName[] = "workerThreadSendAllFilesetProperties";
constexpr int kTimesInMemory = 16; // of a message's bytes, once it is parsed
constexpr qsizetype kPieceSize = 64 << 10;

LogThrottle throttle;

using Revisions = std::vector<std::pair<quint32, quint32>>; // id and version, ascending, each once

// A revision's container, open before its properties; no file when there are none.
struct Properties {
    FilesetContainerDescriptor container;
    std::unique_ptr<QFile> file;

    Properties(quint32 id, quint32 version)
        : container{id, StoredFile{id, version, kREQUEST_FILESET_CONTAINER}.path()}
    {
        try {
            if ((file = openContainerOfVersion(container, version)))
                seekFilesetContainerProperties(container, *file);
        } catch (const std::exception& error) {
            throttle.log(kLogFatal, "Failed to read FS container %1: %2", id, error.what());
            file.reset();
        }
    }
    quint32 length() const { return container.header.propertiesLength; }
};

// One entry of a gpb_server::FilesetPropertiesList as it is sent, in the order of its fields: a
// property list of any size lies between these two.
struct Entry {
    quint32 id;
    quint32 version;
    std::optional<quint32> propertiesLength; // nothing where they weren't found
    QByteArray before = {};
    QByteArray after = {};

    Entry(quint32 id, quint32 version, std::optional<quint32> length)
        : id(id), version(version), propertiesLength(length)
    {
        gpb_server::FilesetProperty head, tail;
        head.set_id(id);
        head.set_version(version);
        tail.set_found(length.has_value());
        before = serializeToByteArray(head);
        after = serializeToByteArray(tail);
        if (length)
            before += fieldHead(gpb_server::FilesetProperty::kPlistDataFieldNumber, *length);
        before.prepend(
            fieldHead(gpb_server::FilesetPropertiesList::kFsPropertyFieldNumber, size()));
    }

    quint64 size() const
    {
        return quint64(before.size() + after.size()) + propertiesLength.value_or(0);
    }
};

// Sends small pieces together.
class PieceWriter {
public:
    explicit PieceWriter(Transfer& transfer) : m_transfer(transfer) {}

    bool write(const QByteArray& bytes)
    {
        m_piece += bytes;
        return m_piece.size() < kPieceSize || flush();
    }
    bool write(QFile& file, quint32 length)
    {
        while (length > 0) {
            const QByteArray bytes = file.read(std::min<qint64>(length, kPieceSize));
            if (bytes.isEmpty() || !write(bytes))
                return false;
            length -= quint32(bytes.size());
        }
        return true;
    }
    bool flush() { return m_transfer.write(std::exchange(m_piece, {})); }

private:
    Transfer& m_transfer;
    QByteArray m_piece;
};

bool sendEntry(PieceWriter& writer, const Entry& entry)
{
    if (!writer.write(entry.before))
        return false;
    if (entry.propertiesLength) {
        // A model update may have put another container in its place.
        const Properties properties(entry.id, entry.version);
        if (!properties.file || properties.length() != *entry.propertiesLength ||
            !writer.write(*properties.file, properties.length()))
            return false;
    }
    return writer.write(entry.after);
}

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
    logMessage(kLogDebug, "%1. request from %2", kName, transfer.peer);
    const std::optional<Revisions> revisions = readRequest(transfer);
    if (!revisions)
        return;
    std::vector<std::optional<quint32>> lengths;
    quint64 size = 0;
    for (const auto& [id, version] : *revisions) {
        const Properties properties(id, version);
        lengths.push_back(properties.file ? std::optional(properties.length()) : std::nullopt);
        size += Entry(id, version, lengths.back()).size();
    }

    BoosterReply header = transfer.header();
    header.setSize(size);
    if (const int sent = transfer.socket.write(header); sent != header.wireSize()) {
        throttle.log(kLogFatal, "%1. reply to %2 failed to send reply: %3, sent: %4", kName,
                     transfer.peer, header.wireSize(), sent);
        return;
    }
    PieceWriter writer(transfer);
    for (size_t i = 0; i < lengths.size(); ++i) {
        const Entry entry((*revisions)[i].first, (*revisions)[i].second, lengths[i]);
        if (sendEntry(writer, entry))
            continue;
        throttle.log(kLogFatal, "%1. reply to %2 ends before revision %3 of %4 bytes", kName,
                     transfer.peer, entry.id, size);
        return transfer.socket.abort(); // which tells the peer that something is missing
    }
    if (!writer.flush())
        throttle.log(kLogFatal, "%1. reply to %2 failed to send return list of %3 bytes", kName,
                     transfer.peer, size);
}
