/*
 * Sends device records to the inventory service and fetches its description of components, field
 * types and reports. The fetch is a chain of three requests, each started by the handler of the
 * answer before it. m_isMetadataWanted remembers that a fetch is due and m_isFetchingMetadata that
 * a chain is running. Going offline makes a fetch due, a successful check starts it, and a failure
 * at any step ends the chain and schedules a new one from the beginning.
 */
#include "rest/inventory_client.h"

#include "inventory/ZTIDesktopClient.h"
#include "inventory/component_registry.h"
#include "rest/lasting_calls.h"
#include "runtime/log.h"
#include "runtime/singleton.h"

namespace {

constexpr const char* kComponentInformation = "component information";
constexpr const char* kReportDefinition = "report definition";
constexpr std::chrono::milliseconds kTimeOfRecord{100};

} // namespace

InventoryClient::InventoryClient() : DjangoRestClient("127.0.0.1", 20445, "inv/api/v1")
{
    // A service that comes back, or another one, may describe itself differently.
    connect(this, &DjangoRestClient::statusChanged, this, [this](bool online) {
        if (!online)
            m_isMetadataWanted = true;
    });
}

InventoryClient& InventoryClient::instance()
{
    return mainThreadSingleton<InventoryClient>();
}

NetworkReply InventoryClient::updateOrCreateClient(const QVariantList& records,
                                                   const QString& className, const QString& iosType,
                                                   bool alreadyLocked) const
{
    const QString path =
        fillText("client/update_or_create/?model_name=%1&ios_type=%2&already_locked=%3",
                 encodeForUrl(className), encodeForUrl(iosType), int(alreadyLocked));
    RestCall call{.verb = "POST", .path = path, .body = toJsonBody(toRestVariant(records))};
    // A console waits for it. Only thousands of records may take minutes.
    const std::chrono::milliseconds longest =
        kDefaultTransferTimeout + records.size() * kTimeOfRecord;
    // A computer's record gets a single attempt with this timeout. For other classes the call
    // keeps its own timeout, and the span goes into longestWait, cut to whole seconds.
    if (className == ZTIDesktopClient::className()) {
        call.timeout = longest;
        return this->call(call);
    }
    std::vector<ucgid_t> clients;
    for (const QVariant& record : records)
        clients.push_back(record.toMap().value(QStringLiteral("zephtor_id")).toULongLong());
    return callUntilAnswered(
        {.service = this,
         .call = call,
         .about = std::move(clients),
         .longestWait = std::chrono::duration_cast<std::chrono::seconds>(longest)});
}

void InventoryClient::onServiceAnswered()
{
    // This runs after each successful check, so without the flag everything would be fetched again
    // every 30 seconds.
    if (m_isMetadataWanted)
        buildMetadata();
}

void InventoryClient::buildMetadata()
{
    // Set before the early return, so that a call while offline or during a fetch isn't lost. The
    // next successful check or the end of the running chain picks it up.
    m_isMetadataWanted = true;
    if (!isOnline() || m_isFetchingMetadata)
        return;
    // Cleared at the start and not at the end: a call or an outage during the chain sets it again
    // and so leads to another round.
    m_isMetadataWanted = false;
    m_isFetchingMetadata = true;
    getWithCallback("component/", this, &InventoryClient::onComponentsReceived);
}

void InventoryClient::onComponentsReceived(const NetworkReply& reply)
{
    const QVariant answer = reply.json();
    // An answer that isn't a JSON object ends the chain like a failure, before the registry is
    // touched.
    if (reply.failed() || answer.typeId() != QMetaType::QVariantMap)
        return onMetadataFailed(kComponentInformation, reply);
    rebuildComponentRegistry(answer.toMap());
    getWithCallback("field_type/", this, &InventoryClient::onFieldTypesReceived);
}

void InventoryClient::onFieldTypesReceived(const NetworkReply& reply)
{
    const QVariant answer = reply.json();
    if (reply.failed() || answer.typeId() != QMetaType::QVariantMap)
        return onMetadataFailed(kComponentInformation, reply);
    rebuildFieldTypeRegistry(answer.toMap());
    getWithCallback("notifications/report_metadata/", this,
                    &InventoryClient::onReportMetadataReceived);
}

void InventoryClient::onReportMetadataReceived(const NetworkReply& reply)
{
    if (reply.failed())
        return onMetadataFailed(kReportDefinition, reply);
    rebuildReportMetadata(reply.json().toList()); // anything else stands for none
    m_isFetchingMetadata = false;
    m_metadataRetry.reset();
    // Also when something has changed in the meantime: a service that is asked again faster than it
    // answers would never be ready.
    emit buildMetadataFinished();
    // m_isFetchingMetadata has to be false by now, or buildMetadata would only take note and
    // return.
    if (m_isMetadataWanted)
        buildMetadata();
}

void InventoryClient::onMetadataFailed(const char* what, const NetworkReply& reply)
{
    logMessage(kLogFatal, "Error %1 while retrieving %2 from server: %3", reply.status, what,
               reply.failed() ? reply.toString() : QStringLiteral("the answer has another form"));
    // Both flags must be set before the retry. Its callback does nothing unless metadata is
    // wanted, and buildMetadata returns while a fetch seems to be running. If the service is
    // offline when the retry comes, the wish stays for the next successful check.
    m_isFetchingMetadata = false;
    m_isMetadataWanted = true;
    m_metadataRetry.later();
}
