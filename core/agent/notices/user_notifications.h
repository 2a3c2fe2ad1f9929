// Receives the notifications that administrators send to this device's users, and keeps them until
// they expire. The stream holds what comes while the device is away.
//
// A notification is saved on the thread that delivers it, before the stream is told that it has
// arrived; what can't be saved comes again. `setClientId` belongs to the manager's thread, as
// `messageReceived` does; the rest may be called from any.
#pragma once

#include <QJsonObject>
#include <QObject>

#include <memory>
#include <mutex>

namespace msg {
class MessagingControllerBase;
class Subscription;
} // namespace msg

namespace notifications {

struct Message {
    qint32 id = 0;
    QJsonObject message = {};
};

class UserNotificationManager : public QObject {
    Q_OBJECT
public:
    // Client id 0, of a device that isn't enrolled, receives nothing.
    UserNotificationManager(msg::MessagingControllerBase& controller, const QString& storePath,
                            quint64 clientId, QObject* parent = nullptr);
    ~UserNotificationManager() override;

    void setClientId(quint64 clientId);

    // Those that haven't expired and that the user hasn't acknowledged, oldest first.
    QList<Message> notificationsFor(const QString& user) const;
    void acknowledge(qint32 id, const QString& user);
    void removeExpired();

signals:
    void messageReceived();
    void notificationsDeleted();

private:
    void subscribe();
    enum class Fate { Saved, NotOurs, NotSaved };
    Fate saveIfOurs(const QByteArray& payload, quint64 clientId);

    msg::MessagingControllerBase& m_controller;
    const QString m_storePath;
    mutable std::mutex m_storeMutex;
    quint64 m_clientId;
    std::unique_ptr<msg::Subscription> m_subscription; // its end waits for a delivery
};

} // namespace notifications
