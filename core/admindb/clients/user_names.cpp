#include "admindb/clients/user_names.h"

#include "messaging/messaging_controller.h"
#include "rest/inventory_client.h"
#include "runtime/singleton.h"

UserCache::UserCache(const char* path) : m_path(path)
{
    connect(&InventoryClient::instance(), &InventoryClient::statusChanged, this,
            [this](bool online) {
                if (online)
                    refresh();
            });
    refresh();
}

QString UserCache::lookup(const QString& device) const
{
    const std::lock_guard lock(m_mutex);
    return m_entries.value(device);
}

void UserCache::setNames(QHash<QString, QString> names)
{
    names.remove(QString()); // whoever has no id yet would be that one
    {
        const std::lock_guard lock(m_mutex);
        m_entries.swap(names);
        if (m_isLoaded && m_entries != names)
            m_changed = true;
    }
    if (!m_isLoaded.exchange(true))
        emit firstLoaded();
}

void UserCache::follow(msg::nats::MessagingController& controller, const char* subject)
{
    msg::nats::subscribe(controller, {{}, {}, subject}, this,
                         [this](const msg::Message& notice) { onUserNameChanged(notice); });
    connect(&controller, &msg::nats::MessagingController::connected, this, &UserCache::refresh);
}

void UserCache::onUserNameChanged(const msg::Message& notice)
{
    QJsonObject members = jsonObjectFromBytes(notice.data);
    const QString device = members.take(QLatin1String("udid")).toString();
    if (device.isEmpty() || members.isEmpty())
        return;
    const QString name = members.constBegin().value().toString();
    m_noticed.insert(device, name);
    const std::lock_guard lock(m_mutex);
    m_entries.insert(device, name);
    m_changed = true;
}

void UserCache::refresh()
{
    const InventoryClient& inventory = InventoryClient::instance();
    if (!inventory.isOnline())
        return;
    m_noticed.clear();
    // An answer to an earlier question can come last, and be older than a notice.
    const auto onAnswer = [this, question = ++m_question](const NetworkReply& reply) {
        if (question == m_question)
            onReply(reply);
    };
    inventory.postJsonWithCallback(QLatin1String(m_path), this, onAnswer, QVariantList());
}

void UserCache::onReply(const NetworkReply& reply)
{
    const QVariant answer = reply.json();
    // Anything else would leave nobody with a name.
    if (reply.failed() || answer.typeId() != QMetaType::QVariantMap)
        return m_retry.later();
    m_retry.reset();
    const QVariantMap map = answer.toMap();
    QHash<QString, QString> names;
    names.reserve(map.size());
    for (auto entry = map.begin(); entry != map.end(); ++entry)
        names.insert(entry.key(), entry.value().toString());
    names.insert(m_noticed);
    setNames(std::move(names));
}

AuthUsernamesCache& AuthUsernamesCache::instance()
{
    return mainThreadSingleton<AuthUsernamesCache>();
}

LDAPUsersCache& LDAPUsersCache::instance()
{
    return mainThreadSingleton<LDAPUsersCache>();
}
