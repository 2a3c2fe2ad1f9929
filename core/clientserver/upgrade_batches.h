// Upgrades of the client software go out a few clients at a time, for each version, and pause when
// too many have failed. Any thread may call. Nothing is stored: a restart hands the slots out anew.
#pragma once

#include "admindb/clients/client_upgrades.h"

#include <chrono>
#include <mutex>

namespace gpb_client {
class TickleResponse;
}

class UpgradeBatches {
public:
    using Time = std::chrono::steady_clock::time_point;

    // Puts into `answer` what the client is offered. An upgrade takes a slot of its version's
    // batch, or keeps the one that the client has.
    void offerUpgrade(ucgid_t client, const ClientUpgradeInfo& info, int batchSize,
                      int errorThreshold, Time now, gpb_client::TickleResponse& answer);

    // Frees the slots of clients that are through or have taken too long, and counts the failures
    // of each version anew.
    void checkClientUpgradePause(const ClientUpgrades& clients, int errorThreshold, Time now);

private:
    struct Tracker {
        std::unordered_map<ucgid_t, Time> batch; // since when
        int failures = 0;
        bool isPaused = false; // as the log has last told it
    };

    bool requestSlot(ucgid_t client, const QString& target, int batchSize, int errorThreshold,
                     Time now);

    std::mutex m_mutex;
    std::unordered_map<QString, Tracker> m_trackers; // by "version:revision"
};
