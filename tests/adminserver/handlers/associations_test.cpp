// Who gets which fileset, as an administrator says it on a running admin server.
#include "runtime/names/permission_keys.h"
#include "support/administrator.h"
#include "support/message_text.h"

using namespace admin_result;
using namespace gpb_server;
using testing::HasSubstr;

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
constexpr auto kEdit = ZTS_ASSOCIATION_BATCH_EDIT;
constexpr auto kDelete = ZTS_ASSOCIATION_BATCH_DELETE;
constexpr auto kDeleteImaging = ZTS_IMAGING_ASSOCIATION_BATCH_DELETE;

QString entry(quint64 item, int target, const QString& more = {})
{
    return fillText("associations { user_id: %1 fileset_or_group_id: %2 %3 } ", item, target, more);
}

struct Desk : Administrator {
    Desk()
    {
        run("INSERT INTO admin.user_clone_group (id, type, name, original_id, flags) VALUES "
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
    }

    // Somebody else takes the console, with the same levels.
    void logOnWithout(const QString& user, QLatin1StringView permission)
    {
        console = server.logOn(
            server.openSessionWithAllKeys(user, {"--user-ids", "2", "--without", permission}));
        feed.packets(1); // of the logon
        feed.records();
    }

    int ask(AdminRequestType code, const QString& entries, const QList<quint64>& fields = {1})
    {
        return change(code, fields, bytesOf<Associations>(entries));
    }
    int setDrivers(const QString& association)
    {
        return change(ZTS_SUBASSOCIATION_UPDATE, {}, bytesOf<Association>(association));
    }
    int remove(const QList<quint64>& ids, AdminRequestType code = kDelete)
    {
        QString items;
        for (const quint64 id : ids)
            items += fillText("items { id: %1 type: 21 }", id);
        return change(code, {}, bytesOf<DeleteItemResponse>(items));
    }
    Associations answered() const { return messageIn<Associations>(answer.data); }
    Associations listed(AdminRequestType code = ZTS_GET_ASSOCIATION_INFO_BATCH, quint64 type = 0)
    {
        return messageIn<Associations>(console->ask(code, {0, type}).value().data);
    }
    // The targets of all rows, then the drivers that hang under images.
    std::string stored()
    {
        return read("SELECT concat((SELECT string_agg(fileset_or_group_id::text, ' ' ORDER BY id) "
                    "FROM admin.association), '|', (SELECT string_agg(fileset_revision_id::text, "
                    "' ' ORDER BY fileset_revision_id) FROM admin.subassociation))");
    }
};

} // namespace

