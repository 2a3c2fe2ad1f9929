/*
 * Connects the process-wide smart group data with the schedule that evaluates it. The match cache
 * and the reported identities live in `shared()`: requests read the one and add to the other
 * through the free functions, while the schedule holds references to both. SmartGroupService
 * passes events on to that schedule: cycles of the server's cache arrive through `readModel`,
 * notices from the bus through the subscriptions of `serveRefreshes`, new device lists through a
 * signal, and the passing of time through `check`.
 */
#include "clientserver/smart_groups.h"

#include "admindb/clients/user_names.h"
#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "clientserver/periodic_checks.h"
#include "messaging/messaging_controller.h"
#include "rest/json.h"
#include "runtime/log.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/quit_flag.h"
#include "server/application.h"
#include "smartgroups/changes/ios_digest.h"
#include "smartgroups/evaluation/schedule.h"
#include "smartgroups/reported_identities.h"

namespace {

// Never destroyed: at exit a thread may still answer a request.
struct Shared {
    SmartGroupCache cache;
    ReportedIdentities identities;
};

Shared& shared()
{
    static auto* const data = new Shared;
    return *data;
}

} // namespace

QList<SmartFilterMatch> fetchSmartFilterMatchesByUCGID(ucgid_t client)
{
    return shared().cache.fetchSmartFilterMatchesByUCGID(client);
}

void addIdentitiesForClient(ucgid_t client, const gpb_server::ClientIdentitySet& identities)
{
    shared().identities.addIdentitiesForClient(client, identities);
}

// The schedule gets the same cache and identities that the free functions use, so requests see
// what its passes find. The model number is handed over as a function because it changes with the
// cycles; a plain value would stay at what it was here.
SmartGroupService::SmartGroupService(ZTServerApplication& application)
    : QObject(&application), m_application(application),
      m_schedule(std::make_unique<SmartFilterSchedule>(SmartFilterSchedule::Surroundings{
          .cache = shared().cache,
          .identities = shared().identities,
          .inquirer = IntegratedInventoryInquirer::instance(),
          .userNames = AuthUsernamesCache::instance(),
          .modelNumber = [] { return quint32(ServerDBCache::instance().getModelNumber()); },
          .filterDataChanged = [&application] { application.publishServerFilterDataChanged(); }}))
{
    applyPreferences(*gPrefs());
    AuthUsernamesCache::instance().follow(*application.messagingController(),
                                          nats_subjects::kMdmAuthUsernameChanged);
    // From here on a cycle may call `readModel`, which uses `m_schedule`, so this comes after the
    // schedule has been made and has its intervals.
    ServerDBCache::instance().addStep(*this);
    connect(&ZT::IOSExpressionDataRetrieval::instance(),
            &ZT::IOSExpressionDataRetrieval::newDeviceList, this,
            [this] { m_schedule->askForNormalPass(); });
}

SmartGroupService::~SmartGroupService() = default;

void SmartGroupService::applyPreferences(const gpb_server::Preferences& preferences)
{
    const gpb_server::MdmServerConfiguration& mdm = preferences.mdm();
    m_schedule->setEvaluationIntervals(mdm.smart_group_inventory_refresh_period(),
                                       mdm.fast_smart_group_inventory_refresh_period());
}

bool SmartGroupService::readModel(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle)
{
    // At once: no device may be told of a group whose manifest is about to go.
    shared().cache.readSmartFilterCopyUcgIds(connection);
    // The first model is served after `evaluateAtStart`, and the last cycle's no more.
    if (ServerDBCache::instance().getModelNumber() != 0 && !isTerminationRequested())
        m_schedule->evaluateNewModel(connection);
    // Registered instead of called: the schedule is to hear of the new model when the cycle
    // commits, not while this step still reads inside it.
    cycle.onCommit([this] { m_schedule->onModelUpdate(); });
    return true;
}

bool SmartGroupService::evaluateAtStart()
{
    using FirstPass = SmartFilterSchedule::FirstPass;
    emit ZT::IOSExpressionDataRetrieval::instance().startTimerRequested(true);
    logMessage(kLogInfo, "Evaluating smart filters, this might take some time ...");
    // Both ways of asking the process to end break the pass off. That is no failure, so it is
    // logged as information, but the result is false all the same.
    const FirstPass pass =
        m_schedule->evaluateAtStart([] { return isQuitRequested() || isTerminationRequested(); });
    if (pass == FirstPass::BrokenOff) {
        logMessage(kLogInfo, "Server has been asked to shut down while evaluating smart filters");
        return false;
    }
    logMessage(kLogInfo, "Smart filter evaluation done.");
    logMessage(kLogInfo, "Smart filter evaluation commit done.");
    if (pass == FirstPass::Failed)
        logMessage(kLogFatal, "Inventory server is offline, not starting the server because "
                              "inventory is required for smart groups to function properly");
    return pass == FirstPass::Done;
}

void SmartGroupService::serveRefreshes()
{
    msg::nats::MessagingController& controller = *m_application.messagingController();
    msg::nats::subscribe(controller, {{}, {}, nats_subjects::kServerRefreshSmartGroup}, this,
                         [this](const msg::Message& notice) {
                             // The definition travels as base64 text inside a JSON object. If
                             // `mime_data` is missing or is no string, `toString` gives an empty
                             // string and the schedule gets an empty byte array.
                             const QString definition =
                                 jsonObjectFromBytes(notice.data).value("mime_data").toString();
                             m_schedule->refreshSmartGroupQueries(
                                 QByteArray::fromBase64(definition.toLatin1()));
                         });
    // The content of this notice doesn't matter: it asks for the same normal pass as a new device
    // list does.
    msg::nats::subscribe(controller, {{}, {}, nats_subjects::kServerRefreshAllSmartGroups}, this,
                         [this](const msg::Message&) { m_schedule->askForNormalPass(); });
}

void SmartGroupService::check(bool hasExchanged)
{
    m_schedule->check(hasExchanged);
}
