// What a process that answers devices does before the first of them, on the thread of `owner`.
#pragma once

class QObject;
class RevocationRefresh;

namespace msg::nats {
class MessagingController;
}

// Follows whose certificates devices present, and which of them have been revoked, for as long as
// `owner` lives.
RevocationRefresh& judgeDevices(QObject& owner, msg::nats::MessagingController& controller);

// So that a revoked device finds the door closed from the first moment on. Where the lists don't
// come, the process serves without them and goes on trying.
void waitForRevocationLists(RevocationRefresh& revocations);
