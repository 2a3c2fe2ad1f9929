/*
 * Pins down how the protobuf messages look to others: their bytes, the values that unset fields
 * read as, and their JSON. Messages are mostly written in protobuf's text format, which make()
 * parses, and then go through serializeToByteArray() or protobufToJson() and in part back again.
 * The expected values are spelled out, so a changed field number, type, default or enumeration
 * value shows up here before it meets a peer with the former definition.
 */
#include "proto/messages.h"

#include "zephtor/zt_gpb/HttpsFilesets.pb.h"
#include "zephtor/zt_gpb/KioskProtocol.pb.h"
#include "zephtor/zt_gpb/ZTClientMessages.pb.h"
#include "zephtor/zt_gpb/ZTDjangoRestMessages.pb.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

namespace {

// Required fields may be missing, so a case names just the fields it is about. A text that can't
// be parsed fails the test but still returns what was read. The type has to be given by the
// caller, as nothing in the arguments tells it.
template <typename Message>
Message make(const char* text)
{
    Message message;
    google::protobuf::TextFormat::Parser parser;
    parser.AllowPartialMessage(true);
    EXPECT_TRUE(parser.ParseFromString(text, &message)) << text;
    return message;
}

template <typename Message>
QByteArray wire(const char* text)
{
    return serializeToByteArray(make<Message>(text)).toHex(' ');
}

} // namespace

TEST(Messages, TravelAsTheBytesThatDevicesAndConsolesKnow)
{
    // Each field is a key, its number times 8 plus its wire type, and then its value. In the first
    // case 20 is field 4 as a varint, and ac 02 is 300: 0x2c + 2 * 128. A negative number such as
    // -1 is extended to 64 bits and so takes ten bytes. Fields come in the order of their numbers,
    // not of the text: the payload (6a, field 13) precedes filesetRevision (82 02, field 32).
    const struct {
        QByteArray actual;
        const char* expected;
    } cases[] = {
        {wire<gpb_server::AdminRequest>("requestType: ZTS_DELETE_FILESET_REVISION datafield1: 300"),
         "10 7c 20 ac 02"},
        {wire<gpb_server::AdminAnswer>("requestType: ZTS_ADMIN_SERVER_STATUS result: -1"),
         "08 10 18 ff ff ff ff ff ff ff ff ff 01"},
        {wire<gpb_server::ClientIdentity>(
             "clientName: 'a' shortName: 'b' [gpb_server.test_field_int]: 7"),
         "0a 01 61 12 01 62 a8 06 07"},
        {wire<gpb_server::ChangePacket>(
             "change_type: ZTS_NEW_USERS filesetRevision {objectType: 11}"
             " payload: 'x'"),
         "18 17 6a 01 78 82 02 02 10 0b"},
        {wire<gpb_client::LoginResponse>(
             "last_model_version: 2 user_allowed: true last_user_id: 5"),
         "08 02 10 01 18 05"},
        {wire<gpb_client::TickleResponse>("last_model_version: 2 user_locked: false"
                                          " reinstall_filesets: [3, 4] state: 3"),
         "08 02 10 00 28 03 28 04 48 03"},
        {wire<gpb_kiosk::KioskCategory>("id: 1001 parent_id: 0 name: 'A'"),
         "08 e9 07 10 00 1a 01 41"},
        {wire<zt_rest_server::DeviceSmartGroups>("udid: 'u' smart_group_ids: [1, 300]"),
         "0a 01 75 10 01 10 ac 02"},
        {wire<zt_rest_server::IOSInstalledApp>("bundle_size: 5"), "31 05 00 00 00 00 00 00 00"},
        {wire<gpb_https_filesets::RevisionMetadata>("status: NotFound revision_id: 7"
                                                    " fileset_version: 3 index_url: ''"),
         "08 01 10 07 18 03"},
        {wire<zt_rest_server::HealthCheck>(""), ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.actual.toStdString(), c.expected);
}

TEST(Messages, UnsetFieldsReadAsPeersAssumeThem)
{
    // An unset field isn't sent, so each side fills in the default of its own definition. Changing
    // a default here would change the meaning of the same bytes for one side only.
    const gpb_kiosk::KioskFileset item;
    EXPECT_EQ(item.uninstallability(), gpb_kiosk::KioskFileset::Uninstallable);
    EXPECT_EQ(item.reinstallability(), gpb_kiosk::KioskFileset::Reinstallable);
    EXPECT_EQ(item.license_assignment(), gpb_server::kAssignLicenseToUser);

    const gpb_server::Preferences preferences;
    EXPECT_EQ(preferences.default_license_assignment(),
              gpb_server::kAssignLicenseToDeviceIfPossible);
    EXPECT_EQ(preferences.default_device_state(), gpb_server::kUntracked);
    EXPECT_EQ(preferences.client_upgrade_batch_size(), 10);
    EXPECT_EQ(preferences.mdm().server_ssl_port(), 20443);
    EXPECT_EQ(preferences.mdm().admin_ssl_port(), 20445);
    EXPECT_EQ(preferences.inventorysettings().host(), "localhost");
    EXPECT_EQ(gpb_server::LDAPServer().port(), 389u);

    EXPECT_TRUE(gpb_client::TickleResponse().allow_user_data_collection());
    EXPECT_TRUE(gpb_client::UserManifestRestriction().is_unique());
    EXPECT_TRUE(gpb_client::FileToExecute().wait());
    EXPECT_FALSE(zt_rest_server::ProfileAttributes().forcemcx());
}

TEST(Messages, JsonOfAChangePacketKeepsIdsAsNumbersWhereADoubleHoldsThem)
{
    // 9007199254740993 is 2^53 + 1, the first whole number that a double can't hold: a reader with
    // doubles would get ...992. Such an id becomes a string, while 42 stays a number. The payload
    // has the bytes ff 01, which are "/wE=" in Base64.
    const auto change = make<gpb_server::ChangeVectorResponse>(
        "change { change_type: ZTS_NEW_USERS name: 'B\\303\\274ro \"1\"\\n' payload: '\\377\\001'"
        " ucg_data { id: 42 } ucg_data { id: 9007199254740993 }"
        " objectID { objectType: 1 objectID: 18446744073709551615 } associations {} }");

    EXPECT_EQ(protobufToJson(change).toStdString(), R"({
 "change": [
  {
   "change_type": "ZTS_NEW_USERS",
   "objectID": {
    "objectID": "18446744073709551615",
    "objectType": 1
   },
   "name": "Büro \"1\"\u000a",
   "payload": "/wE=",
   "ucg_data": [
    {
     "id": 42
    },
    {
     "id": "9007199254740993"
    }
   ],
   "associations": {}
  }
 ]
}
)");
}

