#pragma once

#include <QByteArray>
#include <QString>

#include <functional>

// Reads a notice of the auth service that an administrator has logged on or off ("auth.user.login",
// "auth.user.logout") and hands on the hash of the session's key. The notice only says which
// session it is about: what it claims about rights is for the auth service to confirm. Ignores
// other subjects and notices without a hash.
void authSessionNotificationHandler(const QByteArray& subject, const QByteArray& body,
                                    const std::function<void(const QString& hash)>& loggedOn,
                                    const std::function<void(const QString& hash)>& loggedOff);
