// Asks the web application to resolve conflicts between a newcomer and a client, as the preferences
// want it. Two calls are under way at most: each may take seconds, in the queue in which
// everybody's calls wait. On the cycle's thread only, which needs an event loop.
#pragma once

#include "runtime/ids.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <deque>
#include <unordered_set>
#include <vector>

class QObject;
struct NetworkReply;

struct Conflict {
    quint32 oldRow = 0;
    quint32 newRow = 0;
    ucgid_t group = 0; // for a newcomer that stays beside the client
    gpb_server::ConflictResolutionType type = gpb_server::kConflictResolutionNotSet;
};

class ConflictResolution {
public:
    // `context` lives on that thread, and as long as this.
    explicit ConflictResolution(QObject& context) : m_context(context) {}

    // Leaves out those whose new row is waiting or under way already.
    void resolve(const std::vector<Conflict>& conflicts);

private:
    void sendNext();
    void handleReply(const NetworkReply& reply, quint32 newRow);

    QObject& m_context;
    std::deque<Conflict> m_waiting;
    std::unordered_set<quint32> m_newRows; // of those that wait or are under way
    int m_underWay = 0;
};
