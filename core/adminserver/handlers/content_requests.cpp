#include "adminserver/handlers/content_requests.h"

#include "admindb/content/content_changes.h"
#include "admindb/content/content_tree.h"

#include <QtEndian>

#include <set>

void beginContentChange(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection,
                        const std::vector<ObjectKey>& items)
{
    lockFilesetContent(connection);
    if (!items.empty())
        request.requireLevel(connection, items, AdminPermissionLevel::Change);
}

WorkCopies& workCopiesOf(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto copies = std::make_shared<WorkCopies>();
    request.addDeferredAction([copies] { copies->keep(); });
    request.addRollbackAction(
        [copies, connection] { connection->isOpen() ? copies->discard() : copies->keep(); });
    return *copies;
}

void requireTargetFolder(const ZT::DatabaseConnectionPtr& connection, quint32 folderId)
{
    if (!dbFoldersExist(connection, {folderId}))
        throw ZT::RequestFailure(admin_result::kWrongParameter);
}

QString nameOf(const gpb_server::NameComment& texts)
{
    return QString::fromStdString(texts.name());
}

std::optional<QString> commentOf(const gpb_server::NameComment& texts)
{
    if (!texts.has_comment())
        return std::nullopt;
    return QString::fromStdString(texts.comment());
}

gpb_server::IDList requiredRecordIds(ZT::AdminRequestData& request)
{
    constexpr qint64 kPerRecord = 700;
    auto ids = requiredPayload<gpb_server::IDList>(request);
    request.takeMemory(kPerRecord * ids.ids_size());
    return ids;
}

QByteArray idListPayload(const std::vector<quint32>& ids)
{
    QByteArray bytes(qsizetype(ids.size() * sizeof(quint32)), Qt::Uninitialized);
    if (!ids.empty())
        qToBigEndian<quint32>(ids.data(), qsizetype(ids.size()), bytes.data());
    return bytes;
}

void queueRevisionChangePackets(ZT::AdminRequestData& request, const IDSet& ids)
{
    gpb_server::ChangePacket packet =
        request.makeChangePacket(gpb_server::ZTS_SET_FILESET_PROPERTIES);
    // In a packet of this type they would be taken for property lists.
    packet.clear_payload();
    packet.clear_previous_payload();
    for (const quint32 id : std::set<quint32>(ids.begin(), ids.end())) {
        setObjectID(packet, {KeyType::Fileset, id});
        setFilesetID(packet, {KeyType::Fileset, id});
        request.addChangePacket(packet);
    }
}
