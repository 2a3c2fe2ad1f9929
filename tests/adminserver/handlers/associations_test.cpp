#include "adminserver/result_codes.h"
#include "runtime/names/permission_keys.h"
#include "runtime/text.h"
#include "support/admin_requests.h"
#include "support/database.h"
#include "support/message_text.h"

#include <gtest/gtest.h>

using namespace admin_result;
using namespace gpb_server;

namespace {

// Items
constexpr int kDesktop = 10, kOtherDesktop = 11, kTablet = 12, kPhone = 13, kChromebook = 14,
              kGroup = 15, kTabletClone = 16, kDeployed = 17, kGroupClone = 18, kLostClone = 19;
// Targets
constexpr int kFolder = 300, kPlain = 310, kPartial = 311, kProfile = 312, kPlayApp = 313,
              kPolicy = 314, kMacApp = 315, kImage = 320, kCloudImage = 321, kDriver = 322,
              kOtherDriver = 323, kThirdDriver = 324;

constexpr auto kCreate = ZTS_ASSOCIATION_BATCH_CREATE;
constexpr auto kCreateImaging = ZTS_IMAGING_ASSOCIATION_BATCH_CREATE;

QString entry(quint64 item, int target, const QString& more = {})
{
    return fillText("associations { user_id: %1 fileset_or_group_id: %2 %3 } ", item, target, more);
}

class AssociationRequests : public testing::Test {
protected:
    AssociationRequests()
    {
        database.run(
            "INSERT INTO admin.user_clone_group (id, type, name, original_id, flags) VALUES "
            "(10, 13, 'pc', NULL, 0), (11, 13, 'pc2', NULL, 0), (12, 24, 'pad', NULL, 0), "
            "(13, 38, 'phone', NULL, 0), (14, 35, 'book', NULL, 0), (15, 14, 'lab', NULL, 0), "
            "(16, 15, NULL, 12, 0), (17, 14, 'wave', NULL, 512), (18, 18, NULL, 15, 0), "
            "(19, 15, NULL, 404, 0);"
            "INSERT INTO admin.fileset_clone_group (id) VALUES (300);"
            "INSERT INTO admin.fileset (id, sub_type, partial_flag) VALUES (310, 17, 0), "
            "(311, 17, 1), (312, 22, 0), (313, 39, 0), (314, 36, 0), (315, 25, 0), (320, 31, 0), "
            "(321, 42, 0), (322, 32, 0), (323, 32, 0), (324, 32, 0);"
            "INSERT INTO admin.fileset_revision (id, fileset_id, is_default, properties_xml) "
            "VALUES "
            "(400, 310, true, NULL), (401, 310, false, NULL), (402, 315, true, '<plist><dict>"
            "<key>iosApplicationType</key><integer>3</integer></dict></plist>');"
            "INSERT INTO admin.association_timeslot VALUES (7, '')");
        admin.session.permissions = {permission_keys::kAssociationsExposeOnDashboard};
    }

    Handled ask(AdminRequestType code, const QString& entries, const QList<quint64>& fields = {1})
    {
        return admin.ask(code, fields, bytesOf<Associations>(entries));
    }
    Handled setDrivers(const QString& association)
    {
        return admin.ask(ZTS_SUBASSOCIATION_UPDATE, {}, bytesOf<Association>(association));
    }
    Handled remove(const QList<quint64>& ids)
    {
        QString items;
        for (const quint64 id : ids)
            items += fillText("items { id: %1 type: 21 }", id);
        return admin.ask(ZTS_ASSOCIATION_BATCH_DELETE, {}, bytesOf<DeleteItemResponse>(items));
    }
    Associations listed(AdminRequestType code = ZTS_GET_ASSOCIATION_INFO_BATCH, quint64 type = 0)
    {
        return admin.ask(code, {0, type}).message<Associations>();
    }
    // The targets of all rows, then the drivers that hang under images.
    std::string stored()
    {
        return database
            .read("SELECT concat((SELECT string_agg(fileset_or_group_id::text, ' ' ORDER BY id) "
                  "FROM admin.association), '|', (SELECT string_agg(fileset_revision_id::text, ' ' "
                  "ORDER BY fileset_revision_id) FROM admin.subassociation))")
            .toStdString();
    }

    TestDatabase database;
    AdminRequests admin;
};

} // namespace

