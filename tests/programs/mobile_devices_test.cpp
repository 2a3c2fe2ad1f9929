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

constexpr int kApple = ItemType::IosClient;
constexpr int kAndroid = ItemType::EmmClient;
constexpr int kChromebook = ItemType::ChromebookClient;

struct Story {
    const char* serial;
    int type;
    const char* enteredAs;  // by an administrator, into the group 10, before it enrols
    const char* afterwards; // once it has a client: rename, delete and reset, which gives a new id
    const char* end;        // its client's name, group and device id, and whether it is the same
};

// Devices that nobody has entered join the group 12.
constexpr Story kStories[] = {
    {"A1", kApple, "", "", "iPad A1/12/A1-1 same"},
    {"A2", kApple, "Cart 2", "", "Cart 2/10/A2-1 same"},
    {"A3", kApple, "", "rename", "Desk/12/A3-1 same"},
    {"A4", kApple, "", "reset", "iPad A4/12/A4-2 same"},
    {"A5", kApple, "Cart 5", "rename reset", "Desk/10/A5-2 same"},
    {"A6", kApple, "", "delete", "iPad A6/12/A6-1 new"},
    {"A7", kApple, "Cart 7", "delete reset", "iPad A7/12/A7-2 new"},
    {"B1", kAndroid, "", "", "B1-1/12/B1-1 same"},
    {"B2", kAndroid, "Cart 2", "", "Cart 2/10/B2-1 same"},
    {"B3", kAndroid, "", "rename", "Desk/12/B3-1 same"},
    {"B4", kAndroid, "", "reset", "B4-1/12/B4-2 same"},
    {"B5", kAndroid, "Cart 5", "rename reset", "Desk/10/B5-2 same"},
    {"B6", kAndroid, "", "delete", "B6-1/12/B6-1 new"},
    {"B7", kAndroid, "Cart 7", "delete reset", "B7-2/12/B7-2 new"},
    {"C1", kChromebook, "Cart 1", "", "Cart 1/10 same"},
    {"C2", kChromebook, "Cart 2", "rename", "Desk/10 same"},
    {"C3", kChromebook, "Cart 3", "delete", "again/10 new"},
};

struct School : Administrator {
    School()
    {
        run("INSERT INTO admin.preferences (id) VALUES (1);"
            "INSERT INTO admin.user_clone_group (id, type, name) VALUES (10, 14, 'Carts'), "
            "(12, 14, 'New')");
    }

    void enter(int type, const QString& name, const QString& serial)
    {
        const QByteArray list = bytesOf<UserClientGroupCloneDataList>(
            fillText("userData { id: 0 type: %1 name: '%2' SerialOrMAC: '%3' parent_id: 10 }", type,
                     name, serial));
        EXPECT_EQ(resultOf(server.connect(key)->ask(ZTS_NEW_USERS, {}, list)), admin_result::kDone)
            << serial.toStdString();
    }
    void publish(const char* subject, const QJsonObject& body)
    {
        natsConnection_PublishString(feed.bus(), subject, QJsonDocument(body).toJson().constData());
        natsConnection_Flush(feed.bus());
    }
    void addNewDevicesTo(const char* group)
    {
        run(QString("UPDATE admin.preferences SET ios_add_new_device = ") + group);
        updateModel();
    }
    std::string clientOf(const Story& story)
    {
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

    ServerProcess clientServer{"-s"};
};

} // namespace

