// A phone is the same phone, whatever happens to it and to its client: both server processes, the
// web application's lists and notices, and an administrator.
#include "support/administrator.h"
#include "support/message_text.h"
#include "support/model_update.h"

#include "runtime/names/nats_subjects.h"
#include "runtime/names/object_types.h"

#include <QJsonArray>
#include <QJsonDocument>

using namespace gpb_server;
using testing::HasSubstr;

namespace {

// Both server processes are led through a table of devices, and what has become of each client is
// compared with its row. School sets up the groups and offers the steps: entering, renaming,
// enrolling, publishing a notice and choosing the group for new devices. The test enters and
// enrols the devices while adding is off, turns it on, remembers each client's id, and only then
// renames, deletes and resets. That order matters, because "same" or "new" at the end is judged
// against the remembered ids.
constexpr int kApple = ItemType::IosClient;
constexpr int kAndroid = ItemType::EmmClient;
constexpr int kChromebook = ItemType::ChromebookClient;

// The words in entered and afterwards are looked for with contains(), so "before, rename" brings
// both steps, in the order of the code and not of the text. A reset replaces the device id: A4
// enrols as A4-1 and ends as A4-2, while the id of its client's row must stay.
struct Story {
    const char* serial;
    int type;
    const char* entered;    // by an administrator, into the group 10: before or after it enrols
    const char* afterwards; // once it has a client: rename, delete and reset, which gives a new id
    const char* end;        // its client's name, group and device id, and whether it is the same
};

// Devices that nobody has entered join the group 12.
constexpr Story kStories[] = {
    {"A1", kApple, "", "", "iPad/12/A1-1 same"},
    {"A2", kApple, "before", "", "Cart/10/A2-1 same"},
    {"A3", kApple, "after", "", "Cart/10/A3-1 same"},
    {"A4", kApple, "before, rename", "reset", "Desk/10/A4-2 same"},
    {"A5", kApple, "", "rename", "Desk/12/A5-1 same"},
    {"A6", kApple, "", "reset", "iPad/12/A6-2 same"},
    {"A7", kApple, "after", "rename, reset", "Desk/10/A7-2 same"},
    {"A8", kApple, "", "delete", "iPad/12/A8-1 new"},
    {"A9", kApple, "before", "delete, reset", "iPad/12/A9-2 new"},
    {"B1", kAndroid, "", "", "B1-1/12/B1-1 same"},
    {"B2", kAndroid, "before", "", "Cart/10/B2-1 same"},
    {"B3", kAndroid, "after", "", "Cart/10/B3-1 same"},
    {"B4", kAndroid, "before, rename", "reset", "Desk/10/B4-2 same"},
    {"B5", kAndroid, "", "rename", "Desk/12/B5-1 same"},
    {"B6", kAndroid, "", "reset", "B6-1/12/B6-2 same"},
    {"B7", kAndroid, "after", "rename, reset", "Desk/10/B7-2 same"},
    {"B8", kAndroid, "", "delete", "B8-1/12/B8-1 new"},
    {"B9", kAndroid, "before", "delete, reset", "B9-2/12/B9-2 new"},
    {"C1", kChromebook, "before", "", "Cart/10 same"},
    {"C2", kChromebook, "before", "rename", "Desk/10 same"},
    {"C3", kChromebook, "before", "delete", "Cart/10 new"},
};

struct School : Administrator {
    School()
    {
        // Item 13 is a computer that already has the serial PC-1. The Android device "odd" later
        // reports the same serial, and so can't be added.
        run("INSERT INTO admin.preferences (id) VALUES (1);"
            "INSERT INTO admin.user_clone_group (id, type, name) VALUES (10, 14, 'Carts'), "
            "(12, 14, 'New');"
            "INSERT INTO admin.user_clone_group (id, type, name, serial_or_mac) "
            "VALUES (13, 13, 'PC', 'PC-1')");
    }

