// Bytes, names and numbers that devices and stored files rely on.

#include "filesets/formats/manifest_blob.h"
#include "filesets/formats/variant_maps.h"
#include "rest/hash_tagged_json_query.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

namespace {

gpb_client::UserManifest manifest()
{
    // The same full fileset is used in both lists, but second among the imaging ones, so mixing up
    // the lists or their order shows in the bytes. Several values are chosen to exceed their
    // field: the download time 0x100000001 is stored as 1, and the application type 300, which is
    // 0x12c, as the byte 2c.
    const std::string filesets = R"({
        revision_id: 0x11 version: 3 kiosk: true id: 0x21
        download_time: 0x100000001 activate_time: 2 passive_time: -1 delete_time: 4
        dependencies { fileset_revision_id: 0x31 version: 5 fileset_id: 0x41
                       revision_selected_by_default: true }
        dependencies { fileset_revision_id: 0x32 version: 6 fileset_id: 0x42 }
        applink_id: 7 license_assignment: kAssignLicenseToDevice applink_type: 300
        critical_level: 9 revision_selected_by_default: true reboot_deadline_time: 10
        distance_to_target: 11 association_id: 12
        fileset_name: "not this" allowed_timeslot_id: 1 })";
    gpb_client::UserManifest message;
    EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(
        "model_number: 0x1234 user_id: 0x100000002 filesets " + filesets +
            "filesets { revision_id: 0x12 id: 0x22 } imagingFilesets { revision_id: 0x12 id: 0x22 }"
            "imagingFilesets " +
            filesets +
            R"(restrictions { bundle_id: "ab" fileset_revision_id: 1 fileset_version: 2
                              fileset_id: 3 distance_to_target: 4 association_id: 5 })",
        &message));
    return message;
}

// The accent and the emoji take three UTF-16 units, so a length counted in characters or in UTF-8
// bytes would differ from the six bytes expected.
const TextsById kFilesetNames{{0x21, "é😀"}};
const TextsById kRevisionNames{{0x11, "r"}};

QByteArray hex(const char* digits)
{
    return QByteArray::fromHex(digits);
}

QByteArray header(const char* tag)
{
    return tag +
           hex("00000001 0000004c 00001234" // format, platform, model
               "00000002 0000004c"          // low half of the client, platform
               "00000002 00000038 00000001" // filesets, length, restrictions
               "00000001"                   // high half of the client
               "00000000 00000000 00000000") +
           tag;
}

QByteArray fullRecord(const char* tag)
{
    // The length 0x72 = 114 covers the entire record, including both tags, the length field itself
    // and the names at the end.
    return tag +
           hex("00000072 00000011 00000003"          // length, revision, version
               "00000001 00000002 ffffffff 00000004" // the four times
               "00000000 00000001 00000002 00000007" // 0, kiosk, dependencies, application
               "02 2c 09 01"                         // licence, application type, level, default
               "0000000a 00000021") +                // reboot deadline, fileset
           tag +
           hex("00000006"                            // length of the fileset's name
               "00000031 00000005 00000032 00000006" // revisions and versions
               "00000041 01 00000042 00"             // their filesets, and whether by default
               "0000000b 0000000c 00000002"          // distance, association, length of the name
               "0072 00e9 d83d de00");               // the revision's name, then the fileset's
}

QByteArray bareRecord(const char* tag)
{
    // Fields the message lacks are written as zero, except the licence byte, which is 1. The 36
    // zero bytes span version to application; the length is 0x50 = 80.
    return tag + hex("00000050 00000012") + QByteArray(36, 0) + hex("01 00 00 00") +
           hex("00000000 00000022") + tag + QByteArray(16, 0);
}

TEST(ManifestBlob, BothFormsByteForByte)
{
    // The length 0x2c = 44 again counts both tags and the text, whose own length is given in
    // bytes: "ab" takes 4.
    const QByteArray restriction =
        "ZTre" + hex("0000002c 00000001 00000002 00000000 00000003 00000004 00000005") + "ZTre" +
        hex("00000004 0061 0062");
    const auto blob = [](bool imaging) {
        return buildUserManifest(manifest(), kFilesetNames, kRevisionNames, imaging);
    };
    EXPECT_EQ(blob(false).toHex().toStdString(),
              (header("ZTum") + fullRecord("ZTsf") + bareRecord("ZTsf") + restriction)
                  .toHex()
                  .toStdString());
    // The imaging form differs in its tags and in taking the imaging list in that list's order;
    // the restriction is the same in both.
    EXPECT_EQ(blob(true).toHex().toStdString(),
              (header("ZTIm") + bareRecord("ZIsf") + fullRecord("ZIsf") + restriction)
                  .toHex()
                  .toStdString());
}

