// What an administrator was told is done reaches the companion's services, whatever happens to them
// or to the admin server at that moment.
#include "support/administrator.h"
#include "support/message_text.h"

using namespace gpb_server;

// Work is given to the admin server while the companion's services answer 503, and must reach them
// once they answer again. First the same process has to deliver it. Then the process is killed,
// and a successor has to deliver what its predecessor had accepted, except for a client deleted in
// between. A third process must not ask again for what has been taken.
TEST(WhatAnAdministratorHasDone, ReachesTheServices)
{
    if (!inOwnFolders(Network::Own))
        return;
    Administrator admin;
    Companion& companion = *admin.server.system.companion;
    // The companion also lists the requests it refused, so only one with status 200 counts as
    // taken.
    const auto hasTaken = [&](const char* request, const char* text) {
        return waitFor([&] {
            const QList<QJsonObject> all = companion.requests(request);
            return std::any_of(all.begin(), all.end(), [&](const QJsonObject& one) {
                return one["status"].toInt() == 200 && one["body"].toString().contains(text);
            });
        });
    };
    const char* const kAccept = "POST auth/api/v1/client/accept_certificate_signing_request";
    const char* const kRecord = "POST inv/api/v1/client/update_or_create/";
    const auto add = [&](const QString& clients) {
        return admin.change(ZTS_NEW_USERS, {}, bytesOf<UserClientGroupCloneDataList>(clients));
    };
    // arg() replaces both places at once: "phone-1" gets the serial S-phone-1.
    const QString phone = "userData { id: 0 type: 24 name: '%1' SerialOrMAC: 'S-%1' "
                          "mobile_info { platform: 'IOS' } }";

    admin.run("INSERT INTO admin.user (name, unique_machine_id, platform, new_user_flag) "
              "VALUES ('pc-1', 'machine-1', 'L', 1)");
    companion.change("POST *", {{"status", 503}});
    // The administrator is told that it's done although each POST fails at this moment.
    EXPECT_EQ(add("userData { id: 0 type: 13 name: 'pc-1' platform: 76 }" + phone.arg("phone-1")),
              admin_result::kDone);
    companion.change("POST *", {});
    EXPECT_TRUE(hasTaken(kAccept, "machine-1"));
    EXPECT_TRUE(hasTaken(kRecord, "phone-1"));

    // What was accepted for a client that is deleted meanwhile would let a stranger in.
    admin.run("INSERT INTO admin.user (name, unique_machine_id, platform, new_user_flag) "
              "VALUES ('pc-2', 'machine-2', 'L', 1), ('pc-3', 'machine-3', 'L', 1)");
    companion.change("POST *", {{"status", 503}});
    // The phone comes first this time and the computer second, the other way round than above.
    EXPECT_EQ(add(phone.arg("phone-2") + "userData { id: 0 type: 13 name: 'pc-2' platform: 76 }"),
              admin_result::kDone);
    EXPECT_EQ(add("userData { id: 0 type: 13 name: 'pc-3' platform: 76 }"), admin_result::kDone);
    EXPECT_EQ(
        admin.change(ZTS_ADMIN_SET_PREFERENCES, {},
                     bytesOf<Preferences>("serverName: 's' imagingsettings { items { uuid: 'i' "
                                          "user_data: 'ivy:hush' } }")),
        admin_result::kDone);
    // SIGKILL can't be caught, so the process has no chance to save anything on its way out. What
    // the successor sends must have been stored before.
    admin.server.process.signal(SIGKILL);
    admin.server.process.waitForEnd();
    // Deleted while no admin server runs, so none can notice it as it happens. The successor has
    // to find out by itself that pc-3 is gone.
    admin.run("DELETE FROM admin.user_clone_group WHERE name = 'pc-3'");
    companion.change("POST *", {});
    {
        const ServerProcess successor("-a");
        EXPECT_TRUE(hasTaken(kRecord, "phone-2"));
        EXPECT_TRUE(hasTaken(kAccept, "machine-2"));
        EXPECT_TRUE(hasTaken("POST imaging/api/v1/set_admin_settings/", "ivy"));
    }
    // Counted after the successor has delivered, and compared once the third process has logged
    // that it is past the old sessions.
    const auto asked = companion.requests(kAccept).size();
    ServerProcess third("-a");
    EXPECT_TRUE(third.waitForLog("All previous sessions successfully terminated"));
    EXPECT_EQ(companion.requests(kAccept).size(), asked) << "it's known by now";
    // Refused attempts for machine-3 are allowed, as it was accepted while the service was down.
    // Only a request that was taken would be wrong.
    for (const QJsonObject& request : companion.requests(kAccept)) {
        EXPECT_FALSE(request["status"].toInt() == 200 &&
                     request["body"].toString().contains("machine-3"));
    }
}
