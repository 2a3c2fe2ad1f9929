/*
 * Turns one notice into at most one callback: a body that isn't a JSON object, or has no string
 * under the key, yields an empty hash and ends the call before the subject is compared.
 */
#include "admindb/access/session_notices.h"

#include "runtime/names/nats_subjects.h"

#include <QJsonDocument>
#include <QJsonObject>

void authSessionNotificationHandler(const QByteArray& subject, const QByteArray& body,
                                    const std::function<void(const QString& hash)>& loggedOn,
                                    const std::function<void(const QString& hash)>& loggedOff)
{
    const QString hash =
        QJsonDocument::fromJson(body).object().value("session_key_hash").toString();
    if (hash.isEmpty())
        return;
    if (subject == nats_subjects::kAuthUserLogin)
        loggedOn(hash);
    else if (subject == nats_subjects::kAuthUserLogout)
        loggedOff(hash);
}
