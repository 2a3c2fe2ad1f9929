// What a device knows about one of its servers and boosters, and the orders in which it prefers
// them.
#pragma once

#include <QList>
#include <QMetaType>
#include <QString>

#include <memory>

namespace ZT {

struct BoosterServerStatus {
    enum Status : qint32 { Unknown = 0, Unreachable = 1, Reachable = 2 };

    QString host;
    quint16 port = 0; // the base port
    Status status = Unknown;
    qint32 latencyMs = -1; // of the connection that succeeded
    bool viaAlternatePort = false;

    QString toString() const;
};
using BoosterServerStatuses = QList<BoosterServerStatus>;

// The same host, letter for letter, on the same port, however it is doing.
bool serverEndpointEquals(const BoosterServerStatus& one, const BoosterServerStatus& other);
inline bool operator==(const BoosterServerStatus& one, const BoosterServerStatus& other)
{
    return serverEndpointEquals(one, other);
}

class BoosterServerPickStrategy {
public:
    virtual ~BoosterServerPickStrategy() = default;

    // Best first, without the unreachable ones.
    virtual BoosterServerStatuses orderCandidates(const BoosterServerStatuses& statuses) const = 0;
    // What is worth changing to: the leading servers of `ordered` that are new or have moved up
    // since `previous`; or `current` alone, when it leads and answers on its alternate port.
    virtual BoosterServerStatuses preferredServers(const BoosterServerStatuses& ordered,
                                                   const BoosterServerStatuses& previous,
                                                   const BoosterServerStatus& current) const;
    // The same for two lists that aren't ordered yet, such as those of `statusUpdated`.
    BoosterServerStatuses pick(const BoosterServerStatuses& statuses,
                               const BoosterServerStatuses& previous,
                               const BoosterServerStatus& current) const;
};

// As configured; those that haven't been probed last.
class BoosterServerPriorityPickStrategy : public BoosterServerPickStrategy {
public:
    BoosterServerStatuses orderCandidates(const BoosterServerStatuses& statuses) const override;
};

// The fastest first; before them those that haven't been probed.
class BoosterServerLatencyPickStrategy : public BoosterServerPickStrategy {
public:
    BoosterServerStatuses orderCandidates(const BoosterServerStatuses& statuses) const override;
};

std::unique_ptr<BoosterServerPriorityPickStrategy> makePriorityPickStrategy();

} // namespace ZT

Q_DECLARE_METATYPE(ZT::BoosterServerStatus)
