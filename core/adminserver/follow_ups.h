// What the companion services have to do after an administrator's changes. A request that fails is
// told to the log, and sent again until they have answered.
#pragma once

#include <QMap>
#include <QString>

struct DB_LDAPServer;
struct RestCaller;

namespace gpb_server {
class DjangoServerDataList;
class Preferences;
} // namespace gpb_server

// Makes the services, and this process's ways to them, follow the saved preferences, which must
// have their secrets. Waits for the answers. `loginServer` is null when logins go to no directory.
// The proxy credentials are stored only with `hasOtherProxies`; false when that fails.
// `saveNumber` rises in the order of the commits: a save that has waited for a slow service leaves
// out what a later one has done meanwhile.
[[nodiscard]] bool applyPreferencesToWebServices(const RestCaller& caller,
                                                 const gpb_server::Preferences& preferences,
                                                 const DB_LDAPServer* loginServer,
                                                 bool hasOtherProxies, quint64 saveNumber);

// The others send their requests in the background.

// Where people log on and how custom fields are filled: the services take that only from an
// administrator. When they lack it, they get it with this one's session, which may change
// preferences.
void tellAdministratorsPart(const RestCaller& caller);

// Gives every imaging server of the preferences the name and password of its administrator, and
// lets the same people log on at the auth service.
void collectImagingUsers(const gpb_server::DjangoServerDataList& servers);
// Passwords by name; sent also when there is nobody left.
void pushImagingUsers(const QMap<QString, QString>& users);

// Has the inventory service read custom fields from the directory anew; `reason` goes to the log.
void scheduleCustomFieldLdapExtract(const QString& reason);
