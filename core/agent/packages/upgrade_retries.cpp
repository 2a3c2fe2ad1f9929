/*
 * Decides, from a record that the caller keeps, whether an upgrade that failed may be tried again
 * now. Each result either clears the record or raises its count; the next question about the same
 * version derives the wait from that count and from the time of the last failure. Nothing here
 * sleeps or sets a timer, so the caller has to ask again.
 */
#include "agent/packages/upgrade_retries.h"

#include "runtime/clock.h"
#include "runtime/log.h"

#include <QRegularExpression>

namespace {

constexpr qint64 kClockToleranceSeconds = 300;

}

void recordUpgradeResult(UpgradeRetryState& state, const QString& version, bool succeeded)
{
    // The count goes on whatever version the record held before. It is shouldAttemptUpgrade that
    // sets it to zero for another version, so that one has to be asked first.
    state = succeeded ? UpgradeRetryState()
                      : UpgradeRetryState{state.attempts + 1, currentUtcDateTime(), version};
    if (succeeded)
        logMessage(kLogDebug, "Upgrade successful, retry state reset");
    else
        logMessage(kLogDebug, "Upgrade attempt failed for version %1 (attempt %2)", version,
                   state.attempts);
}

bool shouldAttemptUpgrade(UpgradeRetryState& state, const QString& version, int freeAttempts,
                          qint64 baseDelaySeconds, qint64 maxDelaySeconds, int escalationLimit)
{
    if (version != state.version) {
        state.attempts = 0;
        state.version = version;
        logMessage(kLogDebug, "New version detected (%1), resetting retry counter", version);
        return true;
    }
    if (state.attempts < freeAttempts)
        return true;
    const auto escalation = unsigned(state.attempts - freeAttempts);
    if (escalation >= unsigned(escalationLimit)) {
        logMessage(kLogInfo,
                   "Upgrade retry limit reached for version %1 after %2 attempts; waiting for an "
                   "explicit reschedule or target change",
                   version, state.attempts);
        return false;
    }
    // Doubles once per escalation, and the last step adds only what is left up to the maximum, so
    // the sum can't overflow. With a base of 60, a maximum of 300 and escalation 3: 120, 240, 300.
    qint64 delay = qMin(baseDelaySeconds, maxDelaySeconds);
    for (unsigned i = 0; i < escalation && delay > 0 && delay < maxDelaySeconds; ++i)
        delay += qMin(delay, maxDelaySeconds - delay);
    // Without free attempts, the first one has nothing to wait from; nor has one after an attempt
    // that a clock has dated which was ahead.
    qint64 elapsed =
        state.lastAttempt.isValid() ? state.lastAttempt.secsTo(currentUtcDateTime()) : delay;
    // A smaller step back of the clock only lengthens the wait: 120 seconds back with a delay of
    // 60 leaves 180.
    if (elapsed < -kClockToleranceSeconds)
        elapsed = delay;
    if (elapsed < delay)
        logMessage(kLogInfo,
                   "Upgrade backoff in effect for version %1 (attempt %2, escalation %3): %4s "
                   "remaining of %5s",
                   version, state.attempts, escalation, delay - elapsed, delay);
    return elapsed >= delay;
}

void recordIndeterminateInstallerResult(IndeterminateInstallerResult& record,
                                        const QString& version, InstallStatus status)
{
    record = {status, currentUtcDateTime(), version};
    logMessage(
        kLogInfo,
        "Deferring further upgrade attempts for version %1 after an indeterminate installer result",
        version);
}

InstallerVersion parseInstallerVersion(const QString& text)
{
    static const QRegularExpression form(QStringLiteral(R"(^(\d+\.\d+\.\d+)(?:\.(\S+))?$)"));
    const QRegularExpressionMatch match = form.match(text.trimmed());
    return {match.captured(1), match.captured(2), match.hasMatch()};
}
