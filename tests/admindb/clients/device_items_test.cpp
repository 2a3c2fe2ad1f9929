/*
 * Checks how mobile devices that announce themselves are matched with the items in
 * admin.user_clone_group. The fixture's find() builds the devices, hands them to dbFindDeviceItems
 * in one call and turns the outcome of each into a word, so that a whole case fits in one string.
 * The tests cover a match by device id, then by serial, serials that can't tell devices apart, and
 * two ids that compete for the same item. Devices of one call also influence each other, so the
 * tests pass several at once where that matters.
 */
#include "admindb/clients/device_items.h"

#include "admindb/result_codes.h"
#include "runtime/text.h"
#include "support/database.h"

#include <gtest/gtest.h>

namespace {

constexpr int kApple = ItemType::IosClient;
constexpr int kAndroid = ItemType::EmmClient;

class DeviceItems : public testing::Test {
protected:
    // Those of one call, each as "item id", "new", "outdated" or a refusal.
    std::string find(int type, const std::vector<std::pair<QString, QString>>& idsAndSerials,
                     qint64 firstAnnounced = 0)
    {
        std::vector<MobileDevice> devices;
        for (const auto& [id, serial] : idsAndSerials)
            devices.push_back({.id = id,
                               .item = {.type = type, .serial_or_mac = serial},
                               .firstAnnounced = firstAnnounced});
        // The pointers are taken in a second loop because push_back may move the devices while the
        // vector grows.
        std::vector<MobileDevice*> all;
        for (MobileDevice& device : devices)
            all.push_back(&device);
        dbFindDeviceItems(database.connection(), all);
        QStringList found;
        // The order decides which word wins: a device that is outdated shows as that even if it
        // also has a refusal or an item.
        for (const MobileDevice& device : devices)
            found += device.isOutdated     ? QString("outdated")
                     : device.refusal != 0 ? QString::number(device.refusal)
                     : device.hasItem      ? QString::number(device.item.id)
                                           : QString("new");
        return found.join(' ').toStdString();
    }

    TestDatabase database;
};

} // namespace

