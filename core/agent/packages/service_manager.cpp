#include "agent/packages/service_manager.h"

#include "runtime/log.h"
#include "runtime/paths.h"

#include <QRegularExpression>

#include <thread>

namespace {

using End = ProcessOutcome::End;

constexpr int kPasses = 3;
// In the order of ServiceActiveState.
constexpr const char* kStateWords[] = {"active", "activating", "deactivating", "inactive",
                                       "failed"};

bool matches(ServiceActiveState state, ExpectedServiceState expected)
{
    switch (expected) {
    case ExpectedServiceState::Running:
        return state == ServiceActiveState::Active;
    case ExpectedServiceState::Stopping:
        return state == ServiceActiveState::Deactivating;
    case ExpectedServiceState::Stopped:
        return state == ServiceActiveState::Inactive || state == ServiceActiveState::Failed;
    }
    return false;
}

bool hasNotFinished(const ProcessOutcome& outcome)
{
    return outcome.end == End::TimedOut || outcome.end == End::NotStarted;
}

QString lateStartOf(QString unit)
{
    if (unit.endsWith(QLatin1String(".service")))
        unit.chop(8);
    return QStringLiteral("late-start-of-") + unit;
}

bool saysNotInstalled(const ProcessOutcome& outcome)
{
    static const QRegularExpression words(QStringLiteral("not loaded|not found|could not be found"),
                                          QRegularExpression::CaseInsensitiveOption);
    return QString::fromLocal8Bit(outcome.output + outcome.errorOutput).contains(words);
}

} // namespace

struct ServiceManager::Change {
    ExpectedServiceState goal;
    const char* verb;
    const char* past;
    const char* state;
    const char* doing;
    const char* heading;
};

ServiceManager::ServiceManager(const QStringList& units, const ServiceControl& control)
    : m_units(units), m_control(control)
{
    if (units.isEmpty())
        logMessage(kLogWarn, "[ServiceManager] No services provided");
}

bool ServiceManager::start() const
{
    return changeAll(
        {ExpectedServiceState::Running, "start", "started", "running", "starting", "Starting"});
}

bool ServiceManager::stop() const
{
    return changeAll(
        {ExpectedServiceState::Stopped, "stop", "stopped", "stopped", "stopping", "Stopping"});
}

void ServiceManager::startLater(std::chrono::seconds delay) const
{
    if (isClientDaemonMode())
        return;
    callOffLateStart(); // that of a process that was killed
    for (const QString& unit : m_units) {
        const ProcessOutcome outcome = runProcess(
            {m_control.systemdRun,
             {"--collect", "--unit=" + lateStartOf(unit),
              "--on-active=" + QString::number(delay.count()), m_control.systemctl, "start", unit},
             m_control.commandMs});
        if (!outcome.succeeded())
            logMessage(kLogWarn,
                       "[ServiceManager] Nobody will start service %1 should this process end "
                       "early: %2%3",
                       unit, outcome.errorText, outcome.errorOutput);
    }
}

void ServiceManager::callOffLateStart() const
{
    if (isClientDaemonMode())
        return;
    for (const QString& unit : m_units)
        runSystemctl({"stop", lateStartOf(unit) + ".timer"}, m_control.commandMs);
}

ProcessOutcome ServiceManager::runSystemctl(const QStringList& arguments, int timeoutMs) const
{
    return runProcess({m_control.systemctl, arguments, timeoutMs});
}

ServiceActiveState ServiceManager::activeState(const QString& unit) const
{
    const ProcessOutcome outcome = runSystemctl({"is-active", unit}, m_control.statusMs);
    const QString word = QString::fromLocal8Bit(outcome.output).trimmed();
    const auto known = std::ranges::find(kStateWords, word);
    if (hasNotFinished(outcome))
        logMessage(kLogWarn, "[ServiceManager] Timeout checking status for service %1: %2", unit,
                   outcome.errorText);
    else if (outcome.end == End::Crashed)
        logMessage(kLogFatal,
                   "[ServiceManager] systemctl crashed while checking status for service %1: %2",
                   unit, outcome.errorText);
    else if (known == std::end(kStateWords))
        logMessage(kLogWarn, "[ServiceManager] Unknown active state for service %1: %2", unit,
                   word);
    else
        return ServiceActiveState(known - kStateWords);
    return ServiceActiveState::Unknown;
}

bool ServiceManager::changeAll(const Change& change) const
{
    if (isClientDaemonMode())
        return true;
    if (m_units.isEmpty()) {
        logMessage(kLogWarn, "[ServiceManager] No services to %1", change.verb);
        return false;
    }
    for (int pass = 1, waitMs = m_control.firstRetryMs;; ++pass, waitMs *= 2) {
        if (std::ranges::count_if(m_units, [&](const QString& unit) {
                return changeOne(change, unit);
            }) == m_units.size()) {
            logMessage(kLogInfo, "[ServiceManager] All services %1 successfully", change.past);
            return true;
        }
        if (pass == kPasses) {
            logMessage(kLogFatal, "[ServiceManager] Failed to %1 all services after retries",
                       change.verb);
            return false;
        }
        logMessage(kLogWarn, "[ServiceManager] Not all services %1, waiting %2s before retry %3",
                   change.past, waitMs / 1000.0, pass);
        std::this_thread::sleep_for(std::chrono::milliseconds(waitMs));
    }
}

bool ServiceManager::changeOne(const Change& change, const QString& unit) const
{
    if (matches(activeState(unit), change.goal)) {
        logMessage(kLogDebug, "[ServiceManager] Service %1 already %2", unit, change.state);
        return true;
    }
    logMessage(kLogInfo, "[ServiceManager] %1 service: %2", change.heading, unit);
    const ProcessOutcome outcome = runSystemctl({change.verb, unit}, m_control.commandMs);
    if (hasNotFinished(outcome)) {
        logMessage(kLogFatal, "[ServiceManager] Timeout %1 service %2: %3", change.doing, unit,
                   outcome.errorText);
    } else if (outcome.end == End::Crashed) {
        logMessage(kLogFatal, "[ServiceManager] systemctl crashed while %1 service %2: %3",
                   change.doing, unit, outcome.errorText);
    } else if (outcome.exitCode != 0 && change.goal == ExpectedServiceState::Stopped &&
               saysNotInstalled(outcome)) {
        logMessage(kLogDebug, "[ServiceManager] Service %1 is not installed, treating as stopped",
                   unit);
        return true;
    } else if (outcome.exitCode != 0) {
        logMessage(kLogFatal,
                   "[ServiceManager] systemctl %1 returned non-zero exit code %2 for %3: %4",
                   change.verb, outcome.exitCode, unit, outcome.errorOutput);
    } else if (matches(activeState(unit), change.goal)) {
        logMessage(kLogInfo, "[ServiceManager] Service %1: %2", change.past, unit);
        return true;
    } else {
        logMessage(kLogFatal,
                   "[ServiceManager] Service %1 did not reach %2 state after systemctl %3", unit,
                   change.state, change.verb);
    }
    return false;
}

bool ServiceManager::verify(ExpectedServiceState expected) const
{
    if (m_units.isEmpty())
        logMessage(kLogWarn, "[ServiceManager] No services to verify");
    for (const QString& unit : m_units) {
        if (!matches(activeState(unit), expected)) {
            logMessage(kLogDebug, "[ServiceManager] Service %1 does not match expected state %2",
                       unit, expected);
            return false;
        }
    }
    return !m_units.isEmpty();
}
