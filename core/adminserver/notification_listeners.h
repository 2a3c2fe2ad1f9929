// What the admin server process hears from the companion web application. Each listener receives
// on its own thread from its construction until its end; without a controller it receives nothing.
#pragma once

#include "messaging/message.h"

namespace msg {
class MessagingControllerBase;
}

// Writes what administrators do in the web application ("api.auditlog") into the audit file.
class MDMAuditLogReceiver : public QObject {
public:
    MDMAuditLogReceiver(QObject* parent, msg::MessagingControllerBase* controller);

private:
    void writeToAuditFile(const msg::Message& message);
};

// The web application brings users and organisational units of Chromebooks into the database by
// itself, and reports which ("chromebooks.sync"). The other server processes and the consoles learn
// of them as of any change that an administrator makes. Reports are handled in their order, in the
// background.
class InventoryNotificationListener : public QObject {
public:
    InventoryNotificationListener(QObject* parent, msg::MessagingControllerBase* controller);

    // Waits for the database.
    static void chromebooksSynchronized(const msg::Message& message);
};
