/*
 * Checks the classes for inventory objects, which hold a map of properties and put typed getters
 * and setters over it. The tests follow data from JSON through the getters into nested objects and
 * lists, and from the setters back into the text and codes of the map. Others pin down what
 * getters give for missing or unsuitable values, how codes match enumerators, and that a changed
 * copy leaves its original alone. The last test covers unique_hash, an entry in the same map that
 * the setters of identifying fields keep up to date.
 */
#include "inventory/ZTIApplication.h"
#include "inventory/ZTIFileset.h"
#include "inventory/ZTIIOSClient.h"
#include "inventory/ZTIIOSUser.h"
#include "inventory/ZTIMacOSClient.h"
#include "inventory/ZTINetworkAddress.h"
#include "inventory/ZTINetworkInterface.h"
#include "inventory/ZTIOperatingSystem.h"
#include "inventory/ZTIPolicy.h"
#include "inventory/ZTIUpdate.h"
#include "inventory/ZTIWindowsUpdate.h"

#include <QJsonDocument>

#include <gtest/gtest.h>

namespace {

// A literal with a syntax error gives a null document and then an empty map. The expectation
// reports it, as an empty map would otherwise pass for an object without values.
QVariantMap fromJson(const char* json)
{
    const QJsonDocument document = QJsonDocument::fromJson(json);
    EXPECT_TRUE(document.isObject());
    return document.toVariant().toMap();
}

// A marker that is not stored itself: it lets a table of cases tell a missing key from a key whose
// value is null.
const QVariant kAbsent = QVariant::fromValue(QStringList{"no value at all"});

// A client that holds `value` under `key`, or nothing.
ZTIClient clientWith(const char* key, const QVariant& value)
{
    return value == kAbsent ? ZTIClient() : ZTIClient({{key, value}});
}

QByteArray uniqueHashOf(const ZTIBaseClass& object)
{
    return object.value("unique_hash").toByteArray();
}

} // namespace

TEST(InventoryObject, ReadsWhatTheInventoryServiceSends)
{
    // The id needs more than 32 bits, has_battery is false but present, and one of the addresses
    // is no object. Enumerations arrive as integers, such as state, or as text, such as
    // mdm_enrollment_type.
    const ZTIMacOSClient client(fromJson(R"({
        "device_name": "Reception", "zephtor_id": 5000000000, "state": 2, "enrollment_state": 2,
        "last_check_in": "2024-01-05T10:11:12Z", "mdm_enrollment_type": "supervised",
        "has_battery": false, "field_of_a_newer_server": [1],
        "operating_system": {"name": "macOS", "type": "OSX", "version_major": 14},
        "network_interfaces": [
            {"interface_name": "en0", "current": true,
             "network_addresses": [{"ip_address": "10.0.0.7", "ip_version": 4}, "not an object"]},
            {"interface_name": "en1"}]})"));

    EXPECT_EQ(client.deviceName(), "Reception");
    EXPECT_EQ(client.zephtorId(), 5000000000);
    EXPECT_EQ(client.state(), ZTIClient::State::Missing);
    EXPECT_EQ(client.enrollmentState(), ZTIClient::EnrollmentState::Enrolled);
    EXPECT_EQ(client.mdmEnrollmentType(), ZTIMacOSClient::MdmEnrollmentType::DeviceIsSupervised);
    EXPECT_EQ(client.lastCheckIn(), QDateTime({2024, 1, 5}, {10, 11, 12}, Qt::UTC));
    EXPECT_FALSE(client.hasBattery());
    // hasBattery reads the field has_battery, while hasHasBattery tells whether that field is
    // there. A false that was sent counts as there.
    EXPECT_TRUE(client.hasHasBattery());
    EXPECT_EQ(client.operatingSystem().type(), ZTIOperatingSystem::Type::MacOS);
    EXPECT_EQ(client.operatingSystem().versionMajor(), 14);

    const std::vector<ZTINetworkInterface> interfaces = client.networkInterfaces();
    ASSERT_EQ(interfaces.size(), 2u);
    EXPECT_TRUE(interfaces[0].current());
    EXPECT_EQ(interfaces[1].interfaceName(), "en1");
    const std::vector<ZTINetworkAddress> addresses = interfaces[0].networkAddresses();
    // The entry that is no object becomes an empty address and is not dropped, so indexes still
    // match the list that was sent.
    ASSERT_EQ(addresses.size(), 2u);
    EXPECT_EQ(addresses[0].ipVersion(), ZTINetworkAddress::IpVersion::IPv4);
    EXPECT_TRUE(addresses[1].isEmpty());

    EXPECT_EQ(ZTIMacOSClient::className(), "MacOSClient");
    EXPECT_TRUE(client.contains("field_of_a_newer_server"));
}

