// The application object of both server processes: what the process tells the others goes through
// it, and an exception that escapes an event handler ends there.
#pragma once

#include "messaging/message.h"

#include <QCoreApplication>

namespace gpb_server {
class ChangeVectorResponse;
}

namespace msg::nats {
class MessagingController;
}
class RestrictionManager;

class ZTServerApplication : public QCoreApplication {
public:
    ZTServerApplication(int& argc, char** argv);
    ~ZTServerApplication() override;

    static ZTServerApplication* instance()
    {
        return static_cast<ZTServerApplication*>(QCoreApplication::instance());
    }

    // The process's only one; it isn't owned. Until it is set, publishing does nothing.
    void setMessagingController(msg::nats::MessagingController* controller)
    {
        m_controller = controller;
    }
    msg::nats::MessagingController* messagingController() const { return m_controller; }

    // Any thread may publish; nothing waits for the delivery.
    void publish(const msg::Message& message) const;
    void publishJson(const QJsonObject& body, const QByteArray& subject) const;
    void publishChangePackets(const gpb_server::ChangeVectorResponse& packets) const;
    void publishRefreshSmartGroup(const QByteArray& definition) const;
    void publishRefreshAllSmartGroups() const;
    void publishMdmConfigChanged() const;
    void publishServerFilterDataChanged() const;

    // The objects that administrators hold. Created by the first call, which comes on the main
    // thread once the controller is set; later calls from any thread.
    RestrictionManager& restrictionManager();

    bool notify(QObject* receiver, QEvent* event) override;

private:
    msg::nats::MessagingController* m_controller = nullptr;
    std::unique_ptr<RestrictionManager> m_restrictions;
};
