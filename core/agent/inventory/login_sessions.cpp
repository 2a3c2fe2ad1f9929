/*
 * Asks the login manager's library about sessions, seats and users and turns the ids it gives into
 * names. Each answer is memory that the caller must free, so it goes into an owner straight after
 * the call. Errors are negative numbers and end as empty names or lists.
 */
#include "agent/inventory/login_sessions.h"

#include "agent/inventory/local_users.h"
#include "runtime/host/accounts.h"

#include <systemd/sd-login.h>

#include <cstdlib>
#include <memory>

namespace {

// What the library has allocated for us.
struct Free {
    void operator()(void* memory) const { free(memory); }
};
template <typename Value>
using Lent = std::unique_ptr<Value, Free>;

bool isGraphical(const char* session)
{
    // Starts as null, so that the owner has nothing to free if the call fails.
    char* type = nullptr;
    const bool isKnown = sd_session_get_type(session, &type) >= 0;
    const Lent<char> owner(type);
    return isKnown && (qstrcmp(type, "x11") == 0 || qstrcmp(type, "wayland") == 0);
}

QString userOf(const char* session)
{
    uid_t uid = 0;
    return sd_session_get_uid(session, &uid) >= 0 ? userById(uid).userName : QString();
}

} // namespace

QString consoleDirectoryUser()
{
    char* session = nullptr;
    const bool isKnown = sd_seat_get_active("seat0", &session, nullptr) >= 0;
    const Lent<char> owner(session);
    const QString name = isKnown && isGraphical(session) ? userOf(session) : QString();
    // A name that the password file lists belongs to a local account and is left out.
    return passwdUserNames().contains(name) ? QString() : name;
}

QStringList graphicalSessionUsers()
{
    char** sessions = nullptr;
    const int count = sd_get_sessions(&sessions);
    const Lent<char*> owner(sessions);
    QStringList names;
    // After an error the count is negative and the loop doesn't run. The array and each text in it
    // are separate allocations, hence an owner for each.
    for (int i = 0; i < count; ++i) {
        const Lent<char> session(sessions[i]);
        if (isGraphical(session.get()))
            names.append(userOf(session.get()));
    }
    return names;
}

QList<uid_t> usersWithSessions()
{
    uid_t* users = nullptr;
    const int count = sd_get_uids(&users);
    const Lent<uid_t> owner(users);
    // Without users this is an empty range, even when the pointer is still null.
    return {users, users + qMax(count, 0)};
}

QString userFromEnvironment()
{
    return qEnvironmentVariable("USER");
}
