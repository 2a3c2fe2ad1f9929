// What the handlers of filesets, folders, files and forks share.
#pragma once

#include "adminserver/handlers/toolkit.h"
#include "filesets/store/work_copies.h"
#include "runtime/ids.h"

#include <optional>

// The first step of a change: waits for its turn, and then refuses the request unless the
// administrator may change the filesets that own these files and revisions.
void beginContentChange(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection,
                        const std::vector<ObjectKey>& items = {});

inline ObjectKey fileKey(quint32 id)
{
    return {KeyType::File, id};
}
inline ObjectKey revisionKey(quint32 id)
{
    return {KeyType::FilesetRevision, id};
}

// Work copies that stay when the request is committed and go when it isn't. They stay too when
// the connection is lost: if that was during the commit, their rows may exist.
WorkCopies& workCopiesOf(ZT::AdminRequestData& request,
                         const ZT::DatabaseConnectionPtr& connection);

// Refuses the request (-105) when there is no such folder: nobody would find what is put there.
void requireTargetFolder(const ZT::DatabaseConnectionPtr& connection, quint32 folderId);

QString nameOf(const gpb_server::NameComment& texts);
std::optional<QString> commentOf(const gpb_server::NameComment& texts);

// The ids of files or folders whose records are asked for: takes the memory that these will need.
gpb_server::IDList requiredRecordIds(ZT::AdminRequestData& request);

// The form in which lists of ids are answered: four big-endian bytes each.
QByteArray idListPayload(const std::vector<quint32>& ids);

// Tells consoles to read these filesets or revisions again: one packet each, not audited.
void queueRevisionChangePackets(ZT::AdminRequestData& request, const IDSet& ids);
