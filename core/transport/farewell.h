// The last part of every accepted connection, once its socket has sent the answer and said
// good-bye.
//
// The system answers bytes that reach a closed connection, or lie unread in it, with a reset, and
// the peer loses what it hasn't got yet. So the connection stays, and what comes is thrown away,
// until the peer has closed it, has got everything, or takes nothing for too long. One that has
// sent more than was read may do so again, and gets time to read what it has got.
#pragma once

#include "runtime/peer_shares.h"
#include "transport/accepted_connection.h"
#include "transport/connection_place.h"

#include <QByteArray>
#include <QElapsedTimer>

#include <functional>
#include <vector>

namespace ZT {

struct Farewell {
    ConnectionPlace place;
    PeerShares<QByteArray>::Share shareOfCertificate;
    // Called on any thread when the peer has got everything, or has closed when everything was on
    // its way; never when the connection ends before that.
    // They must not throw.
    std::vector<std::function<void()>> whenTaken;
    bool peerTalks = false;
    AcceptedConnection connection;

    int unsent = -1;
    QElapsedTimer sinceProgress = {};
    int pause = 10; // until the next look, in milliseconds
};

// Any thread may call; returns at once.
void bidFarewell(Farewell farewell);
// Closes all that linger.
void endFarewells();

// How much of what was written the peer hasn't confirmed; -1 when that can't be told.
int unconfirmedBytes(qintptr descriptor);

} // namespace ZT
