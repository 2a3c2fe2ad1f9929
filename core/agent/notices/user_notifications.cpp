/*
 * Takes notifications from a stream, keeps those meant for this device in the store, and answers
 * which of them a user still has to see. Each delivery passes through `saveIfOurs`, whose verdict
 * decides whether a signal is emitted or the message refused. Every operation opens the store file
 * anew, and `m_storeMutex` is held from opening to closing, because two overlapping ones would
 * overwrite each other's changes.
 */
#include "agent/notices/user_notifications.h"

#include "agent/notices/notification_store.h"
#include "messaging/messaging_controller.h"
#include "rest/json.h"
#include "runtime/clock.h"
#include "runtime/log.h"
#include "runtime/names/message_keys.h"
#include "runtime/names/nats_subjects.h"

#include <QJsonArray>

namespace notifications {

UserNotificationManager::UserNotificationManager(msg::MessagingControllerBase& controller,
                                                 const QString& storePath, quint64 clientId,
                                                 QObject* parent)
    : QObject(parent), m_controller(controller), m_storePath(storePath), m_clientId(clientId)
{
    // Makes the type known under its qualified name, by which queued calls can look it up.
    qRegisterMetaType<Message>("notifications::Message");
    subscribe();
}

// Defined here, where `Subscription` is a complete type, as the `unique_ptr` needs to delete it.
// Being the last member, the subscription is destroyed first, while the mutex and path that its
// handler uses still exist.
UserNotificationManager::~UserNotificationManager() = default;

void UserNotificationManager::setClientId(quint64 clientId)
{
    // The same id again leaves the running subscription alone.
    if (std::exchange(m_clientId, clientId) != clientId)
        subscribe();
}

void UserNotificationManager::subscribe()
{
    // The old subscription ends before another is made, so no two handlers are at work for
    // different ids.
    m_subscription.reset();
    if (m_clientId == 0) {
        logMessage(
            kLogDebug,
            "[UserNotificationManager] Client is not part of a model, not subscribing to a stream");
        return;
    }
    m_subscription = msg::makeSubscription(
        {nats_streams::kUserNotificationsStream, msg::clientConsumerName(m_clientId), {}});
    // Connected without a context object, so the handler runs directly on the delivering thread.
    // It has its own copy of the client id, since `m_clientId` belongs to the manager's thread.
    connect(m_subscription.get(), &msg::Subscription::messageReceived,
            [this, subscription = m_subscription.get(),
             clientId = m_clientId](const msg::Message& message) {
                switch (saveIfOurs(message.data, clientId)) {
                case Fate::Saved:
                    // Queued, to emit the signal on the manager's thread. The store's mutex is
                    // free again by then, so a slot may call `notificationsFor`.
                    QMetaObject::invokeMethod(this, &UserNotificationManager::messageReceived,
                                              Qt::QueuedConnection);
                    break;
                case Fate::NotSaved:
                    // Only a failed save is refused; a message for others or a duplicate would
                    // gain nothing from coming again.
                    subscription->refuse();
                    break;
                case Fate::NotOurs:
                    break;
                }
            });
    // Comes after `connect`, so that the first message already finds its handler.
    m_controller.subscribeTo(m_subscription.get());
}

UserNotificationManager::Fate UserNotificationManager::saveIfOurs(const QByteArray& payload,
                                                                  quint64 clientId)
{
    QJsonObject notification = jsonObjectFromBytes(payload);
    const QString uuid = notification.value("uuid").toString();
    const QJsonValue expiry = notification.value(message_keys::kExpiresAt);
    const QDateTime expiresAt = QDateTime::fromString(expiry.toString(), Qt::ISODate);
    if (!expiresAt.isValid()) {
        logMessage(kLogFatal,
                   "[UserNotificationManager] Ignoring invalid message: Field 'expires_at' is %1",
                   expiry.isUndefined() ? "missing" : "invalid");
        return Fate::NotOurs;
    }
    // Every device gets every notification.
    const QJsonArray recipients = notification.take("device_ids").toArray();
    // `take` has removed the list, so it isn't stored with the message. A missing or empty list
    // names nobody. An entry that isn't a number reads as 0, an id for which no subscription is
    // made.
    if (std::none_of(recipients.begin(), recipients.end(),
                     [&](const QJsonValue& id) { return quint64(id.toInteger()) == clientId; })) {
        logMessage(
            kLogDebug,
            "[UserNotificationManager] Client is not in the list of recipients, ignoring message");
        return Fate::NotOurs;
    }

    const std::lock_guard lock(m_storeMutex);
    auto store = UserNotificationStore::open(m_storePath);
    // A message delivered twice is recognized by its UUID. One without a UUID can't be, and is
    // saved each time.
    if (!uuid.isEmpty() && store.contains(uuid)) {
        logMessage(kLogDebug,
                   "[UserNotificationManager] Store already contains message with UUID=%1", uuid);
        return Fate::NotOurs;
    }
    const qint32 id = store.insert(notification, uuid, expiresAt);
    if (!store.close())
        return Fate::NotSaved;
    logMessage(
        kLogInfo,
        "[UserNotificationManager] Message saved to the store, expiration date=%1, UUID=%2, ID=%3",
        expiry.toString(), uuid, id);
    return Fate::Saved;
}

QList<Message> UserNotificationManager::notificationsFor(const QString& user) const
{
    const std::lock_guard lock(m_storeMutex);
    const auto store = UserNotificationStore::open(m_storePath);
    QList<Message> messages;
    // The store is only read here, so it needs no `close`.
    for (const UserNotificationStore::Entry& entry : store.entries()) {
        if (entry.expiresAt >= currentUtcDateTime() && !entry.ackedUsers.contains(user))
            messages.append({entry.id, entry.message});
    }
    return messages;
}

void UserNotificationManager::acknowledge(qint32 id, const QString& user)
{
    const std::lock_guard lock(m_storeMutex);
    auto store = UserNotificationStore::open(m_storePath);
    store.acknowledge(id, user);
    (void)store.close(); // the user sees the notification once more
}

void UserNotificationManager::removeExpired()
{
    // A `unique_lock`, since it has to be released before the end of the method.
    std::unique_lock lock(m_storeMutex);
    auto store = UserNotificationStore::open(m_storePath);
    const int expired = store.pruneExpired(currentUtcDateTime());
    // If saving failed, the file still holds the expired entries, so none count as removed and no
    // signal follows.
    const int removed = store.close() ? expired : 0;
    // A directly connected slot may call `notificationsFor`, which would wait forever for a mutex
    // that this thread still held.
    lock.unlock();
    if (removed > 0)
        emit notificationsDeleted();
    logMessage(kLogDebug, "[UserNotificationManager] Removed %1 expired message(s) from the store",
               removed);
}

} // namespace notifications
