/*
 * Decides which clients may upgrade now, with one tracker for each target "version:revision".
 * `offerUpgrade` runs for a single client, filling its answer and asking `requestSlot` for a place
 * in the batch. `checkClientUpgradePause` walks through all clients, frees slots and sets the
 * failure counts that `requestSlot` compares with the threshold. So a pause begins and ends with
 * such a check, not at the moment when a client fails. The mutex guards the trackers, which both
 * paths share.
 */
#include "clientserver/upgrade_batches.h"

#include "runtime/log.h"

#include "inventory/ZTIDesktopClient.h"
#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

namespace {

using Schedule = ZTIDesktopClient::ScheduledForUpgrade;
using Status = ZTIDesktopClient::UpgradeStatus;

// A slot held for longer than this, one second short of 75 minutes, is freed by the next check, so
// a client that went silent can't block the batch for good.
constexpr std::chrono::seconds kLongestUpgrade{4499};
constexpr int kToleratedFailures = 2;

enum class Failure { No, WhenRepeated, Yes };

struct StatusRule {
    Status status;
    bool freesSlot = false;
    Failure failure = Failure::No;
    const char* whyNoOffer = nullptr;
};

// `freesSlot` ends a client's place in the batch, `failure` says whether it counts towards the
// pause, and `whyNoOffer` both withholds the upgrade and completes the log line. A busy installer
// keeps its slot, yet counts as failed once that has happened too often.
constexpr StatusRule kStatusRules[] = {
    {Status::NoUpgradeInProgress, true},
    {Status::UpgradeCompletedSuccessfully, true},
    {Status::UpgradeFailedCanRetry, true, Failure::WhenRepeated},
    {Status::UpgradeFailedPermanentlyRollbackSucceeded, true, Failure::Yes,
     "has permanently failed"},
    {Status::UpgradeFailedCriticallyRollbackFailedManualInterventionRequired, true, Failure::Yes,
     "has permanently failed"},
    {Status::InstallerBusy, false, Failure::WhenRepeated},
    {Status::RebootRequiredToCompleteUpgrade, true, Failure::No,
     "is installed and awaiting a reboot"},
};

StatusRule ruleFor(const ClientUpgradeInfo& info)
{
    const Status status = ZTIDesktopClient::upgradeStatusFromInt(info.upgrade_status);
    const auto rule = std::ranges::find(kStatusRules, status, &StatusRule::status);
    // A status without a row gets the defaults: the client keeps its slot, counts as no failure
    // and may be offered the upgrade.
    return rule == std::end(kStatusRules) ? StatusRule{status} : *rule;
}

bool hasFailed(const ClientUpgradeInfo& info)
{
    const Failure failure = ruleFor(info).failure;
    // For the statuses that count when repeated, a failure count of 2 is still tolerated and 3 is
    // a failure.
    return failure == Failure::Yes ||
           (failure == Failure::WhenRepeated && info.upgrade_failure_count > kToleratedFailures);
}

const ClientPackage& packageOf(const ClientUpgradeInfo& info)
{
    switch (ZTIDesktopClient::scheduledForUpgradeFromInt(info.scheduled_for_upgrade)) {
    case Schedule::ScheduledForCustomPackageUpgrade:
        return info.customPackage;
    case Schedule::ScheduledForBetaPackageUpgrade:
        return info.betaPackage;
    // Also reached when nothing is scheduled or the value is invalid, so the result alone doesn't
    // mean that an upgrade is due; callers look at the schedule themselves.
    default:
        return info.publicPackage;
    }
}

QString targetOf(const ClientPackage& package)
{
    return package.clientVersion + u':' + package.clientRevision;
}

// Whether the client counts for the batch of its package.
bool isOnItsWay(const ClientUpgradeInfo& info)
{
    const Schedule schedule =
        ZTIDesktopClient::scheduledForUpgradeFromInt(info.scheduled_for_upgrade);
    const ClientPackage& package = packageOf(info);
    return schedule != Schedule::NotScheduled && schedule != Schedule::Invalid && !info.archived &&
           !package.clientVersion.isEmpty() && !package.clientRevision.isEmpty();
}

bool leavesBatch(const ClientUpgradeInfo& info, const QString& target)
{
    return !isOnItsWay(info) || (ruleFor(info).freesSlot && targetOf(packageOf(info)) == target);
}

} // namespace

