// When an upgrade that has failed is tried again. The caller keeps the records between attempts.
#pragma once

#include <QDateTime>

enum class InstallStatus : qint32;

struct UpgradeRetryState {
    qint32 attempts = 0; // that failed for this version
    QDateTime lastAttempt = {};
    QString version = {};
};

void recordUpgradeResult(UpgradeRetryState& state, const QString& version, bool succeeded);

// The free attempts follow each other at once; each further one waits twice as long as the one
// before, up to the maximum, and there are `escalationLimit` of them. Another version starts anew.
bool shouldAttemptUpgrade(UpgradeRetryState& state, const QString& version, int freeAttempts,
                          qint64 baseDelaySeconds, qint64 maxDelaySeconds, int escalationLimit);

// An installation of which nobody knows how far it got.
struct IndeterminateInstallerResult {
    InstallStatus status = {};
    QDateTime time = {};
    QString version = {};
};
void recordIndeterminateInstallerResult(IndeterminateInstallerResult& record,
                                        const QString& version, InstallStatus status);

struct InstallerVersion {
    QString version = {};  // three numbers
    QString revision = {}; // what follows a further dot
    bool valid = false;
};
InstallerVersion parseInstallerVersion(const QString& text);