TEST(InventoryObject, CopiesAreValues)
{
    const ZTIClient original({{"device_name", "Reception"}});
    ZTIClient copy = original;
    EXPECT_EQ(copy, original);

    copy.setDeviceName("Workshop");
    EXPECT_EQ(original.deviceName(), "Reception");
    EXPECT_NE(copy, original);

    // The argument comes from the very object that is assigned to, and its values have to survive
    // that.
    copy.assign(copy.properties());
    EXPECT_EQ(copy.deviceName(), "Workshop");

    EXPECT_EQ(ZTIClient(), ZTIClient(QVariantMap()));
    EXPECT_NE(ZTIClient(), ZTIClient({{"device_name", QVariant()}})) << "a null value is an entry";
}

// What each kind of field reads for a stored value. Presence means there and not null.
TEST(InventoryObject, ReadingNeverFails)
{
    const QVariant null = QVariant::fromValue(nullptr);
    const QVariant list = QVariantList{1, 2};

    struct Case {
        QVariant stored;
        const char* text;
        qint64 integer;
        double real;
        bool flag;
        bool present;
    };
    // Text converts to an integer only if all of it is one, spaces around it aside, so "12.5"
    // gives 0, while the number 12.7 is rounded to 13. Text is true unless it is empty, "0" or
    // "false" in any case, so "yes" is true although its number is 0. An empty text and a list
    // count as present, even though the getters find nothing in them.
    const Case cases[] = {
        {kAbsent, "", 0, 0.0, false, false},
        {null, "", 0, 0.0, false, false},
        {"", "", 0, 0.0, false, true},
        {"12", "12", 12, 12.0, true, true},
        {" 12 ", " 12 ", 12, 12.0, true, true},
        {"12.5", "12.5", 0, 12.5, true, true},
        {12.7, "12.7", 13, 12.7, true, true},
        {Q_INT64_C(5000000000), "5000000000", 5000000000, 5e9, true, true},
        {"FALSE", "FALSE", 0, 0.0, false, true},
        {"yes", "yes", 0, 0.0, true, true},
        {list, "", 0, 0.0, false, true},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.stored.toString().toStdString());
        EXPECT_EQ(clientWith("device_id", c.stored).deviceId(), c.text);
        EXPECT_EQ(clientWith("cpu_count", c.stored).cpuCount(), c.integer);
        EXPECT_EQ(clientWith("battery_level", c.stored).batteryLevel(), c.real);
        EXPECT_EQ(clientWith("zephtor_client_locked", c.stored).zephtorClientLocked(), c.flag);
        EXPECT_EQ(clientWith("cpu_count", c.stored).hasCpuCount(), c.present);
        // None of the stored values is a time or an object, so these two getters come back invalid
        // or empty in each case.
        EXPECT_FALSE(clientWith("archived", c.stored).archived().isValid());
        EXPECT_TRUE(clientWith("operating_system", c.stored).operatingSystem().isEmpty());
    }
}

// An absent integer code reads as code 0, which is seldom the first enumerator and sometimes none.
TEST(InventoryObject, ReadsCodesExactly)
{
    EXPECT_EQ(ZTIClient().state(), ZTIClient::State::Tracked);
    // A code without an enumerator reads as Invalid. That goes for the absent ipVersion below too,
    // as its enumeration has nothing for 0, while state has Tracked there.
    EXPECT_EQ(clientWith("state", -1).state(), ZTIClient::State::Invalid);
    EXPECT_EQ(ZTINetworkAddress().ipVersion(), ZTINetworkAddress::IpVersion::Invalid);

    using Payload = ZTIPolicy::Payload;
    EXPECT_EQ(ZTIPolicy::payloadFromString("Software Update policy"),
              Payload::SoftwareUpdatePolicy);
    // The stored text and the display name differ only in the case of one letter. Matching is
    // case-sensitive, so a display name cannot be read back as a payload.
    EXPECT_EQ(ZTIPolicy::payloadFromString("Software Update Policy"), Payload::Invalid);
    EXPECT_STREQ(ZTIPolicy::payloadDisplayName(Payload::SoftwareUpdatePolicy),
                 "Software Update Policy");
    EXPECT_EQ(ZTIPolicy().payload(), Payload::Invalid);
    // The result is a null pointer, not an empty string, so a caller has to test it before making
    // text of it.
    EXPECT_EQ(ZTIPolicy::payloadDisplayName(Payload::Invalid), nullptr);

    // Both classes read the same key, and code 4 has to mean Critical in each of them.
    const QVariantMap update{{"msrc_severity", 4}};
    EXPECT_EQ(ZTIUpdate(update).msrcSeverity(), ZTIUpdate::MsrcSeverity::Critical);
    EXPECT_EQ(ZTIWindowsUpdate(update).msrcSeverity(), ZTIWindowsUpdate::MsrcSeverity::Critical);
    EXPECT_TRUE(ZTIWindowsUpdate(update).hasMsrcSeverity());
}

