/*
 * Handles a client's check-in: reads the message, checks the sender, fills a response from the
 * cache and records the reported model and address. A known client gets its state, waiting
 * reinstalls and perhaps an upgrade; an imaging client gets fixed values without a lookup.
 * Whatever the device has to receive first, its reinstalls and its new name, is cleared in
 * callbacks that run after the answer has left. An unknown client is turned away before anything
 * is recorded.
 */
#include "clientserver/handlers/tickle.h"

#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "clientserver/handlers/status.h"
#include "clientserver/reinstall_files.h"
#include "messaging/feature_flags.h"
#include "proto/messages.h"
#include "runtime/log_throttle.h"

namespace {

constexpr int kDefaultUpgradeBatchSize = 10;
// Four fields. Unknown ones, parsed, can take twenty times their size.
constexpr quint32 kLargestTickle = 64 << 10;

// As the log has always named the handler.
QString handlerName(const RequestChannel& channel)
{
    // The channel's dynamic type decides the name: TLS gives one, any other channel the NATS one.
    return fillText("bool ZTServerHandleTickle(BoosterRequest&, T*, ucgid_t) [with T = %1]",
                    dynamic_cast<const TlsChannel*>(&channel) ? "ZT::SslSocket" : "NATSIOAdapter");
}

bool readTickle(const BoosterRequest& request, RequestChannel& channel, gpb_client::Tickle& tickle)
{
    static LogThrottle throttle;
    const QByteArray payload = channel.read(std::min(request.param3, kLargestTickle));
    // A message announced as larger than the cap is refused here, since no more than the cap was
    // read.
    if (payload.size() != request.param3) {
        throttle.log(kLogFatal,
                     "[%1] Illegal tickle message received from userID %2, expected %3 bytes, got "
                     "%4 from %5",
                     handlerName(channel), request.param4, request.param3, payload.size(),
                     channel.peerAddress().toString());
        return false;
    }
    if (readProtobufFromByteArray(tickle, payload))
        return true;
    throttle.log(kLogFatal, "[%1] Error parsing logon message received from a device at %2",
                 handlerName(channel), channel.peerAddress().toString());
    return false;
}

// Needs no client record: the state is reported as untracked, and locking, archiving and data
// collection are all off.
void describeImagingClient(gpb_client::TickleResponse& response)
{
    *response.mutable_inventory_settings() = ServerDBCache::instance().getDjangoServerData();
    response.set_user_locked(false);
    response.set_user_archived(false);
    response.set_allow_user_data_collection(false);
    response.set_state(ucgStateToDbValue(ZTIClient::State::Untracked));
}

void describeClient(const DB_User& client, gpb_client::TickleResponse& response)
{
    ServerDBCache& cache = ServerDBCache::instance();
    // Decides both the archived flag and, negated, the argument for the two kinds of server
    // settings.
    const bool isArchived = client.state == ZTIClient::State::Archived;
    *response.mutable_inventory_settings() = cache.getDjangoServerData(!isArchived);
    *response.mutable_mdm_settings() = cache.getMdmServerData(!isArchived);
    response.set_user_locked(client.status != 0);
    response.set_user_archived(isArchived);
    response.set_state(ucgStateToDbValue(client.state));
    response.set_management_mode(ZTIClient::managementModeToInt(client.management_mode));
    response.set_current_client_name(client.name.toStdString());
}

void addReinstalls(const std::vector<ReinstallChain>& chains, gpb_client::TickleResponse& response)
{
    for (const ReinstallChain& chain : chains) {
        // Each chain is sent in two forms, flat and split. The chain 11, 12, 20 adds all three to
        // the flat list, and an entry with the dependencies 11 and 12 and the top fileset 20. A
        // chain needs at least one element, or back() and end() - 1 are invalid.
        response.mutable_reinstall_filesets()->Add(chain.begin(), chain.end());
        auto& list = *response.add_reinstall_filesets_with_dependencies_list();
        list.mutable_dependencies()->Add(chain.begin(), chain.end() - 1);
        list.set_top_fs(chain.back());
    }
}

void addUpgrade(ucgid_t client, gpb_client::TickleResponse& response)
{
    ServerDBCache& cache = ServerDBCache::instance();
    const auto info = cache.findUpgradeInfo(client);
    if (!info)
        return;
    const int batchSize = gPrefs()->client_upgrade_batch_size();
    // A batch size of 0 or less in the preferences falls back to 10. What is offered, if anything,
    // is written straight into the response.
    cache.upgradeBatches().offerUpgrade(
        client, *info, batchSize > 0 ? batchSize : kDefaultUpgradeBatchSize,
        clientUpgradeErrorThreshold(), std::chrono::steady_clock::now(), response);
}

} // namespace

bool ZTServerHandleTickle(const BoosterRequest& request, RequestChannel& channel)
{
    gpb_client::Tickle tickle;
    if (!readTickle(request, channel, tickle))
        return false;
    const ucgid_t id = tickle.user_id();
    // Comes before the imaging flag is looked at, so an imaging client's id is checked as well.
    checkRequestUcgIdMatchesSignature(channel.sender(), id);

    ServerDBCache& cache = ServerDBCache::instance();
    gpb_client::TickleResponse response;
    readFeatureFlags(response.mutable_feature_flags());
    response.set_last_model_version(cache.getModelNumber());
    std::vector<ReinstallChain> reinstalls;
    QString priorName;
    if (tickle.imaging_client()) {
        describeImagingClient(response);
    } else if (const auto client = cache.findClient(id)) {
        describeClient(*client, response);
        // Remembered only if it differs from the current name; an empty string later means that
        // there is nothing to clear.
        if (client->prior_name != client->name)
            priorName = client->prior_name;
        reinstalls = waitingReinstalls(id);
        addReinstalls(reinstalls, response);
        addUpgrade(id, response);
    } else {
        logMessage(kLogDebug,
                   "[%1] user id %2 trying to login cannot be found, closing connection%3.",
                   handlerName(channel), id,
                   desktopAutoAddApplies(request.platform) ? " to force a client login" : "");
        return false;
    }
    // Reached by known and imaging clients alike. The address that the device tells goes before
    // that of the connection.
    cache.updateUserStatus(id, tickle.model_version(),
                           tickle.has_ipaddress()
                               ? QHostAddress(QString::fromStdString(tickle.ipaddress()))
                               : channel.peerAddress());
    countStatusPackets(1);

    // A failed write returns before the callbacks are registered, so the prior name and the
    // reinstalls stay for the next check-in. The model and address are already recorded by then.
    if (!channel.write(response))
        return false;
    // A device that hasn't learnt its new name logs on with the one before.
    if (!priorName.isEmpty())
        channel.whenAnswerHasLeft(
            [&cache, id, priorName] { cache.queuePriorNameClear(id, priorName); });
    // The callback removes exactly the chains that were put into this response.
    if (!reinstalls.empty())
        channel.whenAnswerHasLeft([id, reinstalls] { removeDeliveredReinstalls(id, reinstalls); });
    return true;
}
