// Tells devices where they can download revisions. Only a device that proves who it is, with a
// certificate that isn't revoked, gets an answer: an address is all it takes to read an object.
//
// Made on the main thread, then moved to a thread of its own and started there.
#pragma once

#include "messaging/messaging_controller.h"
#include "runtime/budget.h"
#include "runtime/log_throttle.h"

#include <QThreadPool>

class RevocationRefresh;
class SyncManager;

class ClientRequestHandlerThread : public QObject {
public:
    ClientRequestHandlerThread(msg::nats::MessagingController& bus, const SyncManager& syncManager,
                               std::chrono::milliseconds retryPeriod);
    ~ClientRequestHandlerThread() override;

    // The devices' certificates lie in the database. Until it has answered, this tries again and
    // again, and the bus tells devices that nobody serves them.
    void start();

private:
    void followPreferences(RevocationRefresh& revocations);
    void enqueue(const msg::Message& message);
    void handleRequest(const msg::Message& message);

    msg::nats::MessagingController& m_bus;
    const SyncManager& m_syncManager;
    const std::chrono::milliseconds m_retryPeriod;
    LogThrottle m_failures;
    std::unique_ptr<msg::Subscription> m_subscription;
    QThreadPool m_preferencesReader; // devices don't wait for the database
};