TEST_F(AssociationRequests, EachRefusalHasItsCause)
{
    ASSERT_EQ(ask(kCreate, entry(kOtherDesktop, kPlain)).result, kDone);
    database.run("INSERT INTO admin.association (user_group_id, fileset_or_group_id) "
                 "VALUES (404, 311)");
    const struct {
        AdminRequestType code;
        quint64 item;
        int target;
        int result;
    } cases[] = {
        {kCreate, kOtherDesktop, kPlain, kItemExists},
        {kCreate, 404, kPartial, kItemExists}, // before all else
        {kCreate, 404, kPlain, kIllegalRequest},
        {kCreate, ~0ull, kPlain, kIllegalRequest},
        {kCreate, kDesktop, 404, kItemNotFound},
        {kCreate, kDesktop, 199, kItemNotFound},
        {kCreate, kDesktop, kPartial, kFilesetIncomplete},
        {kCreate, kDeployed, kPlain, kWrongParameter},
        {kCreate, kChromebook, kFolder, kInvalidMobileAssociation},
        {kCreate, kTablet, kFolder, kDone},
        {kCreate, kTablet, kProfile, kDone},
        {kCreate, kTablet, kPlain, kInvalidMobileAssociation},
        {kCreate, kTabletClone, kPolicy, kDone},
        {kCreate, kTabletClone, kPlain, kInvalidMobileAssociation},
        {kCreate, kLostClone, kPlain, kInvalidMobileAssociation},
        {kCreate, kPhone, kPolicy, kDone},
        {kCreate, kPhone, kProfile, kInvalidMobileAssociation},
        {kCreate, kDesktop, kPolicy, kDone},
        {kCreate, kDesktop, kPlayApp, kInvalidMobileAssociation},
        {kCreate, kGroupClone, kPlayApp, kDone},
        {kCreate, kDesktop, kMacApp, kDone},
        {kCreate, kGroup, kMacApp, kDone},
        {kCreate, kTablet, kMacApp, kInvalidMobileAssociation},
        {kCreate, kDesktop, kImage, kImagingRefused},
        {kCreateImaging, kDesktop, kImage, kDone},
        {kCreateImaging, kDesktop, 198, kDone},
        {kCreateImaging, kGroup, 199, kImagingRefused},
        {kCreateImaging, kGroup, kImage, kImagingRefused},
        {kCreateImaging, kDesktop, kDriver, kImagingRefused}, // without an image
        {kCreateImaging, kDesktop, kPlain, kImagingRefused},
        {kCreateImaging, kDesktop, kFolder, kImagingRefused},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ask(c.code, entry(c.item, c.target), {1, 1}).result, c.result)
            << c.code << ": " << c.item << " gets " << c.target;
    EXPECT_EQ(stored(), "310 311|") << "dry runs";
}

TEST_F(AssociationRequests, ARefusalInABatchCostsOnlyItselfAndIsAnswered)
{
    const QString batch = entry(kDesktop, kPlain) + entry(kDesktop, kPlain) +
                          entry(kDesktop, kFolder, "is_imaging: true windrvfsids: 322");
    const Handled dry = ask(kCreate, batch, {1, 1});
    EXPECT_EQ(dry.result, kDone);
    EXPECT_EQ(dry.message<Associations>().associations(2).id(), 3u);
    EXPECT_FALSE(dry.packets.at(0).has_associations());

    const Handled real = ask(kCreate, batch);
    EXPECT_EQ(real.result, kItemExists);
    EXPECT_EQ(real.packets.at(0).associations().associations_size(), 2);
    EXPECT_EQ(stored(), "310 300|");
    EXPECT_EQ(listed().associations_size(), 2) << "a flag in the message makes no imaging";
}

TEST_F(AssociationRequests, AreStoredEditedAndDeletedWithAllTheirValues)
{
    const QString values = "download_date: 1 active_date: 2 passive_date: 3 delete_date: -4 "
                           "is_kiosk: true is_software_update: true is_imaging: false "
                           "license_assignment: kAssignLicenseToDevice reboot_deadline_date: 5 "
                           "is_exposed_on_dashboard: true pinned_fileset_revisions: 401 "
                           "allowed_timeslot_id: 7";
    const Handled made = ask(kCreate, entry(kDesktop, kPlain, values + " deployment_id: 3"));
    const auto expected = messageIn<Associations>(
        bytesOf<Associations>(entry(kDesktop, kPlain, "id: 1000 " + values)));
    EXPECT_EQ(made.message<Associations>().DebugString(), expected.DebugString());
    EXPECT_EQ(made.packets.at(0).associations().DebugString(), expected.DebugString());
    EXPECT_EQ(listed().DebugString(), expected.DebugString());

    database.run("INSERT INTO admin.association (id, user_group_id, fileset_or_group_id, "
                 "deployment_id) VALUES (2000, 15, 310, 3), (2001, 15, 310, NULL);"
                 "INSERT INTO admin.association_fileset_revision VALUES (2000, 401)");
    admin.session.permissions.clear();
    const Handled edited =
        ask(ZTS_ASSOCIATION_BATCH_EDIT,
            entry(kGroup, kPlain, "id: 2001 active_date: 8 pinned_fileset_revisions: 404") +
                entry(kGroup, kPlain, "id: 2000 active_date: 8") +
                entry(kPhone, kPolicy,
                      "id: 1000 active_date: 9 is_exposed_on_dashboard: false "
                      "pinned_fileset_revisions: 400"));
    EXPECT_EQ(edited.result, kInvalidParameter) << "there is no revision 404";
    ASSERT_EQ(edited.packets.at(0).associations().associations_size(), 1);
    EXPECT_EQ(edited.packets[0].associations().associations(0).user_id(), kDesktop);
    EXPECT_EQ(database.read("SELECT string_agg(concat_ws(' ', id, activate_date_time, "
                            "is_exposed_on_dashboard, allowed_timeslot_id, fileset_revision_id), "
                            "';' ORDER BY id) FROM admin.association LEFT JOIN "
                            "admin.association_fileset_revision ON association_id = id"),
              "1000 9 t 400;2000 0 f 401;2001 0 f");

    ask(kCreate, entry(kPhone, kPolicy, "is_exposed_on_dashboard: true"));
    EXPECT_FALSE(listed().associations(1).is_exposed_on_dashboard());

    const Handled deleted = remove({2000, 1000, (1ull << 32) + 2001});
    EXPECT_EQ(deleted.result, kInvalidParameter);
    EXPECT_EQ(deleted.packets.at(0).delete_item_response().ShortDebugString(),
              "items { id: 1000 type: 21 }");
    EXPECT_EQ(remove({1001, 2001}).result, kDone);
    EXPECT_EQ(remove({}).result, kDone);
    EXPECT_EQ(stored(), "310|");
}