TEST(Associations, EachRefusalHasItsCause)
{
    if (!inOwnFolders(Network::Own))
        return;
    Desk desk;
    ASSERT_EQ(desk.ask(kCreate, entry(kOtherDesktop, kPlain)), kDone);
    desk.run("INSERT INTO admin.association (user_group_id, fileset_or_group_id) "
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
    for (const auto& c : cases) {
        SCOPED_TRACE(fillText("%1: %2 gets %3", int(c.code), c.item, c.target).toStdString());
        const QByteArray one = bytesOf<Associations>(entry(c.item, c.target));
        EXPECT_EQ(resultOf(desk.console->ask(c.code, {1, 1}, one)), c.result) << "dry run";
        if (c.result != kDone) {
            EXPECT_EQ(resultOf(desk.console->ask(c.code, {1}, one)), c.result);
        }
    }
    EXPECT_EQ(desk.stored(), "310 311|");
}

TEST(Associations, ARefusalInABatchCostsOnlyItselfAndIsAnswered)
{
    if (!inOwnFolders(Network::Own))
        return;
    Desk desk;
    const QString batch = entry(kDesktop, kPlain) + entry(kDesktop, kPlain) +
                          entry(kDesktop, kFolder, "is_imaging: true windrvfsids: 322");
    const int dry = desk.ask(kCreate, batch, {1, 1});
    EXPECT_EQ(dry, kDone);
    EXPECT_EQ(desk.answered().associations(2).id(), 3u);
    EXPECT_FALSE(desk.packet.has_associations());

    const int real = desk.ask(kCreate, batch);
    EXPECT_EQ(real, kItemExists);
    EXPECT_EQ(desk.packet.associations().associations_size(), 2);
    EXPECT_EQ(desk.stored(), "310 300|");
    EXPECT_EQ(desk.listed().associations_size(), 2) << "a flag in the message makes no imaging";
}

TEST(Associations, OfOneItemWithOneFilesetAreBounded)
{
    if (!inOwnFolders(Network::Own))
        return;
    Desk desk;
    desk.run("INSERT INTO admin.fileset_revision (id, fileset_id) "
             "SELECT id, 310 FROM generate_series(1001, 1101) id");
    QString batch;
    for (int revision = 1001; revision <= 1101; ++revision)
        batch += entry(kDesktop, kPlain, fillText("pinned_fileset_revisions: %1", revision));
    const int result = desk.ask(kCreate, batch);
    EXPECT_EQ(result, kWrongParameter);
    EXPECT_EQ(desk.read("SELECT count(*) FROM admin.association"), "100");
}

TEST(Associations, AreStoredEditedAndDeletedWithAllTheirValues)
{
    if (!inOwnFolders(Network::Own))
        return;
    Desk desk;
    const QString values = "download_date: 1 active_date: 2 passive_date: 3 delete_date: -4 "
                           "is_kiosk: true is_software_update: true is_imaging: false "
                           "license_assignment: kAssignLicenseToDevice reboot_deadline_date: 5 "
                           "is_exposed_on_dashboard: true pinned_fileset_revisions: 401 "
                           "allowed_timeslot_id: 7";
    ASSERT_EQ(desk.ask(kCreate, entry(kDesktop, kPlain, values + " deployment_id: 3")), kDone);
    EXPECT_THAT(desk.record, HasSubstr("name: 'pc'"));
    const auto expected = messageIn<Associations>(
        bytesOf<Associations>(entry(kDesktop, kPlain, "id: 1000 " + values)));
    EXPECT_EQ(desk.answered().DebugString(), expected.DebugString());
    EXPECT_EQ(desk.packet.associations().DebugString(), expected.DebugString());
    EXPECT_EQ(desk.listed().DebugString(), expected.DebugString());

    desk.run("INSERT INTO admin.association (id, user_group_id, fileset_or_group_id, "
             "deployment_id) VALUES (2000, 15, 310, 3), (2001, 15, 310, NULL);"
             "INSERT INTO admin.association_fileset_revision VALUES (2000, 401)");
    desk.logOnWithout("bert", permission_keys::kAssociationsExposeOnDashboard);
    const int edited = desk.ask(
        kEdit, entry(kGroup, kPlain, "id: 2001 active_date: 8 pinned_fileset_revisions: 404") +
                   entry(kGroup, kPlain, "id: 2000 active_date: 8") +
                   entry(kPhone, kPolicy,
                         "id: 1000 active_date: 9 is_exposed_on_dashboard: false "
                         "pinned_fileset_revisions: 400"));
    EXPECT_EQ(edited, kInvalidParameter) << "there is no revision 404";
    ASSERT_EQ(desk.packet.associations().associations_size(), 1);
    EXPECT_EQ(desk.packet.associations().associations(0).user_id(), kDesktop);
    EXPECT_EQ(desk.read("SELECT string_agg(concat_ws(' ', id, activate_date_time, "
                        "is_exposed_on_dashboard, allowed_timeslot_id, fileset_revision_id), "
                        "';' ORDER BY id) FROM admin.association LEFT JOIN "
                        "admin.association_fileset_revision ON association_id = id"),
              "1000 9 t 400;2000 0 f 401;2001 0 f");

    desk.ask(kCreate, entry(kPhone, kPolicy, "is_exposed_on_dashboard: true"));
    EXPECT_FALSE(desk.listed().associations(1).is_exposed_on_dashboard());

    const int deleted = desk.remove({2000, 1000, (1ull << 32) + 2001});
    EXPECT_EQ(deleted, kInvalidParameter);
    EXPECT_EQ(desk.packet.delete_item_response().ShortDebugString(), "items { id: 1000 type: 21 }");
    EXPECT_EQ(desk.remove({1001, 2001}), kDone);
    EXPECT_EQ(desk.remove({}), kDone);
    EXPECT_EQ(desk.stored(), "310|");
}

TEST(Associations, DriversHangUnderTheOneImageOfTheirClient)
{
    if (!inOwnFolders(Network::Own))
        return;
    Desk desk;
    const int made = desk.ask(
        kCreateImaging, entry(kDesktop, kImage, "is_imaging: true windrvfsids: 322") +
                            entry(kDesktop, kCloudImage) + entry(kDesktop, kOtherDriver) +
                            entry(kOtherDesktop, kImage, "is_imaging: true windrvfsids: 310"));
    EXPECT_EQ(made, kImagingRefused);
    EXPECT_EQ(desk.answered().associations(1).creation_error(), kImagingRefused);
    EXPECT_EQ(desk.packet.associations().associations_size(), 2);
    ASSERT_EQ(desk.stored(), "320 322 323|322 323");
    EXPECT_EQ(desk.listed().associations_size(), 0);
    EXPECT_EQ(
        desk.listed(ZTS_GET_IMAGING_ASSOCIATION_INFO_BATCH, 31).associations(0).windrvfsids_size(),
        2);
    desk.ask(kCreate, entry(kDesktop, kPlain));

    desk.run("UPDATE admin.fileset SET partial_flag = 1 WHERE id = 324");
    const QString image = "user_id: 11 fileset_or_group_id: 320 ";
    for (const char* refused : {"id: 1000", "id: 1003 is_imaging: true", "id: 404 is_imaging: true",
                                "id: 1000 is_imaging: true windrvfsids: 310",
                                "id: 1000 is_imaging: true windrvfsids: 324"}) {
        EXPECT_EQ(desk.setDrivers(image + refused), kInvalidParameter) << refused;
        EXPECT_EQ(desk.stored(), "320 322 323 310|322 323") << refused;
    }
    desk.run("UPDATE admin.fileset SET partial_flag = 0 WHERE id = 324");
    EXPECT_EQ(desk.setDrivers(image + "id: 1001 is_imaging: true windrvfsids: 324"),
              kInvalidParameter)
        << "a driver has no drivers";

    const int changed =
        desk.setDrivers(image + fillText("id: 1000 is_imaging: true windrvfsids: [%1, %2, %2]",
                                         kThirdDriver, kOtherDriver));
    EXPECT_EQ(changed, kDone);
    EXPECT_EQ(desk.packet.associations().associations(0).user_id(), kDesktop);
    EXPECT_EQ(desk.stored(), "320 323 310 324|323 324");

    EXPECT_EQ(desk.remove({1002}, kDeleteImaging), kDone);
    EXPECT_EQ(desk.stored(), "320 310 324|324");
    EXPECT_EQ(desk.remove({1000}, kDeleteImaging), kDone);
    EXPECT_EQ(desk.packet.delete_item_response().items_size(), 2);
    EXPECT_EQ(desk.stored(), "310|");
}

TEST(Associations, LevelsHoldForWhatIsReallyWritten)
{
    if (!inOwnFolders(Network::Own))
        return;
    Desk desk;
    desk.ask(kCreate, entry(kDesktop, kPlain) + entry(kTablet, kProfile) + entry(kGroup, kPolicy));
    desk.ask(kCreateImaging, entry(kDesktop, kImage));
    desk.run("INSERT INTO admin.admin_ucg_permissions VALUES (2, 10, 2), (2, 12, 3);"
             "INSERT INTO admin.admin_fileset_permissions VALUES (2, 310, 2), (2, 314, 3), "
             "(2, 322, 3)");
    const std::string before = desk.stored();
    const int refused[] = {
        desk.ask(kCreate, entry(kGroup, kProfile) + entry(kDesktop, kProfile)),
        desk.ask(kCreate, entry(kOtherDesktop, kPolicy)),
        desk.ask(kCreateImaging, entry(kOtherDesktop, kImage, "is_imaging: true windrvfsids: 322")),
        desk.ask(kEdit, entry(kGroup, kPlain, "id: 1000")),
        desk.setDrivers("id: 1003 user_id: 11 fileset_or_group_id: 320 is_imaging: true"),
        desk.remove({1002, 1000}),
    };
    EXPECT_THAT(refused, testing::Each(kPermissionDenied));
    EXPECT_EQ(desk.stored(), before);

    ASSERT_EQ(desk.listed().associations_size(), 1);
    EXPECT_EQ(desk.listed().associations(0).id(), 1000u);
    EXPECT_EQ(desk.ask(kCreate, entry(kGroup, kPlain)), kDone) << "reading the fileset suffices";

    // A hidden driver can't be added to an image later, either; one that it has may stay.
    ASSERT_EQ(desk.ask(kCreateImaging, entry(kOtherDesktop, kImage)), kDone);
    const QString image = "id: 1005 user_id: 11 fileset_or_group_id: 320 is_imaging: true ";
    EXPECT_EQ(desk.setDrivers(image + "windrvfsids: 322"), kPermissionDenied);
    EXPECT_EQ(desk.setDrivers(image + "windrvfsids: 323"), kDone);
    desk.run("INSERT INTO admin.admin_fileset_permissions VALUES (2, 323, 3)");
    EXPECT_EQ(desk.setDrivers(image + "windrvfsids: [323, 324]"), kDone);
}

TEST(Associations, EachKindNeedsItsOwnKeyAndStaysWhatItIs)
{
    if (!inOwnFolders(Network::Own))
        return;
    Desk desk;
    desk.ask(kCreate, entry(kDesktop, kPlain));
    desk.ask(kCreateImaging, entry(kDesktop, kImage));
    const QString plain = entry(kDesktop, kPlain, "id: 1000 active_date: 7 is_imaging: true");
    const QString image = entry(kDesktop, kImage, "id: 1001 active_date: 8 is_imaging: false");
    const auto rows = [&] {
        return desk.rows("id, is_imaging, activate_date_time", "admin.association");
    };

    desk.logOnWithout("bert", permission_keys::kAssociationsModifyImaging);
    EXPECT_EQ(desk.remove({1000, 1001}), kPermissionDenied);
    EXPECT_EQ(desk.ask(kEdit, plain + image), kPermissionDenied);
    EXPECT_EQ(rows(), "1000 0 0;1001 1 0");
    EXPECT_EQ(desk.ask(kEdit, plain), kDone);
    EXPECT_FALSE(desk.packet.associations().associations().at(0).is_imaging());

    desk.logOnWithout("carl", permission_keys::kAssociationsModify);
    EXPECT_EQ(desk.remove({1001, 1000}, kDeleteImaging), kPermissionDenied);

    desk.logOnWithout("dora", permission_keys::kAssociationsExposeOnDashboard);
    EXPECT_EQ(desk.ask(kEdit, image), kDone);
    EXPECT_EQ(rows(), "1000 0 7;1001 1 8");
    EXPECT_EQ(desk.remove({1000, 1001}), kDone) << "with both keys either request serves";
    EXPECT_EQ(desk.stored(), "|");
}