TEST(InventoryObject, WritesWhatTheInventoryServiceReads)
{
    ZTIClient client;
    client.setDeviceName(QString());
    client.setLastCheckIn(QDateTime());
    // A null string is stored as an entry with a null value: contains finds the key, but
    // hasDeviceName is false because presence also asks for a value.
    EXPECT_TRUE(client.contains("device_name"));
    EXPECT_FALSE(client.hasDeviceName());
    EXPECT_FALSE(client.hasLastCheckIn());

    // 12:11:12.345 at an offset of 7200 seconds is 10:11:12 in UTC, and the milliseconds are
    // dropped.
    const QDateTime time(QDate(2024, 1, 5), QTime(12, 11, 12, 345), Qt::OffsetFromUTC, 7200);
    client.setLastCheckIn(time);
    EXPECT_EQ(client.value("last_check_in"), "2024-01-05T10:11:12Z");

    client.setEnrollmentState(ZTIClient::EnrollmentState::Enrolled);
    EXPECT_EQ(client.value("enrollment_state"), 2);
    // Invalid is written as 0, which need not read back as Invalid: in state, for instance, 0 is
    // Tracked.
    client.setEnrollmentState(ZTIClient::EnrollmentState::Invalid);
    EXPECT_EQ(client.value("enrollment_state"), 0);

    ZTIOperatingSystem system;
    system.setType(ZTIOperatingSystem::Type::Linux);
    client.setOperatingSystem(system);
    EXPECT_EQ(client.value("operating_system").toMap().value("type"), "LIN");

    ZTINetworkInterface first, second;
    first.setMacAddress("00:00:5e:00:53:01");
    client.setNetworkInterfaces({first, second});
    // The second interface has no values at all, yet it keeps its place in the list when written
    // and read back.
    EXPECT_EQ(client.networkInterfaces(), (std::vector{first, second}));
}

TEST(InventoryObject, HashesItsIdentity)
{
    ZTIFileset fileset;
    fileset.setRevisionId(12);
    fileset.setVersion(3);
    // The literal hashes pin down the result, so a change to the identifying fields or to the way
    // they are combined shows up here.
    EXPECT_EQ(uniqueHashOf(fileset), "2-4b9dce49cbaa3f45cf0789a84686f90a");

    ZTIApplication application;
    application.setSize(4);
    EXPECT_FALSE(application.contains("unique_hash")) << "the size is no part of the identity";
    application.setName("Editor");
    EXPECT_EQ(uniqueHashOf(application), "2-73952f1d74d76e4a175067fe6f2c9ee7");
    // The path belongs to the identity, so its setter has to replace the hash that setName left
    // behind.
    application.setPath("/Applications");
    EXPECT_NE(uniqueHashOf(application), "2-73952f1d74d76e4a175067fe6f2c9ee7");

    // An object built from a map takes the entries as they are: no hash is added, although setName
    // with the same name does add one.
    EXPECT_FALSE(ZTIApplication({{"name", "Editor"}}).contains("unique_hash"));

    ZTIUpdate update;
    ZTIWindowsUpdate windowsUpdate;
    update.setName("Update");
    windowsUpdate.setName("Update");
    // The class does not enter the hash, so equal names give equal hashes across these two
    // classes.
    EXPECT_EQ(uniqueHashOf(windowsUpdate), uniqueHashOf(update));

    ZTIIOSUser user, userElsewhere;
    user.setUserName("kim");
    userElsewhere.setUserName("kim");
    userElsewhere.setIosclient(ZTIIOSClient({{"device_id", "7"}}));
    EXPECT_EQ(uniqueHashOf(userElsewhere), uniqueHashOf(user)) << "a nested object has no text";
}
