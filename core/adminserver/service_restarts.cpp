#include "adminserver/service_restarts.h"

#include "admindb/result_codes.h"
#include "runtime/log.h"
#include "runtime/paths.h"
#include "runtime/process/process_executor.h"

#include <chrono>

using namespace std::chrono_literals;

namespace {

constexpr char kGrafanaTimedOut[] = "The attempt to restart Grafana service timed out.";

bool hasTimedOut(const ProcessOutcome& outcome)
{
    return outcome.end == ProcessOutcome::End::TimedOut;
}

// Tells the log of every failure; `what` completes "Failed to".
ProcessOutcome control(const QStringList& words, std::chrono::milliseconds timeout,
                       const char* what, const char* timeoutText)
{
    const ProcessOutcome outcome = runProcess({.program = serviceControlToolPath(),
                                               .arguments = words,
                                               .timeoutMs = int(timeout.count())});
    if (hasTimedOut(outcome))
        logMessage(kLogFatal, "%1", timeoutText);
    else if (!outcome.succeeded())
        logMessage(kLogFatal, "Failed to %1 with error: %2", what,
                   outcome.end == ProcessOutcome::End::Exited
                       ? QString::fromLocal8Bit(outcome.errorOutput).trimmed()
                       : outcome.errorText);
    return outcome;
}

int resultOf(const ProcessOutcome& outcome)
{
    return outcome.end == ProcessOutcome::End::Exited ? outcome.exitCode
                                                      : admin_result::kUnexpectedError;
}

int restartApache()
{
    constexpr char kWhat[] = "restart web services";
    const ProcessOutcome graceful =
        control({"mdm", "graceful"}, 120s, kWhat,
                "Failed to restart apache gracefully, performing apache restart");
    if (!hasTimedOut(graceful))
        return resultOf(graceful);
    const ProcessOutcome forced = control({"apache", "restart"}, 120s, kWhat,
                                          "The attempt to restart web services timed out.");
    return hasTimedOut(forced) ? admin_result::kApacheRestartTimedOut : resultOf(forced);
}

} // namespace

void restartNats()
{
    logMessage(kLogInfo, "Restarting NATS services.");
    if (control({"nats", "restart"}, 60s, "restart NATS services",
                "[restartNats] restarting NATS timed out")
            .succeeded())
        logMessage(kLogInfo, "Restarted NATS services successfully.");
}

int restartWebServices()
{
    logMessage(kLogInfo, "Restarting web services.");
    control({"grafana", "stop"}, 60s, "stop Grafana service",
            "The attempt to stop Grafana service timed out.");
    const int result = restartApache();
    control({"grafana", "start"}, 60s, "start Grafana service", kGrafanaTimedOut);
    if (result == 0)
        logMessage(kLogInfo, "Restarted web services successfully.");
    return result;
}

int restartGrafanaService()
{
    logMessage(kLogInfo, "Restarting Grafana service.");
    return resultOf(
        control({"grafana", "restart"}, 30s, "restart Grafana service", kGrafanaTimedOut));
}
