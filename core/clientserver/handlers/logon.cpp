#include "clientserver/handlers/logon.h"

#include "clientserver/cache/server_db_cache.h"
#include "proto/messages.h"
#include "rest/calls_under_way.h"
#include "rest/django_service.h"
#include "rest/inventory_client.h"
#include "runtime/log_throttle.h"

#include "inventory/ZTIClient.h"

#include <map>
#include <mutex>

namespace {

// A few short texts, which are kept until the next cycle or longer.
constexpr quint32 kLargestLogon = 64 << 10;

LogThrottle throttle;

// `kind` completes the log line. False when the device hasn't sent what it has announced.
bool readLogin(const BoosterRequest& request, RequestChannel& channel, const char* kind,
               gpb_client::Login& login)
{
    const QByteArray payload = channel.read(std::min(request.param3, kLargestLogon));
    if (payload.size() != request.param3) {
        throttle.log(kLogFatal, "Illegal %1 message received from %2, expected %3 bytes, got %4",
                     kind, request.param4, request.param3, payload.size());
        return false;
    }
    if (readProtobufFromByteArray(login, payload))
        return true;
    throttle.log(kLogFatal, "Error parsing logon message received from %1", request.param4);
    return false;
}

ClientReport reportOf(const BoosterRequest& request, const gpb_client::Login& login,
                      const QHostAddress& address)
{
    return {.name = QString::fromStdString(login.client_name()),
            .machineId = QString::fromStdString(login.fingerprint()),
            .serialOrMac = QString::fromStdString(login.serial_number()),
            .address = address,
            .freeRootSpace = login.root_free_space() >> 10,
            .time = quint64(QDateTime::currentSecsSinceEpoch()),
            .platform = quint8(request.platform)};
}

// A whole fleet may log on at once, and a call takes some 32 KiB while it is under way.
CallsUnderWay inventoryCalls(100);
std::mutex waitingMutex;
std::map<ucgid_t, QString> waitingForRecord; // with their machine ids; none has its call under way

void createNextInventoryClient()
{
    std::unique_lock lock(waitingMutex);
    if (waitingForRecord.empty() || !inventoryCalls.begin(waitingForRecord.begin()->first))
        return;
    const auto next = waitingForRecord.extract(waitingForRecord.begin());
    lock.unlock();
    const ucgid_t id = next.key();
    const QString& machineId = next.mapped();
    logMessage(kLogInfo, "User %1 with fingerprint %2 will have its inventory_client created", id,
               machineId);
    ZTIClient client;
    client.setDeviceId(machineId);
    client.setZephtorId(qint64(id));
    client.setEnrollmentState(ZTIClient::EnrollmentState::Enrolled);
    ServerDBCache* const cache = &ServerDBCache::instance();
    InventoryClient::instance().postJsonWithCallback(
        fillText("client/update_or_create/?model_name=%1&ios_type=", ZTIClient::className()), cache,
        [cache, id](const NetworkReply& reply) {
            inventoryCalls.end(id);
            createNextInventoryClient();
            if (reply.failed()) {
                throttle.log(kLogFatal,
                             "the client with ucgID %1 needs to be created in inventory, but the "
                             "request to create failed with: %2, %3",
                             id, reply.status, reply.toString());
                return;
            }
            logMessage(kLogInfo, "inventory_client creation response code for user %1 is %2", id,
                       reply.status);
            cache->clearNeedsInventoryClient(id);
        },
        toRestVariant(QVariantList{client.properties()}));
}

// The inventory service keeps what the device reports from now on under this record. Doesn't wait.
void createInventoryClient(ucgid_t id, const QString& machineId)
{
    {
        const std::lock_guard lock(waitingMutex);
        if (!inventoryCalls.isUnderWay(id))
            waitingForRecord[id] = machineId;
    }
    createNextInventoryClient();
}

} // namespace

bool ZTServerHandleLogon(const BoosterRequest& request, RequestChannel& channel)
{
    gpb_client::Login login;
    if (!readLogin(request, channel, "logon", login))
        return false;
    const QHostAddress address = login.has_ipaddress()
                                     ? QHostAddress(QString::fromStdString(login.ipaddress()))
                                     : channel.peerAddress();
    logMessage(kLogDebug, "Logon V2: client name = %1, has_ipaddress() = %2, ipaddress() = %3",
               login.client_name(), int(login.has_ipaddress()), login.ipaddress());
    if (login.client_name().empty()) {
        throttle.log(kLogInfo, "Client at %1 sent empty name during login, not attempting to login",
                     address.toString());
        return false;
    }

    ServerDBCache& cache = ServerDBCache::instance();
    const ClientReport device = reportOf(request, login, address);
    const LogonVerdict verdict = cache.registerLogon(
        device, QString::fromStdString(login.client_version()), channel.sender());
    const bool accepted = verdict.client != nullptr;
    DB_User stranger;
    stranger.name = device.name;
    if (verdict.isArchived)
        stranger.state = ZTIClient::State::Archived;
    const DB_User& client = accepted ? *verdict.client : stranger;
    if (accepted)
        forgetRemoteWipe(client.ucg_id);
    // A refused device isn't locked out: it may come back once an administrator has added it.
    gpb_client::LoginResponse response;
    response.set_last_model_version(cache.getModelNumber());
    response.set_user_allowed(client.status == 0);
    response.set_last_user_id(client.ucg_id);
    *response.mutable_inventory_settings() = cache.getDjangoServerData(accepted);
    *response.mutable_mdm_settings() = cache.getMdmServerData(accepted);
    response.set_user_archived(client.state == ZTIClient::State::Archived);
    response.set_state(ucgStateToDbValue(client.state));
    response.set_management_mode(ZTIClient::managementModeToInt(client.management_mode));
    response.set_current_client_name(client.name.toStdString());

    if (verdict.needsInventoryClient)
        createInventoryClient(client.ucg_id, device.machineId);
    if (!channel.write(response))
        return false;
    if (!client.prior_name.isEmpty() && client.name != QString::fromStdString(login.client_name()))
        channel.whenAnswerHasLeft([&cache, id = client.ucg_id, priorName = client.prior_name] {
            cache.queuePriorNameClear(id, priorName);
        });
    return true;
}

bool ZTServerHandleImagingLogon(const BoosterRequest& request, RequestChannel& channel)
{
    gpb_client::Login login;
    if (!readLogin(request, channel, "imaging logon", login))
        return false;
    const ServerDBCache& cache = ServerDBCache::instance();
    gpb_client::LoginResponse response;
    response.set_last_model_version(cache.getModelNumber());
    response.set_user_allowed(true);
    response.set_last_user_id(kImagingClientId);
    *response.mutable_inventory_settings() = cache.getDjangoServerData();
    *response.mutable_mdm_settings() = cache.getMdmServerData();
    response.set_user_archived(false);
    return channel.write(response);
}