    // Goes through the admin server, with id 0 for an item that has no id yet. Without a deviceId
    // only the serial ties the entry to the device that enrols later. A serial may be entered
    // twice: C2, by then renamed to Desk, is entered again as Cart and must keep both its name and
    // its id.
    void enter(const Story& story, const QString& deviceId = {})
    {
        const QByteArray list = bytesOf<UserClientGroupCloneDataList>(
            fillText("userData { id: 0 type: %1 name: 'Cart' SerialOrMAC: '%2' parent_id: 10 "
                     "mobile_info { device_id: '%3' } }",
                     story.type, story.serial, deviceId));
        EXPECT_EQ(resultOf(server.connect(key)->ask(ZTS_NEW_USERS, {}, list)), admin_result::kDone)
            << story.serial;
    }
    // As the web application does it: only the item changes.
    void rename(const Story& story)
    {
        run(fillText("UPDATE admin.user_clone_group SET name = 'Desk' WHERE serial_or_mac = '%1'",
                     story.serial));
    }
    void enrolApple(const QString& serial)
    {
        run(fillText("INSERT INTO public.ios_device (udid, device_name, serial_number) "
                     "VALUES ('%1-1', 'iPad', '%1')",
                     serial));
    }
    void publish(const char* subject, const QJsonObject& body)
    {
        // The flush waits for the bus to answer, so the notice has left this process when the
        // method returns.
        natsConnection_PublishString(feed.bus(), subject, QJsonDocument(body).toJson().constData());
        natsConnection_Flush(feed.bus());
    }
    // The group is text that goes into the statement as it is, so "NULL" can turn the adding off
    // again.
    void addNewDevicesTo(const char* group)
    {
        run(QString("UPDATE admin.preferences SET ios_add_new_device = ") + group);
        updateModel();
    }
    std::string clientOf(const Story& story)
    {
        // concat_ws skips nulls and the left join keeps clients without mobile details. A
        // Chromebook therefore reads "Cart/10", without a trailing slash, and a phone
        // "Cart/10/A2-1".
        return rows("i.name || '/' || concat_ws('/', i.parent_id, nullif(m.udid, ''))",
                    fillText("admin.user_clone_group i LEFT JOIN admin.mobile_client_info m "
                             "ON m.ucg_id = i.id WHERE i.serial_or_mac = '%1'",
                             story.serial));
    }
    std::string idOf(const Story& story)
    {
        return rows("id",
                    fillText("admin.user_clone_group WHERE serial_or_mac = '%1'", story.serial));
    }
    int count() { return std::stoi(read("SELECT count(*) FROM admin.user_clone_group")); }

    // As a member it is made after the base and before the constructor's body, so this process
    // starts before the groups are inserted. It is destroyed before the base.
    ServerProcess clientServer{"-s"};
};

} // namespace

