/*
 * Gives the process one place to publish from, and a last stop for exceptions in event handlers.
 * The specific functions build a JSON body and pass it through publishJson to publish, which hands
 * it to the controller, or drops it while there is none. Change packets take their own way,
 * because making their messages needs the controller's payload limit.
 */
#include "server/application.h"

#include "messaging/change_messages.h"
#include "messaging/messaging_controller.h"
#include "rest/json.h"
#include "rest/restriction_manager.h"
#include "runtime/log.h"
#include "runtime/names/nats_subjects.h"

ZTServerApplication::ZTServerApplication(int& argc, char** argv) : QCoreApplication(argc, argv) {}
// Defined here because destroying the unique_ptr needs the complete RestrictionManager, which the
// header only declares.
ZTServerApplication::~ZTServerApplication() = default;

RestrictionManager& ZTServerApplication::restrictionManager()
{
    // The manager is given the controller as it stands at this first call.
    if (!m_restrictions)
        m_restrictions = std::make_unique<RestrictionManager>(nullptr, m_controller);
    return *m_restrictions;
}

void ZTServerApplication::publish(const msg::Message& message) const
{
    if (m_controller)
        m_controller->publish(message);
}

void ZTServerApplication::publishJson(const QJsonObject& body, const QByteArray& subject) const
{
    publish({subject, toJsonBytes(body), nullptr, 0});
}

void ZTServerApplication::publishChangePackets(
    const gpb_server::ChangeVectorResponse& packets) const
{
    if (!m_controller)
        return;
    for (const QByteArray& json : changeMessages(packets, m_controller->maxPayload()))
        publish({nats_subjects::kServerChangePackets, json, nullptr, 0});
}

void ZTServerApplication::publishRefreshSmartGroup(const QByteArray& definition) const
{
    // The definition is bytes, which a JSON string can't hold as they are; Base64 makes them plain
    // ASCII.
    publishJson({{"mime_data", QString::fromLatin1(definition.toBase64())}},
                nats_subjects::kServerRefreshSmartGroup);
}

void ZTServerApplication::publishRefreshAllSmartGroups() const
{
    publishJson({}, nats_subjects::kServerRefreshAllSmartGroups);
}

void ZTServerApplication::publishMdmConfigChanged() const
{
    publishJson({}, nats_subjects::kServerMdmConfigChanged);
}

void ZTServerApplication::publishServerFilterDataChanged() const
{
    publishJson({}, nats_subjects::kServerServerFilterDataChanged);
}

bool ZTServerApplication::notify(QObject* receiver, QEvent* event)
{
    try {
        // Qt doesn't support exceptions passing through its event loop. False reports the event as
        // not handled, and the loop goes on.
        return QCoreApplication::notify(receiver, event);
    } catch (const std::exception& error) {
        logMessage(kLogFatal, "Caught exception: %1", error.what());
        return false;
    }
}