TEST(Messages, JsonReadsBackAsTheSameMessage)
{
    // Compares the serialized bytes, so a field that is set to its default and one that is unset
    // count as different. Each map in these messages has a single entry, as the order of several
    // could differ between the two.
    const auto expectSame = [](const auto& message) {
        std::remove_cvref_t<decltype(message)> copy;
        const QByteArray json = protobufToJson(message);
        EXPECT_TRUE(parseJsonIntoMessage(json, copy)) << json.toStdString();
        EXPECT_EQ(copy.SerializePartialAsString(), message.SerializePartialAsString())
            << json.toStdString();
    };
    // Both ends of the signed 64-bit range, and characters that JSON has to escape.
    expectSame(make<zt_rest_server::EMMZTModel>(
        "devices { key: 1 value { device_id: 'a' ucg_id: 1 manifest_id: -9223372036854775808 } }"
        "auto_enrollment_manifest_id: 9223372036854775807 version: '\\\\ / \\t \\037'"));
    // JSON has no number for infinity, so it needs another notation that the parser knows as well.
    expectSame(make<gpb_kiosk::GeoLocationResp>(
        "error: geoLocationNoError latitude: 0.1 longitude: -1e300 altitude: inf"
        " horizontalAccuracy: 1e-7 timestamp: -1"));
    expectSame(make<zt_rest_server::IOSDevice>("battery_level: 0.1 is_roaming: false text_size: -3"
                                               " managed_apple_id_default_domains: ['', 'b']"));
    gpb_https_filesets::RevisionMetadata revision;
    // The enumeration has no name for this value, yet it has to survive the way through JSON.
    revision.set_status(static_cast<gpb_https_filesets::Status>(9)); // from a newer peer
    (*revision.mutable_data_url())[0] = "https://storage/0";
    expectSame(revision);
}

TEST(Messages, NamesThatAreNotUtf8StillGiveReadableJson)
{
    gpb_server::NameComment name;
    // The byte fc is a "ü" in Latin-1 but invalid in UTF-8. It is replaced by U+FFFD, so this name
    // can't be turned back.
    name.set_name("B\xfcro");
    EXPECT_EQ(protobufToJson(name).toStdString(), "{\n \"name\": \"B\uFFFDro\"\n}\n");
}

TEST(Messages, AnIncompleteMessageIsWrittenAsFarAsItGoesAndNotAccepted)
{
    gpb_server::AdminRequest request; // lacks its code
    request.set_datafield1(1);
    const QByteArray bytes = serializeToByteArray(request);
    EXPECT_EQ(bytes.toHex(), "2001");
    EXPECT_EQ(protobufToJson(request), "{\n \"datafield1\": 1\n}\n");

    gpb_server::AdminRequest copy;
    // Set beforehand to show that reading replaces the former content, also where it returns
    // false: datafield2 is gone and datafield1 is filled in.
    copy.set_datafield2(2);
    EXPECT_FALSE(readProtobufFromByteArray(copy, bytes));
    EXPECT_EQ(copy.datafield1(), 1u);
    EXPECT_FALSE(copy.has_datafield2());
    // A key without its value is cut off in the middle; the required code alone, on the next line,
    // is enough.
    EXPECT_FALSE(readProtobufFromByteArray(copy, "\x10"));
    EXPECT_TRUE(readProtobufFromByteArray(copy, QByteArray::fromHex("107c")));
}