TEST(MobileDevices, StayOneClientEach)
{
    if (!inOwnFolders(Network::Own))
        return;
    School school;
    Companion& companion = *school.server.system.companion;
    ASSERT_TRUE(school.clientServer.waitForLog("ZT Server Process: now listening", 60000));
    for (const Story& story : kStories) {
        if (*story.enteredAs)
            school.enter(story.type, story.enteredAs, story.serial);
    }
    const int entered = school.count();

    // They enrol while new devices aren't added, and a service fails.
    const char* const kEnterprise = "GET android/emm/enterprise";
    companion.change(kEnterprise, {{"status", 503}});
    QJsonObject androids;
    for (const Story& story : kStories) {
        const QString serial = story.serial;
        if (story.type == kAndroid)
            androids[serial + "-1"] = serial;
        else if (story.type == kApple)
            school.run(fillText("INSERT INTO public.ios_device (udid, device_name, serial_number) "
                                "VALUES ('%1-1', 'iPad %1', '%1')",
                                serial));
    }
    school.publish(nats_subjects::kEmmNewUpstreamDevices, androids);
    ASSERT_TRUE(waitFor([&] { return !companion.requests(kEnterprise).isEmpty(); }));
    companion.change(kEnterprise,
                     {{"json", QJsonDocument::fromJson(R"([{"name": "Works"}])").array()}});
    ASSERT_TRUE(waitFor(
        [&] { return companion.requests(kEnterprise).last()["status"].toInt() == 200; }, 60000));
    school.publish(nats_subjects::kServerUpdateModelFinished, {});
    EXPECT_TRUE(
        school.clientServer.waitForLog("7 Android devices wait for an administrator", 60000));

    // To a group that is gone, and to one that exists. Nobody asks for them.
    school.addNewDevicesTo("999");
    EXPECT_TRUE(school.server.process.waitForLog("7 Apple devices wait: group 999,", 60000));
    EXPECT_TRUE(school.clientServer.waitForLog("7 Android devices wait: group 999,"));
    EXPECT_EQ(school.count(), entered);
    school.addNewDevicesTo("12");
    ASSERT_TRUE(waitFor([&] { return school.count() == entered + 8; }, 60000)) << school.count();

    std::map<std::string, std::string> ids;
    androids = {};
    for (const Story& story : kStories) {
        const QString serial = story.serial;
        const QString afterwards = story.afterwards;
        const bool isReset = afterwards.contains("reset");
        ids[story.serial] = school.idOf(story);
        if (afterwards.contains("rename"))
            school.run(fillText("UPDATE admin.user_clone_group SET name = 'Desk' "
                                "WHERE serial_or_mac = '%1'",
                                serial));
        if (afterwards.contains("delete"))
            school.run(
                fillText("DELETE FROM admin.user_clone_group WHERE serial_or_mac = '%1'", serial));
        if (story.type == kApple && isReset)
            school.run(
                fillText("UPDATE public.ios_device SET udid = '%1-2' WHERE udid = '%1-1'", serial));
        else if (story.type == kAndroid)
            androids[serial + (isReset ? "-2" : "-1")] = serial;
        else if (story.type == kChromebook)
            school.enter(kChromebook, "again", serial);
    }
    school.publish(nats_subjects::kEmmNewUpstreamDevices, androids);
    EXPECT_EQ(
        resultOf(school.server.connect(school.key)->ask(ZTS_ADD_AUTO_ENROLL_EVAL_SMART_GROUPS)),
        admin_result::kDone);
    EXPECT_TRUE(waitFor([&] { return school.clientOf(kStories[13]) == "B7-2/12/B7-2"; }, 60000));
    for (const Story& story : kStories)
        EXPECT_EQ(school.clientOf(story) +
                      (school.idOf(story) == ids[story.serial] ? " same" : " new"),
                  story.end)
            << story.serial << ", " << story.enteredAs << ", " << story.afterwards;

    // The services learn which client a reset phone is.
    const QString known = fillText("\"zephtor_id\":%1", ids["B4"]);
    EXPECT_TRUE(waitFor([&] {
        const auto sent = companion.requests("POST inv/api/v1/client/update_or_create/*");
        return std::any_of(sent.begin(), sent.end(), [&](const QJsonObject& request) {
            const QString body = request["body"].toString();
            return body.contains("\"B4-2\"") && body.contains(known);
        });
    }));
}
