#include "clientserver/request_sender.h"

#include "clientserver/cache/server_db_cache.h"
#include "runtime/db/database_mgr.h"
#include "runtime/text.h"

namespace {

// Until the database knows whose certificate it is, it stands for the device that it names.
bool belongsTo(const RequestSender& sender, ucgid_t owner, ucgid_t id, const QString& machineId)
{
    return owner ? owner == id : !machineId.isEmpty() && sender.machineId == machineId;
}

// A client that was removed and added again has a new id.
bool hasBecomeClient(const RequestSender& sender, ucgid_t id, const QString& machineId)
{
    if (sender.serialNumber.isEmpty())
        return false;
    const auto owners = dbCertificateOwners(ZT::DatabaseMgr::getConnection(), sender.serialNumber);
    return std::ranges::any_of(
        owners, [&](ucgid_t owner) { return belongsTo(sender, owner, id, machineId); });
}

bool needsNoProof(const RequestSender& sender, ucgid_t id)
{
    return sender.speaksForOthers || id == sender.provenId || id == kImagingClientId;
}

} // namespace

void checkRequestUcgIdMatchesSignature(const RequestSender& sender, ucgid_t requestId)
{
    if (needsNoProof(sender, requestId))
        return;
    const ServerDBCache& cache = ServerDBCache::instance();
    checkRequestUcgIdMatchesSignature(sender, requestId,
                                      cache.isKnownClient(requestId)
                                          ? cache.getAllowedUser(requestId).unique_machine_id
                                          : QString());
}

void checkRequestUcgIdMatchesSignature(const RequestSender& sender, ucgid_t requestId,
                                       const QString& machineId)
{
    if (needsNoProof(sender, requestId) ||
        belongsTo(sender, sender.provenId, requestId, machineId) ||
        hasBecomeClient(sender, requestId, machineId))
        return;
    throw WrongSender(fillText("Client request with ucgid %1 does not match signature ucgid %2",
                               requestId, sender.provenId)
                          .toStdString());
}
