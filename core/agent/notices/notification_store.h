// The notifications that a device keeps for its users, in one JSON file. A store is opened for one
// operation and closed again; nothing here keeps two of them from overwriting each other.
#pragma once

#include <QDateTime>
#include <QJsonObject>
#include <QStringList>

#include <vector>

class UserNotificationStore {
public:
    struct Entry {
        qint32 id;
        QString uuid;
        QJsonObject message;
        QDateTime expiresAt;
        QStringList ackedUsers = {};
    };

    // A file that is missing or damaged gives an empty store. So does one that can't be read, whose
    // changes aren't saved: it may hold others.
    static UserNotificationStore open(const QString& path);
    // When anything has changed, replaces the file as a whole; false when that failed.
    [[nodiscard]] bool close();

    const std::vector<Entry>& entries() const { return m_entries; } // in the order of arrival
    bool contains(const QString& uuid) const;
    qint32 insert(const QJsonObject& message, const QString& uuid, const QDateTime& expiresAt);
    void acknowledge(qint32 id, const QString& user);
    // Gives how many had expired before `now`. It counts as a change even without any.
    int pruneExpired(const QDateTime& now);

    QByteArray toJson() const;

private:
    void load(const QJsonObject& stored);

    QString m_path;
    std::vector<Entry> m_entries;
    qint32 m_nextId = 1;
    bool m_isDirty = false;
    bool m_isUnread = false;
};
