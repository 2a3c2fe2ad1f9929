#include "ztxfilesets/client_requests.h"

#include "admindb/settings/preferences.h"
#include "messaging/server_message_security.h"
#include "proto/messages.h"
#include "rest/clients.h"
#include "rest/device_revocations.h"
#include "rest/django_service.h"
#include "rest/revocation_refresh.h"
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

// A revision's addresses take many times the bytes of its item in a request. So an answer to a
// larger request could only say that there are no such revisions, and everybody else would wait for
// it.
constexpr int kLeastGrowth = 16;

// The preferences say where the auth service is, which has the revocation list.
void locateAuthService()
{
    const auto closeDatabase = qScopeGuard([] { ZT::DatabaseMgr::releaseThreadConnection(); });
    ZT::DjangoService::instance().pushMdmServerConfiguration(
        DB_Preferences::getPreferences(ZT::DatabaseMgr::getConnection(), true));
}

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
        locateAuthService();
        m_bus.setSecurityHandler(std::make_unique<msg::nats::ServerMessageSecurityHandler>(&m_bus));
    } catch (const std::exception& error) {
        m_failures.log(kLogWarn, "Devices can't be told from strangers yet, trying again: %1",
                       error.what());
        return QTimer::singleShot(m_retryPeriod, this, &ClientRequestHandlerThread::start);
    }
    RevocationRefresh& revocations = judgeDevices(*this, m_bus);
    followPreferences(revocations);
    waitForRevocationLists(revocations);

    m_bus.addEncryptedSubject(nats_subjects::kClientServerHttpsFilesetsMetadata);
    m_subscription =
        msg::makeSubscription({{}, {}, nats_subjects::kClientServerHttpsFilesetsMetadata});
    connect(m_subscription.get(), &msg::Subscription::messageReceived, this,
            &ClientRequestHandlerThread::enqueue, Qt::DirectConnection);
    m_bus.subscribeTo(m_subscription.get());
    logMessage(kLogInfo, "starting client request handler.");
}

void ClientRequestHandlerThread::followPreferences(RevocationRefresh& revocations)
{
    const auto read = [this, &revocations] {
        try {
            locateAuthService();
            revocations.refresh();
        } catch (const std::exception& error) {
            m_failures.log(kLogWarn, "The changed preferences can't be read: %1", error.what());
        }
    };
    m_preferencesReader.setMaxThreadCount(1);
    const auto readSoon = [this, read] {
        m_preferencesReader.clear(); // one that waits is enough
        m_preferencesReader.start(read);
    };
    msg::nats::subscribe(m_bus, {{}, {}, nats_subjects::kServerMdmConfigChanged}, this,
                         [readSoon](const msg::Message&) { readSoon(); });
    // A notice got lost while there was no connection.
    connect(&m_bus, &msg::nats::MessagingController::connected, this, readSoon);
}

// On a thread of the bus.
void ClientRequestHandlerThread::enqueue(const msg::Message& message)
{
    if (message.data.size() > m_bus.maxPayload() / kLeastGrowth) {
        m_failures.log(kLogWarn, "Refusing a request of %1 bytes from client %2: it is too large",
                       message.data.size(), message.origin.id);
        return m_bus.replyUnavailable(message);
    }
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
