#include "ztxfilesets/client_requests.h"

#include "admindb/settings/preferences.h"
#include "messaging/server_message_security.h"
#include "proto/messages.h"
#include "rest/clients.h"
#include "rest/device_revocations.h"
#include "rest/django_service.h"
#include "runtime/db/database_mgr.h"
#include "runtime/metrics.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/process/crash_handler.h"
#include "ztxfilesets/sync_manager.h"

#include <QTimer>

namespace {

// For the requests that wait their turn. They outlast the handler, in its thread's queue.
Budget waitingPlaces(20'000);
Budget waitingBytes(64 << 20, 4 << 10);

} // namespace

ClientRequestHandlerThread::ClientRequestHandlerThread(msg::nats::MessagingController& bus,
                                                       const SyncManager& syncManager,
                                                       std::chrono::milliseconds retryPeriod)
    : m_bus(bus), m_syncManager(syncManager), m_retryPeriod(retryPeriod)
{
    AuthRestClient::instance(); // belongs to the main thread
}

ClientRequestHandlerThread::~ClientRequestHandlerThread()
{
    m_subscription.reset();
}

void ClientRequestHandlerThread::start()
{
    reportStackOverflowsOfThisThread();
    try {
        const auto closeDatabase = qScopeGuard([] { ZT::DatabaseMgr::releaseThreadConnection(); });
        // They say where the auth service is, which has the revocation list.
        ZT::DjangoService::instance().pushMdmServerConfiguration(
            DB_Preferences::getPreferences(ZT::DatabaseMgr::getConnection(), true));
        m_bus.setSecurityHandler(std::make_unique<msg::nats::ServerMessageSecurityHandler>(&m_bus));
    } catch (const std::exception& error) {
        m_failures.log(kLogWarn, "Devices can't be told from strangers yet, trying again: %1",
                       error.what());
        return QTimer::singleShot(m_retryPeriod, this, &ClientRequestHandlerThread::start);
    }
    waitForRevocationLists(judgeDevices(*this, m_bus));

    m_bus.addEncryptedSubject(nats_subjects::kClientServerHttpsFilesetsMetadata);
    m_subscription =
        msg::makeSubscription({{}, {}, nats_subjects::kClientServerHttpsFilesetsMetadata});
    connect(m_subscription.get(), &msg::Subscription::messageReceived, this,
            &ClientRequestHandlerThread::enqueue, Qt::DirectConnection);
    m_bus.subscribeTo(m_subscription.get());
    logMessage(kLogInfo, "starting client request handler.");
}

// On a thread of the bus.
void ClientRequestHandlerThread::enqueue(const msg::Message& message)
{
    const auto shares = std::make_shared<std::pair<Budget::Share, Budget::Share>>(
        waitingPlaces.take(1), waitingBytes.take(message.memorySize()));
    if (shares->first && shares->second) {
        QMetaObject::invokeMethod(
            this, [this, message, shares] { handleRequest(message); }, Qt::QueuedConnection);
        return;
    }
    m_failures.log(kLogWarn, "Too many requests wait: refusing one of %1 bytes from client %2",
                   message.data.size(), message.origin.id);
    m_bus.replyUnavailable(message);
}

void ClientRequestHandlerThread::handleRequest(const msg::Message& message)
try {
    gpb_https_filesets::RevisionMetadataRequest request;
    (void)readProtobufFromByteArray(request, message.data); // what could be read is answered
    const auto answer = m_syncManager.revisionMetadata(request, m_bus.maxPayload());
    if (!answer) {
        m_bus.replyUnavailable(message);
        throw std::length_error("the answer is too large for the message bus");
    }
    m_bus.reply(message, serializeToByteArray(*answer));
    static Monitoring::Counter requests("http_filesets_files_count_requests",
                                        "total count of http fileset requests");
    requests.increment();
} catch (const std::exception& error) {
    m_failures.log(kLogWarn, "Request of client %1 for revisions not answered: %2",
                   message.origin.id, error.what());
}