TEST_F(AssociationRequests, DriversHangUnderTheOneImageOfTheirClient)
{
    const Handled made =
        ask(kCreateImaging, entry(kDesktop, kImage, "is_imaging: true windrvfsids: 322") +
                                entry(kDesktop, kCloudImage) + entry(kDesktop, kOtherDriver) +
                                entry(kOtherDesktop, kImage, "is_imaging: true windrvfsids: 310"));
    EXPECT_EQ(made.result, kImagingRefused);
    EXPECT_EQ(made.message<Associations>().associations(1).creation_error(), kImagingRefused);
    EXPECT_EQ(made.packets.at(0).associations().associations_size(), 2);
    ASSERT_EQ(stored(), "320 322 323|322 323");
    EXPECT_EQ(listed().associations_size(), 0);
    EXPECT_EQ(listed(ZTS_GET_IMAGING_ASSOCIATION_INFO_BATCH, 31).associations(0).windrvfsids_size(),
              2);
    ask(kCreate, entry(kDesktop, kPlain));

    database.run("UPDATE admin.fileset SET partial_flag = 1 WHERE id = 324");
    const QString image = "user_id: 11 fileset_or_group_id: 320 ";
    for (const char* refused : {"id: 1000", "id: 1003 is_imaging: true", "id: 404 is_imaging: true",
                                "id: 1000 is_imaging: true windrvfsids: 310",
                                "id: 1000 is_imaging: true windrvfsids: 324"}) {
        EXPECT_EQ(setDrivers(image + refused).result, kInvalidParameter) << refused;
        EXPECT_EQ(stored(), "320 322 323 310|322 323") << refused;
    }
    database.run("UPDATE admin.fileset SET partial_flag = 0 WHERE id = 324");
    EXPECT_EQ(setDrivers(image + "id: 1001 is_imaging: true windrvfsids: 324").result,
              kInvalidParameter)
        << "a driver has no drivers";

    const Handled changed =
        setDrivers(image + fillText("id: 1000 is_imaging: true windrvfsids: [%1, %2, %2]",
                                    kThirdDriver, kOtherDriver));
    EXPECT_EQ(changed.result, kDone);
    EXPECT_EQ(changed.packets.at(0).associations().associations(0).user_id(), kDesktop);
    EXPECT_EQ(stored(), "320 323 310 324|323 324");

    EXPECT_EQ(remove({1002}).result, kDone);
    EXPECT_EQ(stored(), "320 310 324|324");
    const Handled deleted = remove({1000});
    EXPECT_EQ(deleted.packets.at(0).delete_item_response().items_size(), 2);
    EXPECT_EQ(stored(), "310|");
}

TEST_F(AssociationRequests, LevelsHoldForWhatIsReallyWritten)
{
    ask(kCreate, entry(kDesktop, kPlain) + entry(kTablet, kProfile) + entry(kGroup, kPolicy));
    ask(kCreateImaging, entry(kDesktop, kImage));
    database.run("INSERT INTO admin.admin_ucg_permissions VALUES (1, 10, 2), (1, 12, 3);"
                 "INSERT INTO admin.admin_fileset_permissions VALUES (1, 310, 2), (1, 314, 3), "
                 "(1, 322, 3)");
    const std::string before = stored();
    const Handled refused[] = {
        ask(kCreate, entry(kGroup, kProfile) + entry(kDesktop, kProfile)),
        ask(kCreate, entry(kOtherDesktop, kPolicy)),
        ask(kCreateImaging, entry(kOtherDesktop, kImage, "is_imaging: true windrvfsids: 322")),
        ask(ZTS_ASSOCIATION_BATCH_EDIT, entry(kGroup, kPlain, "id: 1000")),
        setDrivers("id: 1003 user_id: 11 fileset_or_group_id: 320 is_imaging: true"),
        remove({1002, 1000}),
    };
    for (const Handled& handled : refused)
        EXPECT_EQ(handled.result, kPermissionDenied) << &handled - refused;
    EXPECT_EQ(stored(), before);

    ASSERT_EQ(listed().associations_size(), 1);
    EXPECT_EQ(listed().associations(0).id(), 1000u);
    EXPECT_EQ(ask(kCreate, entry(kGroup, kPlain)).result, kDone) << "reading the fileset suffices";
}