void UpgradeBatches::offerUpgrade(ucgid_t client, const ClientUpgradeInfo& info, int batchSize,
                                  int errorThreshold, Time now, gpb_client::TickleResponse& answer)
{
    const ClientPackage& package = packageOf(info);
    // The upgrader's version is told before any other test, so a client hears of it even when no
    // upgrade is scheduled or no slot is free.
    if (!package.upgraderVersion.isEmpty()) {
        answer.set_available_upgrader_version(package.upgraderVersion.toStdString());
        logMessage(kLogDebug, "Client %1 available upgrader version: %2", client,
                   package.upgraderVersion);
    }
    if (info.scheduled_for_upgrade <= 0 || package.clientVersion.isEmpty() || info.archived)
        return;
    if (const char* const why = ruleFor(info).whyNoOffer) {
        logMessage(kLogDebug, "Client %1 %2 - keeping scheduled but not sending upgrade", client,
                   why);
        return;
    }
    // Asked last, because a yes takes up a slot: a client turned away by the tests above must not
    // occupy one.
    if (!requestSlot(client, targetOf(package), batchSize, errorThreshold, now))
        return;
    answer.set_scheduled_for_upgrade(true);
    answer.set_available_client_version(package.clientVersion.toStdString());
    logMessage(kLogDebug, "Client %1 available client version: %2", client, package.clientVersion);
    if (!package.clientRevision.isEmpty()) {
        answer.set_available_client_version_revision(package.clientRevision.toStdString());
        logMessage(kLogDebug, "Client %1 available client version revision: %2", client,
                   package.clientRevision);
    }
}

bool UpgradeBatches::requestSlot(ucgid_t client, const QString& target, int batchSize,
                                 int errorThreshold, Time now)
{
    const std::lock_guard lock(m_mutex);
    Tracker& tracker = m_trackers[target];
    // A client that is already in the batch passes even when the version is paused or the batch is
    // full, so a begun upgrade isn't cut off. Its start time stays as it was; asking again doesn't
    // extend the time limit.
    if (!tracker.batch.contains(client)) {
        // Reaching the threshold is enough: with 5, the fifth failure blocks newcomers, and with 0
        // no new client gets in at all.
        if (tracker.failures >= errorThreshold) {
            logMessage(kLogDebug, "Client %1 blocked: %2 has %3 failures (threshold: %4)", client,
                       target, tracker.failures, errorThreshold);
            return false;
        }
        if (std::ssize(tracker.batch) >= batchSize) {
            logMessage(kLogDebug, "Client %1 waiting for batch slot (%2: %3/%4 active)", client,
                       target, tracker.batch.size(), batchSize);
            return false;
        }
        tracker.batch.emplace(client, now);
    }
    logMessage(kLogDebug, "Client %1 allowed to upgrade to %2 (batch: %3/%4, failures: %5)", client,
               target, tracker.batch.size(), batchSize, tracker.failures);
    return true;
}

void UpgradeBatches::checkClientUpgradePause(const ClientUpgrades& clients, int errorThreshold,
                                             Time now)
{
    // Before the lock: tickles don't wait for a walk through the whole fleet.
    std::unordered_map<QString, int> failures;
    for (const auto& [client, info] : clients) {
        if (hasFailed(info) && isOnItsWay(info))
            ++failures[targetOf(packageOf(info))];
    }

    const std::lock_guard lock(m_mutex);
    // Failures may belong to a version that nobody has asked for since the start; it needs a
    // tracker too, or its pause would go unnoticed. Existing trackers are left as they are.
    for (const auto& [target, count] : failures)
        m_trackers.try_emplace(target);
    for (auto& [target, tracker] : m_trackers) {
        // A client that is absent from `clients` keeps its slot until the time limit, since
        // nothing is known of its state.
        std::erase_if(tracker.batch, [&](const auto& slot) {
            const auto info = clients.find(slot.first);
            return now - slot.second > kLongestUpgrade ||
                   (info != clients.end() && leavesBatch(info->second, target));
        });
        // A version without failures isn't in the map yet; the lookup then adds it with 0, which
        // is how a paused version resumes.
        tracker.failures = failures[target];
        const bool isPaused = tracker.failures >= errorThreshold;
        // Logs only when the state changes. With a threshold of 5, counts of 4, 5, 6 and 4 in
        // successive checks give one "paused" at the 5 and one "resumed" at the last 4.
        if (std::exchange(tracker.isPaused, isPaused) != isPaused)
            logMessage(isPaused ? kLogFatal : kLogInfo,
                       "Client upgrade to %1 %2: %3 clients failed (threshold: %4)", target,
                       isPaused ? "paused" : "resumed", tracker.failures, errorThreshold);
    }
}
