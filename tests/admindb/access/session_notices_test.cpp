/*
 * Feeds login, logout and other notices to the handler and checks which of its two callbacks gets
 * the session hash.
 */
#include "admindb/access/session_notices.h"

#include <gtest/gtest.h>

TEST(SessionNotices, HandOnTheHashTheyName)
{
    const struct {
        const char* subject;
        const char* body;
        // Text gathered by both callbacks, so a wrong or doubled call shows as well as a lacking
        // one; empty means that neither may run.
        const char* done;
    } cases[] = {
        {"auth.user.login", R"({"session_key_hash": "ab", "permissions": ["all"]})", "on ab"},
        {"auth.user.logout", R"({"session_key_hash": "ab"})", "off ab"},
        {"auth.user.changed", R"({"session_key_hash": "ab"})", ""},
        {"auth.user.login", R"({"username": "root"})", ""},
        {"auth.user.login", R"({"session_key_hash": 7})", ""},
        {"auth.user.logout", "no json", ""},
    };
    for (const auto& c : cases) {
        QString done;
        authSessionNotificationHandler(
            c.subject, c.body, [&](const QString& hash) { done += "on " + hash; },
            [&](const QString& hash) { done += "off " + hash; });
        EXPECT_EQ(done, c.done) << c.subject << " " << c.body;
    }
}
