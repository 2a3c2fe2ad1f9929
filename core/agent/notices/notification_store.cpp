/*
 * Reads the notifications of a device from a JSON file into memory, changes them there and writes
 * them back. `open` fills the store through `load`, the changing methods set a dirty flag, and
 * `close` writes only if that flag is set. Nothing reaches the disk before `close`, so a store
 * that is dropped without it loses its changes. `load` and `toJson` have to agree on keys and date
 * format.
 */
#include "agent/notices/notification_store.h"

#include "rest/json.h"
#include "runtime/log.h"
#include "runtime/names/message_keys.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QSaveFile>

using namespace message_keys;

UserNotificationStore UserNotificationStore::open(const QString& path)
{
    UserNotificationStore store;
    store.m_path = path;
    QFile file(path);
    QJsonParseError error;
    if (!file.exists())
        logMessage(kLogDebug,
                   "[UserNotificationManager] File %1 doesn't exist yet, it will be created", path);
    else if (store.m_isUnread = !file.open(QIODevice::ReadOnly); store.m_isUnread)
        logMessage(kLogFatal, "[UserNotificationManager] Cannot open file for reading: %1", path);
    else if (const QJsonDocument stored = QJsonDocument::fromJson(file.readAll(), &error);
             stored.isNull())
        logMessage(kLogFatal, "[UserNotificationStore] Failed to parse JSON: %1",
                   error.errorString());
    else
        store.load(stored.object());
    return store;
}

void UserNotificationStore::load(const QJsonObject& stored)
{
    m_nextId = stored[kNextMessageId].toInt();
    const QJsonArray elements = stored[kMessages].toArray();
    for (const QJsonValue& element : elements) {
        Entry entry{element[kMessageId].toInt(), element[kMessageUuid].toString(),
                    element[kMessage].toObject(),
                    QDateTime::fromString(element[kExpiresAt].toString(), Qt::ISODate),
                    element[kAckedUsers].toVariant().toStringList()};
        // The counter is kept above every id in the file: with a stored counter of 3 and an entry
        // 7, the next id is 8. Entries skipped below count too, so their ids aren't given out
        // again. The sum is made in 64 bits because the highest id plus one would overflow.
        m_nextId = qMax(m_nextId, qint32(entry.id + 1LL));
        if (entry.expiresAt.isValid())
            m_entries.push_back(std::move(entry));
        else
            logMessage(
                kLogFatal,
                "[UserNotificationStore] Invalid 'expiresAt' value, skipping message (ID=%1)",
                entry.id);
    }
}

bool UserNotificationStore::close()
{
    QSaveFile file(m_path);
    // An unchanged store counts as saved without touching the file. `QSaveFile` writes beside the
    // target and replaces it only in `commit`, so a failure before that leaves the old content in
    // place.
    const bool isSaved = !std::exchange(m_isDirty, false) ||
                         (!m_isUnread && file.open(QIODevice::WriteOnly) &&
                          file.write(toJson()) >= 0 && file.flush() && file.commit());
    if (!isSaved)
        logMessage(kLogFatal, "[UserNotificationManager] Cannot open file for writing: %1", m_path);
    // The entries are gone even if saving failed, so the store is of no use after this.
    m_entries.clear();
    return isSaved;
}

bool UserNotificationStore::contains(const QString& uuid) const
{
    return std::ranges::find(m_entries, uuid, &Entry::uuid) != m_entries.end();
}

qint32 UserNotificationStore::insert(const QJsonObject& message, const QString& uuid,
                                     const QDateTime& expiresAt)
{
    // Doesn't look for a duplicate; the caller asks `contains` first.
    m_entries.push_back({m_nextId, uuid, message, expiresAt});
    m_isDirty = true;
    return m_nextId++;
}

void UserNotificationStore::acknowledge(qint32 id, const QString& user)
{
    const auto entry = std::ranges::find(m_entries, id, &Entry::id);
    // An unknown id or a repeated acknowledgement leaves the store clean, which spares `close` a
    // write.
    if (entry == m_entries.end() || entry->ackedUsers.contains(user))
        return;
    entry->ackedUsers.append(user);
    m_isDirty = true;
}

int UserNotificationStore::pruneExpired(const QDateTime& now)
{
    m_isDirty = true;
    // An entry that expires exactly at `now` stays, in line with `notificationsFor`, which still
    // shows it.
    return int(std::erase_if(m_entries, [&](const Entry& entry) { return entry.expiresAt < now; }));
}

QByteArray UserNotificationStore::toJson() const
{
    QJsonArray elements;
    // `Qt::ISODate` has no fractions of a second, so an expiry comes back cut to the whole second.
    for (const Entry& entry : m_entries)
        elements.append(QJsonObject{{kMessageId, entry.id},
                                    {kMessageUuid, entry.uuid},
                                    {kMessage, entry.message},
                                    {kExpiresAt, entry.expiresAt.toString(Qt::ISODate)},
                                    {kAckedUsers, QJsonArray::fromStringList(entry.ackedUsers)}});
    return toJsonBytes({{kMessages, elements}, {kNextMessageId, m_nextId}});
}
