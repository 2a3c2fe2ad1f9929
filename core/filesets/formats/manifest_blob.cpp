/*
 * Packs a user's manifest into one binary blob, and fills names and timeslots into its message
 * form. buildUserManifest writes a header, a record for each fileset and then one for each
 * restriction. A record starts with a tag and its total size, and repeats the tag further on. The
 * sizes come from constants, so whoever adds or removes a field has to change the constant too.
 * withManifestUserId puts another user into a finished blob.
 */
#include "filesets/formats/manifest_blob.h"

#include "runtime/names/platforms.h"
#include "runtime/text/text_forms.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <QtEndian>

namespace {

constexpr quint32 kFormatVersion = 1;
// A tag, 12 words and the tag again: 4 + 48 + 4.
constexpr quint32 kHeaderSize = 56;
// The id has 64 bits and a header word 32, so its halves are the fourth and the ninth word: 4 + 3
// * 4 = 16 and 4 + 8 * 4 = 36. A word added ahead of them moves these offsets.
constexpr int kUserIdLowOffset = 16;
constexpr int kUserIdHighOffset = 36;
// Without their texts and dependencies.
constexpr quint32 kFilesetRecordSize = 80;
// A tag, 7 words, the tag again and the length of the bundle id: 4 + 28 + 4 + 4.
constexpr quint32 kRestrictionRecordSize = 40;
constexpr quint32 kDependencySize = 8 + 5; // its entries in both arrays

// Each value as a big-endian word; a wider one is cut to its low half. Nothing is ever padded.
template <typename... Values>
void appendWords(QByteArray& blob, Values... values)
{
    const quint32 words[] = {qToBigEndian(quint32(values))...};
    blob.append(reinterpret_cast<const char*>(words), sizeof words);
}

// One byte for each value, of which the low 8 bits are kept. The fold runs from left to right, so
// the bytes lie in the order of the arguments.
template <typename... Values>
void appendBytes(QByteArray& blob, Values... values)
{
    (blob.append(char(values)), ...);
}

void appendFileset(QByteArray& blob, const char* tag,
                   const gpb_client::UserManifestFileset& fileset, const QByteArray& filesetName,
                   const QByteArray& revisionName)
{
    // The fixed 80 bytes are 4 + 11 * 4 + 4 + 2 * 4 + 4 + 4 + 3 * 4. Two dependencies and texts of
    // 6 and 10 bytes make 80 + 2 * 13 + 6 + 10 = 122.
    const qsizetype size = kFilesetRecordSize + kDependencySize * fileset.dependencies_size() +
                           filesetName.size() + revisionName.size();
    blob += tag;
    appendWords(blob, size, fileset.revision_id(), fileset.version(), fileset.download_time(),
                fileset.activate_time(), fileset.passive_time(), fileset.delete_time(), 0,
                fileset.kiosk(), fileset.dependencies_size(), fileset.applink_id());
    appendBytes(blob, fileset.license_assignment(), fileset.applink_type(),
                fileset.critical_level(), fileset.revision_selected_by_default());
    appendWords(blob, fileset.reboot_deadline_time(), fileset.id());
    blob += tag;
    appendWords(blob, filesetName.size());
    // Two arrays in a row, not one of pairs: with two dependencies the first starts at byte 68 of
    // the record and the second at 68 + 2 * 8 = 84.
    for (const auto& dependency : fileset.dependencies())
        appendWords(blob, dependency.fileset_revision_id(), dependency.version());
    for (const auto& dependency : fileset.dependencies()) {
        appendWords(blob, dependency.fileset_id());
        appendBytes(blob, dependency.revision_selected_by_default());
    }
    // The texts follow in the reverse order of their lengths: the fileset's length came first, but
    // its name is last.
    appendWords(blob, fileset.distance_to_target(), fileset.association_id(), revisionName.size());
    blob += revisionName;
    blob += filesetName;
}

void appendRestriction(QByteArray& blob, const gpb_client::UserManifestRestriction& restriction)
{
    const QByteArray bundleId = toUtf16BigEndian(QString::fromStdString(restriction.bundle_id()));
    blob += "ZTre";
    appendWords(blob, kRestrictionRecordSize + bundleId.size(), restriction.fileset_revision_id(),
                restriction.fileset_version(), 0, restriction.fileset_id(),
                restriction.distance_to_target(), restriction.association_id());
    blob += "ZTre";
    appendWords(blob, bundleId.size());
    blob += bundleId;
}

} // namespace

QByteArray buildUserManifest(const gpb_client::UserManifest& manifest,
                             const TextsById& filesetNames, const TextsById& revisionNames,
                             bool imaging)
{
    // Chooses the list and the tags; the restrictions are written either way.
    const auto& filesets = imaging ? manifest.imagingfilesets() : manifest.filesets();
    const char* tag = imaging ? "ZTIm" : "ZTum";

    QByteArray blob;
    // Not from the message's own size: asking for that writes to a message that threads share.
    blob.reserve(kHeaderSize + qsizetype(filesets.size()) * kFilesetRecordSize);
    blob += tag;
    appendWords(blob, kFormatVersion, thisPlatformCode(), manifest.model_number(),
                manifest.user_id(), thisPlatformCode(), filesets.size(), kHeaderSize,
                manifest.restrictions_size(), manifest.user_id() >> 32, 0, 0, 0);
    blob += tag;
    for (const auto& fileset : filesets)
        appendFileset(blob, imaging ? "ZIsf" : "ZTsf", fileset,
                      toUtf16BigEndian(filesetNames.value(fileset.id())),
                      toUtf16BigEndian(revisionNames.value(fileset.revision_id())));
    for (const auto& restriction : manifest.restrictions())
        appendRestriction(blob, restriction);
    return blob;
}

// Lets one blob serve several users. It is taken by value, so the caller's copy stays as it was.
// It must hold at least the header, since nothing checks its length. The id 0x100000002 puts 2 at
// offset 16 and 1 at offset 36.
QByteArray withManifestUserId(QByteArray blob, quint64 userId)
{
    qToBigEndian(quint32(userId), blob.data() + kUserIdLowOffset);
    qToBigEndian(quint32(userId >> 32), blob.data() + kUserIdHighOffset);
    return blob;
}

void fillManifestFilesetNames(gpb_client::UserManifest& manifest, const TextsById& filesetNames,
                              const TextsById& revisionNames)
{
    // An id without a name gets an empty one, which replaces what was there. The imaging filesets
    // aren't touched.
    for (auto& fileset : *manifest.mutable_filesets()) {
        fileset.set_fileset_name(filesetNames.value(fileset.id()).toStdString());
        fileset.set_fileset_revision_name(revisionNames.value(fileset.revision_id()).toStdString());
    }
}

void fillManifestTimeslots(gpb_client::UserManifest& manifest, const TextsById& timeslots)
{
    for (auto& fileset : *manifest.mutable_filesets()) {
        const auto timeslot = timeslots.find(fileset.allowed_timeslot_id());
        // An unset id reads as the field's default, which might match a timeslot, so its presence
        // is checked too. Without a match the fileset stays as it is.
        if (fileset.has_allowed_timeslot_id() && timeslot != timeslots.end())
            fileset.set_allowed_timeslot(timeslot->toStdString());
    }
}

QString userManifestResponseCacheKey()
{
    return QStringLiteral("zt_model_user_manifest_response");
}
