#include "transport/booster_status.h"

#include "runtime/text.h"

#include <algorithm>

namespace ZT {

namespace {

BoosterServerStatuses candidatesOf(const BoosterServerStatuses& statuses)
{
    BoosterServerStatuses reachable;
    BoosterServerStatuses unknown;
    for (const BoosterServerStatus& server : statuses) {
        if (server.status == BoosterServerStatus::Reachable && server.latencyMs >= 0)
            reachable << server;
        else if (server.status == BoosterServerStatus::Unknown)
            unknown << server;
    }
    return reachable + unknown;
}

} // namespace

QString BoosterServerStatus::toString() const
{
    const char* word = status == Reachable     ? "reachable"
                       : status == Unreachable ? "unreachable"
                                               : "unknown";
    return fillText("BoosterServerStatus{host=%1 port=%2 status=%3}", host, port, word);
}

bool serverEndpointEquals(const BoosterServerStatus& one, const BoosterServerStatus& other)
{
    return one.host == other.host && one.port == other.port &&
           one.viaAlternatePort == other.viaAlternatePort;
}

BoosterServerStatuses
BoosterServerPickStrategy::preferredServers(const BoosterServerStatuses& ordered,
                                            const BoosterServerStatuses& previous,
                                            const BoosterServerStatus& current) const
{
    BoosterServerStatuses preferred;
    for (const BoosterServerStatus& server : ordered) {
        const qsizetype place = preferred.size();
        if (place == 0 && server.viaAlternatePort && server.host == current.host &&
            server.port == current.port)
            return {server};
        if (const qsizetype before = previous.indexOf(server); before >= 0 && before <= place)
            break;
        preferred << server;
    }
    return preferred;
}

BoosterServerStatuses BoosterServerPickStrategy::pick(const BoosterServerStatuses& statuses,
                                                      const BoosterServerStatuses& previous,
                                                      const BoosterServerStatus& current) const
{
    return preferredServers(orderCandidates(statuses), orderCandidates(previous), current);
}

BoosterServerStatuses
BoosterServerPriorityPickStrategy::orderCandidates(const BoosterServerStatuses& statuses) const
{
    return candidatesOf(statuses);
}

BoosterServerStatuses
BoosterServerLatencyPickStrategy::orderCandidates(const BoosterServerStatuses& statuses) const
{
    BoosterServerStatuses candidates = candidatesOf(statuses);
    std::ranges::stable_sort(candidates, {}, &BoosterServerStatus::latencyMs);
    return candidates;
}

std::unique_ptr<BoosterServerPriorityPickStrategy> makePriorityPickStrategy()
{
    return std::make_unique<BoosterServerPriorityPickStrategy>();
}

} // namespace ZT
