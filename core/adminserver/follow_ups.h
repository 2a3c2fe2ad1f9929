// What the companion services have to do after an administrator's changes. The requests are sent in
// the background; a failure is told to the log, nobody waits for it.
#pragma once

#include <QMap>
#include <QString>

namespace gpb_server {
class DjangoServerDataList;
}

// Gives every imaging server of the preferences the name and password of its administrator, and
// lets the same people log on at the auth service.
void collectImagingUsers(const gpb_server::DjangoServerDataList& servers);
// Passwords by name; sent also when there is nobody left.
void pushImagingUsers(const QMap<QString, QString>& users);

// Has the inventory service read custom fields from the directory anew; `reason` goes to the log.
void scheduleCustomFieldLdapExtract(const QString& reason);
