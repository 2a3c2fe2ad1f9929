// What the process listens to, across connections: each subscription is made anew on every new
// connection, and tried again from time to time where the server refused it.
#pragma once

#include "messaging/connection.h"
#include "messaging/message.h"

#include <optional>
#include <vector>

namespace msg::nats {

class Subscriptions {
public:
    // Turns a received message into what the subscriber gets. Runs on the library's threads; throws
    // to refuse the message. What takes longer it gives no value for, and calls `again` on another
    // thread with the message to deliver; the second time `again` is null.
    using Again = std::function<void(const Message&)>;
    using Prepare = std::function<std::optional<Message>(const Message&, const Again& again)>;
    // Tells its sender by a header that a message isn't served.
    using Refuse = std::function<void(const Message&, const char* header, const char* value)>;
    using Received = std::function<void()>;
    using Current = std::function<SessionPtr()>;

    Subscriptions(std::chrono::milliseconds ackWait, Prepare prepare, Refuse refuse,
                  Received received, Current current);
    ~Subscriptions();

    // False when it is left to retryFailed: those of a stream wait for the server.
    bool add(Subscription* subscription);
    // The connection is gone, or so it seems: what it still brings couldn't be answered.
    void dropAll();
    void resubscribeAll(const SessionPtr& session);
    void retryFailed();

private:
    struct Registration;
    using RegistrationPtr = std::shared_ptr<Registration>;

    // Ends them on their connection, which it gives: the last one, if there were several.
    static SessionPtr drop(const std::vector<RegistrationPtr>& registrations);
    void subscribe(const RegistrationPtr& registration);
    // What the library may still use, without telling until when.
    static void keepForGood(const RegistrationPtr* closure);
    std::vector<RegistrationPtr> registrations();

    struct Shared; // outlives this object in callbacks that are still running
    const std::shared_ptr<Shared> m_shared;
};

} // namespace msg::nats
