// Asks the web application to resolve conflicts between a newcomer and a client, as the preferences
// want it. Two calls are under way at most: each may take seconds, in the queue in which
// everybody's calls wait. What isn't sent within half a minute comes back with a later logon: by
// then its rows may belong to others. On the cycle's thread only, which needs an event loop.
#pragma once

#include "runtime/ids.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QDeadlineTimer>

#include <deque>
#include <vector>

class QObject;
struct NetworkReply;

struct Conflict {
    quint32 oldRow = 0; // 0: the client isn't part of the model yet
    quint32 newRow = 0;
    ucgid_t group = 0; // for a newcomer that stays beside the client
    gpb_server::ConflictResolutionType type = gpb_server::kConflictResolutionNotSet;
};

class ConflictResolution {
public:
    // `context` lives on that thread, and as long as this.
    explicit ConflictResolution(QObject& context) : m_context(context) {}

    // Takes the place of what waits.
    void resolve(const std::vector<Conflict>& conflicts);
    // Whether a call speaks of the row. Until its answer no other machine may get that, nor another
    // call speak of it: the web application would take one for the other.
    bool isUnderWay(quint32 row) const;

private:
    void sendNext();
    void handleReply(const NetworkReply& reply, quint32 newRow);

    QObject& m_context;
    std::deque<Conflict> m_waiting;
    QDeadlineTimer m_endOfWaiting;
    std::vector<Conflict> m_underWay;
};