TEST(ManifestBlob, TextsAreFilledIntoOrdinaryFilesets)
{
    gpb_client::UserManifest message = manifest();
    fillManifestFilesetNames(message, kFilesetNames, kRevisionNames);
    // The second fileset has no timeslot, and an unset number reads as 0 in protobuf. The text for
    // 0 must therefore not reach it.
    fillManifestTimeslots(message, {{0, "of nobody"}, {1, "at night"}});
    EXPECT_EQ(message.filesets(0).fileset_name(), "é😀");
    EXPECT_EQ(message.filesets(0).fileset_revision_name(), "r");
    EXPECT_EQ(message.filesets(0).allowed_timeslot(), "at night");
    // The name is set even though the table has none for this fileset.
    EXPECT_TRUE(message.filesets(1).has_fileset_name());
    EXPECT_FALSE(message.filesets(1).has_allowed_timeslot());
    // The imaging list keeps the name that came with the message.
    EXPECT_EQ(message.imagingfilesets(1).fileset_name(), "not this");
}

// Stored smart groups carry these numbers. Should another Qt give others, keep the old function.
TEST(QueryHash, NeverChanges)
{
    const QVariantMap query{{"name", "Computers é"}, {"criteria", QVariantList{1, true}}};
    EXPECT_EQ(HashTaggedJsonQuery().hash, 5611466524211927369ULL);
    EXPECT_EQ(HashTaggedJsonQuery(query).hash, 2790809294998048135ULL);
}

TEST(QueryHash, StoredHashIsTakenButEqualityIsTheMaps)
{
    HashTaggedJsonQuery stored({{"hash", "123"}});
    EXPECT_EQ(stored.hash, 123U);
    const HashTaggedJsonQuery other({{"hash", "123"}, {"name", "x"}});
    // Both queries carry the hash 123, yet they stay two entries because their maps differ; the
    // repeated one is dropped.
    EXPECT_EQ(UniqueJsonQueries({stored, stored, other}).size(), 2U);
    EXPECT_NE(stored.updateHash(), 123U);
    EXPECT_EQ(stored, HashTaggedJsonQuery(stored.jsonQuery));

    HashTaggedJsonQuery noNumber({{"hash", "abc"}});
    // Kept in a variable because updateHash may change the member, and the order in which the two
    // arguments are evaluated is not fixed.
    const quint64 taken = noNumber.hash;
    EXPECT_EQ(taken, noNumber.updateHash());
}

TEST(VariantMaps, LogTexts)
{
    EXPECT_EQ(variantMapLogText({}), "{}");
    // Entries come in key order, and nested lists are flattened into one run. The %1 and %2 would
    // be replaced if the texts went through chained QString::arg calls.
    EXPECT_EQ(variantMapLogText({{"b", "x,%1"},
                                 {"%2", QVariantList{1, QStringList{"y", "z"}}},
                                 {"c", QVariantMap{{"d", true}}}})
                  .toStdString(),
              "{[%2]: 1, y, z,\n [b]: x,%1,\n [c]: {[d]: true}}");
    EXPECT_EQ(variantLogText(QByteArray("bytes")).toStdString(), "bytes");
}

TEST(VariantMaps, ImagingFilesetsKeepTheirOrder)
{
    // The ids may arrive as text or as floating-point numbers, and 9 before 4 shows that they are
    // not sorted.
    QVariantMap record{{"fileset_ids", QVariantList{"9", 4.0}}};
    EXPECT_EQ(imagingFilesetIds(record), QList<quint32>({9, 4}));
    // 4000000000 lies above the signed 32-bit maximum of 2147483647, so a detour through int would
    // spoil it.
    setImagingFilesetIds(record, {7, 4000000000});
    EXPECT_EQ(record["fileset_ids"], QVariantList({7U, 4000000000U}));
}

} // namespace
