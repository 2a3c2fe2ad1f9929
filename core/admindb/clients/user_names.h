// Who uses which device, as the inventory service knows it: the name of a user for the machine id
// of a desktop client or the UDID of a mobile device.
//
// Any thread may call. Each cache loads all names when it is made, and again whenever the service
// comes online or the message bus is connected anew; between these, notices change single ones.
#pragma once

#include "runtime/try_again.h"

#include <QHash>

#include <atomic>
#include <mutex>

struct NetworkReply;

namespace msg {
struct Message;
namespace nats {
class MessagingController;
}
} // namespace msg

class UserCache : public QObject {
    Q_OBJECT
public:
    UserCache() = default; // asks nobody

    // Empty for a device that isn't known; case counts.
    QString lookup(const QString& device) const;
    // Until then an empty name proves nothing.
    bool isLoaded() const { return m_isLoaded; }

    void setNames(QHash<QString, QString> names);
    // Takes the notices of this subject, and asks for all names again after each new connection.
    void follow(msg::nats::MessagingController& controller, const char* subject);
    // On the cache's own thread. The payload is an object with "udid" and one more member, the
    // name.
    void onUserNameChanged(const msg::Message& notice);
    // Whether a name has changed since the last call.
    bool takeChanged() { return m_changed.exchange(false); }

signals:
    void firstLoaded();

protected:
    // `path` is where the inventory service has the names.
    explicit UserCache(const char* path);

private:
    void refresh();
    void onReply(const NetworkReply& reply);

    const char* const m_path = nullptr;
    TryAgain m_retry{this, [this] { refresh(); }};
    mutable std::mutex m_mutex;
    QHash<QString, QString> m_entries;
    int m_question = 0;                // the last one for all names
    QHash<QString, QString> m_noticed; // since then: the answer may be older
    std::atomic<bool> m_isLoaded{false};
    std::atomic<bool> m_changed{false};
};

// The names under which devices were enrolled.
class AuthUsernamesCache : public UserCache {
public:
    AuthUsernamesCache() : UserCache("auth_usernames") {}
    static AuthUsernamesCache& instance();
};

// The directory users of devices.
class LDAPUsersCache : public UserCache {
public:
    LDAPUsersCache() : UserCache("ldap_users") {}
    static LDAPUsersCache& instance();
};
