// Change packets as the message bus takes them: it drops a message above its limit as a whole.
#pragma once

#include <QByteArrayList>

namespace gpb_server {
class ChangeVectorResponse;
}

// The packets in their order, as JSON texts of ChangeVectorResponse of at most `limit` bytes each.
//
// A packet that is too large by itself becomes several with the same head and a share of its lists.
// One whose payloads are too large goes without them, and at worst as its keys alone; the log
// tells.
QByteArrayList changeMessages(const gpb_server::ChangeVectorResponse& packets, qsizetype limit);