TEST(MobileDevices, StayOneClientEach)
{
    if (!inOwnFolders(Network::Own))
        return;
    School school;
    Companion& companion = *school.server.system.companion;
    const auto hasLogged = [](ServerProcess& process, const char* text) {
        return process.waitForLog(text, 60000);
    };
    ASSERT_TRUE(hasLogged(school.clientServer, "ZT Server Process: now listening"));
    for (const Story& story : kStories) {
        const QString entered = story.entered;
        if (entered.contains("before"))
            school.enter(story);
        // The entry has to come first, or the update would find no row with this serial.
        if (entered.contains("rename"))
            school.rename(story);
    }

    // They enrol while new devices aren't added. One has a computer's serial, and a service fails.
    const char* const kEnterprise = "GET android/emm/enterprise";
    companion.change(kEnterprise, {{"status", 503}});
    QJsonObject androids{{"odd", "PC-1"}};
    for (const Story& story : kStories) {
        const QString serial = story.serial;
        if (story.type == kAndroid)
            androids[serial + "-1"] = serial;
        else if (story.type == kApple)
            school.enrolApple(serial);
        // Entered together with the device id this time, so the client can be found by either.
        if (QString(story.entered).contains("after"))
            school.enter(story, serial + "-1");
    }
    // Counted after the last entry by hand: whatever is added from here on is the servers' doing.
    const int before = school.count();
    school.publish(nats_subjects::kEmmNewUpstreamDevices, androids);
    // Any request will do, also one answered with 503. It shows that the notice has met the
    // failing service before the service recovers.
    ASSERT_TRUE(waitFor([&] { return !companion.requests(kEnterprise).isEmpty(); }));
    companion.change(kEnterprise,
                     {{"json", QJsonDocument::fromJson(R"([{"name": "Works"}])").array()}});
    const auto isAnnounced = [&](int times) {
        const auto isAnswered = [](const QJsonObject& one) { return one["status"].toInt() == 200; };
        const bool isKnown = waitFor(
            [&] {
                // Only answers with 200 count, so the failed attempts don't matter. The number
                // must match exactly: one successful request for each notice published so far.
                return std::ranges::count_if(companion.requests(kEnterprise), isAnswered) == times;
            },
            60000);
        school.publish(nats_subjects::kServerUpdateModelFinished, {}); // ends the wait for a cycle
        return isKnown;
    };
    ASSERT_TRUE(isAnnounced(1));
    // The nine B devices and "odd" make ten.
    EXPECT_TRUE(hasLogged(school.clientServer, "10 Android devices wait for an administrator"));

    // To a group that is gone, and to one that exists. Nobody asks for them.
    school.addNewDevicesTo("999");
    // Nine Apple devices have enrolled. A3 and A7 were entered with their device ids, which leaves
    // seven.
    EXPECT_TRUE(hasLogged(school.server.process, "7 Apple devices wait: group 999,"));
    EXPECT_TRUE(hasLogged(school.clientServer, "10 Android devices wait: group 999,"));
    EXPECT_EQ(school.count(), before);
    const char* const kRecords = "POST inv/api/v1/client/update_or_create/*";
    // The inventory service refuses while the clients are being added. They must be added all the
    // same, and the records must reach it later.
    companion.change(kRecords, {{"status", 503}});
    school.addNewDevicesTo("12");
    // Eight devices were never entered: A1, A5, A6, A8, B1, B5, B6 and B8. "odd" would be the
    // ninth, but its serial is taken.
    ASSERT_TRUE(waitFor([&] { return school.count() == before + 8; }, 60000)) << school.count();
    EXPECT_TRUE(hasLogged(school.clientServer, "dbAutoLogin failed to add user odd (PC-1): "));
    companion.change(kRecords, {});

    std::map<std::string, std::string> ids;
    androids = {};
    for (const Story& story : kStories) {
        const QString serial = story.serial;
        const QString afterwards = story.afterwards;
        const bool isReset = afterwards.contains("reset");
        // Read before the steps below, because a deletion takes the id with it.
        ids[story.serial] = school.idOf(story);
        if (afterwards.contains("rename"))
            school.rename(story);
        if (afterwards.contains("delete"))
            school.run(
                fillText("DELETE FROM admin.user_clone_group WHERE serial_or_mac = '%1'", serial));
        // Only the device id changes and the serial stays, which is all that can lead back to the
        // old client. An Android device gets its new id through the next notice instead.
        if (story.type == kApple && isReset)
            school.run(
                fillText("UPDATE public.ios_device SET udid = '%1-2' WHERE udid = '%1-1'", serial));
        else if (story.type == kAndroid)
            androids[serial + (isReset ? "-2" : "-1")] = serial;
        else if (story.type == kChromebook)
            school.enter(story);
    }
    updateModel(); // until a deletion is published, the web application lists the device as a
                   // client
    school.publish(nats_subjects::kEmmNewUpstreamDevices, androids);
    const auto addApples = [&] {
        const auto console = school.server.connect(school.key);
        EXPECT_EQ(resultOf(console->ask(ZTS_ADD_AUTO_ENROLL_EVAL_SMART_GROUPS)),
                  admin_result::kDone);
    };
    addApples();
    // B9-2 can only come from the second notice: B9 was deleted and had another id before. A
    // failure here doesn't end the test, so the loop below still names each story that went wrong.
    EXPECT_TRUE(waitFor(
        [&] {
            return school.read("SELECT count(*) FROM admin.mobile_client_info "
                               "WHERE udid = 'B9-2'") == "1";
        },
        60000));
    for (const Story& story : kStories)
        EXPECT_EQ(school.clientOf(story) +
                      (school.idOf(story) == ids[story.serial] ? " same" : " new"),
                  story.end)
            << story.serial << " " << story.entered << "; " << story.afterwards;

    // The inventory service learns of all, also of the new id of one that was reset.
    const auto isRecorded = [&](const char* device, const std::string& client) {
        const QString id = fillText("\"zephtor_id\":%1", client);
        const auto sent = companion.requests(kRecords);
        // Refused requests are kept in the list too, hence the look at the status. The device id
        // is searched with its quotes, so that it can't match as a part of a longer one.
        return std::any_of(sent.begin(), sent.end(), [&](const QJsonObject& request) {
            const QString body = request["body"].toString();
            return request["status"].toInt() == 200 && body.contains(id) &&
                   body.contains(fillText("\"%1\"", device));
        });
    };
    // The ids were remembered before the resets. A6 and B6 must therefore turn up with the old
    // client id next to the new device id.
    for (const auto& [device, serial] :
         {std::pair("A1-1", "A1"), {"B1-1", "B1"}, {"A6-2", "A6"}, {"B6-2", "B6"}})
        EXPECT_TRUE(waitFor([&] { return isRecorded(device, ids[serial]); }, 60000)) << device;

    // Off again.
    const int all = school.count();
    school.addNewDevicesTo("NULL");
    school.enrolApple("A10");
    addApples();
    school.publish(nats_subjects::kEmmNewUpstreamDevices, {{"B10-1", "B10"}});
    // The third notice has been answered: the first had all devices, the second the resets, and
    // this one has B10 alone.
    ASSERT_TRUE(isAnnounced(3));
    // The bar before the number makes it the whole number, not the last digit of a longer one.
    EXPECT_TRUE(hasLogged(school.clientServer, "|1 Android devices wait for an administrator"));
    EXPECT_EQ(school.count(), all);
}