TEST_F(DeviceItems, AreFoundByTheirIdElseByTheirSerial)
{
    // Item 11 has no device id and 12 no row in mobile_client_info at all. The row for 99 points
    // to an item that doesn't exist, and 15 has an empty id and an empty serial, which must not
    // match a device that lacks them too.
    database.run("INSERT INTO admin.user_clone_group (id, type, name, serial_or_mac) VALUES "
                 "(10, 24, 'by id', 'S10'), (11, 24, 'by serial', 's11'), (12, 38, 'a12', NULL), "
                 "(13, 38, 'a13', NULL), (14, 13, 'PC', 'S14'), (15, 24, 'no serial', '');"
                 "INSERT INTO admin.mobile_client_info VALUES (10, 'u10'), (13, 'other'), "
                 "(99, 'u11'), (15, '')");
    // The first case has the id of item 10 and the serial of item 11, and the id wins. Serials
    // match in any case: S11 finds s11. A serial held by an item of another type gives the refusal
    // -119. a12 is found by the item's name because that item has no device id yet; a13 isn't, as
    // its item already belongs to "other".
    const struct {
        const char* what;
        int type;
        const char *id, *serial;
        const char* found;
    } cases[] = {
        {"its id counts first", kApple, "u10", "S11", "10"},
        {"the item with its id is gone", kApple, "u11", "S11", "11"},
        {"entered by hand", kApple, "", "S11", "11"},
        {"a device of another kind", kAndroid, "", "S11", "-119"},
        {"a computer", kApple, "u14", "S14", "-119"},
        {"no serial finds nobody", kApple, "u15", "", "new"},
        {"named by its id, and never enrolled", kAndroid, "a12", "", "12"},
        {"has the name only", kAndroid, "a13", "", "new"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(find(c.type, {{c.id, c.serial}}), c.found) << c.what;
    // S1 and s1 are one serial, so of the first two devices just one may become an item. Two empty
    // serials don't make the last two the same device.
    EXPECT_EQ(find(kApple, {{"u1", "S1"}, {"u2", "s1"}, {"u3", ""}, {"u4", ""}}),
              "new outdated new new");
}

// Cheap phones, and all that keep their serial secret, report the same one.
TEST_F(DeviceItems, ArentMixedUpForASerialThatManyShare)
{
    // WITH ORDINALITY numbers the serials from 1, so the items get the ids 21 to 24 and the device
    // ids u21 to u24.
    database.run("INSERT INTO admin.user_clone_group (id, type, name, serial_or_mac) "
                 "SELECT 20 + n, 38, 'phone', s FROM unnest(ARRAY['unknown', '0123456789ABCDEF', "
                 "'N/A', '00000000']) WITH ORDINALITY t (s, n);"
                 "INSERT INTO admin.mobile_client_info SELECT id, 'u' || id FROM "
                 "admin.user_clone_group");
    // "a" and "b" share a serial with each other and with an item, yet both stay new and neither
    // is outdated. u21 is found by its device id whatever serial it reports, even one that item
    // 22, 23 or 24 holds.
    for (const char* serial : {"unknown", "UNKNOWN", "0123456789abcdef", "N/A", "00000000"})
        EXPECT_EQ(find(kAndroid, {{"a", serial}, {"u21", serial}, {"b", serial}}), "new 21 new")
            << serial;
    // With a real serial this would be refused with -119, as the computer above is.
    EXPECT_EQ(find(kApple, {{"a", "unknown"}}), "new") << "a device of another kind";
}

TEST_F(DeviceItems, GoOverToALaterEnrolmentAndNeverBack)
{
    // Both items hold the device id "old". Each case announces "new" with the same serial and asks
    // whether the item goes over to it.
    database.run("INSERT INTO admin.user_clone_group (id, type, name, serial_or_mac) VALUES "
                 "(24, 24, 'iPad', 'A'), (38, 38, 'phone', 'B');"
                 "INSERT INTO admin.mobile_client_info VALUES (24, 'old'), (38, 'old')");
    // Days count backwards: ('new', 2), ('old', 1) means that the old id was seen a day later, so
    // the new one is outdated. Without check-ins two listed Apple devices leave the item with the
    // old id. An Android device that has no record yet does get the item.
    const struct {
        const char* what;
        int type;
        const char* inList;  // the web application's list of Apple devices
        const char* records; // device id, days since it was seen, whether it was deleted
        const char* found;
    } cases[] = {
        {"the old one has left the list", kApple, "('new', false)", "", "24"},
        {"it was deleted", kApple, "('new', false), ('old', true)", "", "24"},
        {"its record was", kApple, "('new', false), ('old', false)", "('old', 1, true)", "24"},
        {"two records", kApple, "('new', false), ('old', false)", "", "outdated"},
        {"the new one was seen", kApple, "('new', false), ('old', false)", "('new', 1, false)",
         "24"},
        {"it was seen later", kApple, "('new', false), ('old', false)",
         "('new', 1, false), ('old', 2, false)", "24"},
        {"it was seen earlier", kApple, "('new', false), ('old', false)",
         "('new', 2, false), ('old', 1, false)", "outdated"},
        {"just announced", kAndroid, "", "('old', 1, false)", "38"},
        {"seen earlier", kAndroid, "", "('new', 2, false), ('old', 1, false)", "outdated"},
        {"seen later", kAndroid, "", "('new', 1, false), ('old', 2, false)", "38"},
    };
    for (const auto& c : cases) {
        const QString serial = c.type == kApple ? "A" : "B";
        // Lists and records would otherwise pile up from case to case. The items aren't restored,
        // so the cases also rely on find() leaving the stored id at "old".
        database.run("DELETE FROM public.ios_device; DELETE FROM public.generic_genericclient");
        // An empty string means no rows, and VALUES with nothing after it would be an SQL error.
        if (*c.inList)
            database.run(fillText("INSERT INTO public.ios_device (udid, deleted_from_admin) "
                                  "VALUES %1",
                                  c.inList));
        if (*c.records)
            database.run(fillText("INSERT INTO public.generic_genericclient (device_id, "
                                  "last_check_in, deleted_from_admin, serial_number) "
                                  "SELECT id, now() - days * interval '1 day', deleted, '%1' "
                                  "FROM (VALUES %2) r (id, days, deleted)",
                                  serial, c.records));
        EXPECT_EQ(find(c.type, {{"new", serial}}), c.found) << c.what;
    }
    // Its id from before a reset may be announced for ever.
    database.run(
        "UPDATE public.generic_genericclient SET device_id = 'old', last_check_in = now()");
    // The old id has now checked in at this moment. An id first announced now is at least as late
    // and gets the item; one announced an hour ago is older than that check-in and is outdated.
    const qint64 now = QDateTime::currentSecsSinceEpoch();
    EXPECT_EQ(find(kAndroid, {{"new", "B"}}, now), "38");
    EXPECT_EQ(find(kAndroid, {{"new", "B"}}, now - 3600), "outdated");
    // Without records "new" alone would get the item. Here "old" comes in the same call and keeps
    // it.
    database.run("DELETE FROM public.generic_genericclient");
    EXPECT_EQ(find(kAndroid, {{"new", "B"}, {"old", "B"}}), "outdated 38") << "both are announced";
}
