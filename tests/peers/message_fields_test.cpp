/*
 * Moves values between protobuf messages and QVariant by way of field descriptors, in both
 * directions, and checks the names under which fields are shown. The helpers look a field up by
 * its name in the message's descriptor and hand it to the function under test, so one test can go
 * through many field types. Reading gives forms meant for people, such as enum names, whereas
 * setting accepts the looser types that stored values have.
 */
#include "peers/message_fields.h"

#include "zephtor/zt_gpb/HttpsFilesets.pb.h"
#include "zephtor/zt_gpb/ZTDjangoRestMessages.pb.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <gtest/gtest.h>

#include <QDateTime>

namespace {

const google::protobuf::FieldDescriptor* fieldOf(const google::protobuf::Message& message,
                                                 const char* name)
{
    // The name is the one in the message definition, with its capitals: "objectID", although the
    // C++ accessor is mutable_objectid(). A misspelt name is reported here, but the null pointer
    // is still returned.
    const auto* field = message.GetDescriptor()->FindFieldByName(name);
    EXPECT_NE(field, nullptr) << name;
    return field;
}

QVariant valueOf(const google::protobuf::Message& message, const char* name)
{
    return protobufFieldToVariant(message, fieldOf(message, name));
}

void set(google::protobuf::Message& message, const char* name, const QVariant& value)
{
    setProtobufFieldFromVariant(message, fieldOf(message, name), value);
}

} // namespace

TEST(MessageFields, BecomeValuesForPeople)
{
    zt_rest_server::IOSDevice device;
    // A field that was never set gives an invalid QVariant, which is not the same as one that was
    // set to an empty string.
    EXPECT_FALSE(valueOf(device, "device_name").isValid());
    device.set_device_name("");
    // A date of 0 counts as no date and is shown as "-", although the field is set.
    device.set_enroll_date(0);
    device.set_last_cloud_backup_date(1'700'000'000);
    device.set_cellular_technology(2);
    device.set_battery_level(0.5f);
    // The largest unsigned 64-bit number, which would turn into -1 if it passed through a signed
    // type.
    device.set_ucgid(18446744073709551615u);
    device.add_managed_apple_id_default_domains("a");
    EXPECT_EQ(valueOf(device, "device_name"), QString(""));
    EXPECT_EQ(valueOf(device, "enroll_date"), "-");
    EXPECT_EQ(valueOf(device, "last_cloud_backup_date"),
              QDateTime::fromSecsSinceEpoch(1'700'000'000));
    EXPECT_EQ(valueOf(device, "cellular_technology"), "CDMA");
    EXPECT_EQ(valueOf(device, "battery_level"), 0.5f);
    EXPECT_EQ(valueOf(device, "ucgid"), quint64(18446744073709551615u));
    EXPECT_FALSE(valueOf(device, "managed_apple_id_default_domains").isValid());
    // A number without a name in the table of technologies comes back as the number itself.
    device.set_cellular_technology(-1);
    EXPECT_EQ(valueOf(device, "cellular_technology"), -1);

    gpb_server::ChangePacket packet;
    packet.set_change_type(gpb_server::ZTS_NEW_USERS);
    packet.set_payload("\xff");
    // This makes the submessage present. It still has no value to show, so the map below leaves it
    // out.
    packet.mutable_objectid();
    EXPECT_EQ(valueOf(packet, "change_type"), "ZTS_NEW_USERS");
    // Bytes are given as Base64: the eight set bits of 0xff split into 111111 and 110000, which
    // are "/" and "w", padded with "==".
    EXPECT_EQ(valueOf(packet, "payload"), QByteArray("/w=="));
    EXPECT_FALSE(valueOf(packet, "objectID").isValid());
    EXPECT_EQ(messageToVariantMap(packet),
              QVariantMap({{"change_type", "ZTS_NEW_USERS"}, {"payload", QByteArray("/w==")}}));

    gpb_https_filesets::RevisionMetadata revision;
    // An enum number that has no name is shown as text, unlike the plain number above.
    revision.set_status(static_cast<gpb_https_filesets::Status>(99));
    EXPECT_EQ(valueOf(revision, "status"), "99");
}

TEST(MessageFields, AreSetFromStoredValues)
{
    gpb_server::Preferences preferences;
    set(preferences, "bandwidthLimit", "12");
    set(preferences, "ignore_apn_status_notification", "0");
    set(preferences, "ldap_auth_server_id", QDateTime::fromSecsSinceEpoch(1'700'000'000));
    set(preferences, "serverName", QDateTime::fromSecsSinceEpoch(1'700'000'000));
    set(preferences, "default_device_state", 0);
    EXPECT_EQ(preferences.bandwidthlimit(), 12);
    EXPECT_FALSE(preferences.ignore_apn_status_notification());
    // A point in time becomes its seconds since 1970, as a number or as digits, depending on the
    // field's type.
    EXPECT_EQ(preferences.ldap_auth_server_id(), 1'700'000'000);
    EXPECT_EQ(preferences.servername(), "1700000000");
    // The 0 leaves this field unset instead of storing a zero.
    EXPECT_FALSE(preferences.has_default_device_state());

    gpb_server::Association association;
    // The list replaces what the field held, so this 1 must be gone afterwards. Its elements are
    // converted one by one, which lets a number and a string stand side by side.
    association.add_pinned_fileset_revisions(1);
    set(association, "pinned_fileset_revisions", QVariantList{3, "2"});
    ASSERT_EQ(association.pinned_fileset_revisions_size(), 2);
    EXPECT_EQ(association.pinned_fileset_revisions(0), 3u);
    EXPECT_EQ(association.pinned_fileset_revisions(1), 2u);

    // A list of another type is left alone, where protobuf itself would end the process.
    gpb_server::IDList ids;
    set(ids, "ids", 5);
    EXPECT_EQ(ids.ids_size(), 0);
}

TEST(MessageFields, AreNamedByTheirCaptionOrInWords)
{
    const gpb_server::Association association;
    // This field has a caption of its own. The next one has none, so its name is split at the
    // underscore and capitalised. An unknown name gives an empty string.
    EXPECT_EQ(fieldDisplayNameByName(association, "user_id"), "Client/Group/Clone");
    EXPECT_EQ(fieldDisplayNameByName(association, "is_imaging"), "Is Imaging");
    EXPECT_EQ(fieldDisplayNameByName(association, "no_such_field"), "");

    const auto columns = fieldHeaderPairs(*association.GetDescriptor(), false);
    // With false, repeated fields are left out of the columns; with true, they are included.
    EXPECT_EQ(columns.size(), 18); // of 20: two are repeated
    EXPECT_EQ(columns.first(), std::make_pair(QString("fileset_or_group_id"), QString("Fileset")));
    EXPECT_EQ(fieldHeaderPairs(*association.GetDescriptor(), true).size(), 20);
}
