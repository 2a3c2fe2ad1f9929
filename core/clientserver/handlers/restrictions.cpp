/*
 * Collects the restrictions from a client's own manifest and from those of its smart groups, reads
 * the policy file behind each one that is kept, and answers with one plist of the matching
 * payloads. Competing unique entries are settled per bundle first, so that policies which lost
 * aren't read for them. The collected entries are pointers into the manifests, which have to stay
 * alive until the payloads are built. A manifest or policy that can't be read ends the request
 * without an answer.
 */
#include "clientserver/handlers/restrictions.h"

#include "clientserver/cache/manifests.h"
#include "clientserver/file_server/stored_files.h"
#include "clientserver/smart_groups.h"
#include "filesets/formats/plist.h"
#include "filesets/formats/variant_maps.h"
#include "filesets/properties/policy_payloads.h"
#include "filesets/store/store_files.h"
#include "proto/messages.h"
#include "runtime/log_throttle.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <QFileInfo>

#include <algorithm>

namespace {

constexpr char kHandler[] = "ZTServerGetRestrictions";
// One field. Unknown ones, parsed, can take twenty times their size.
constexpr quint32 kLargestQuestion = 64 << 10;
constexpr qint64 kLargestPolicy = 16 << 20; // each device that asks has it read

LogThrottle throttle; // a policy that can't be read fails every device that has it

using Restriction = gpb_client::UserManifestRestriction;
// By bundle: at most one unique entry, and all others. They belong to the manifests.
using Restrictions = std::map<std::string, std::vector<const Restriction*>>;

// The nearer one wins, and of equally near ones the later association.
bool beats(const Restriction& one, const Restriction& other)
{
    // The association ids are swapped between the pairs, so that the higher one wins a tie. With
    // distances 1 and 2 the first entry wins; with distance 1 for both and associations 9 and 4,
    // (1, 4) < (1, 9) makes 9 win. Full equality gives false, and the entry that is already kept
    // stays.
    return std::pair(one.distance_to_target(), other.association_id()) <
           std::pair(other.distance_to_target(), one.association_id());
}

bool collectRestrictions(const Manifests& manifests, const Manifests::Wanted& source,
                         Restrictions& restrictions)
{
    const gpb_client::UserManifest* const manifest = manifests.contentFor(source);
    // One unreadable source fails the whole collection; going on would leave its restrictions out
    // of the answer.
    if (!manifest) {
        throttle.log(kLogFatal, "[%1] could not read restrictions from manifest for user: %2",
                     kHandler, source.id);
        return false;
    }
    for (const Restriction& restriction : manifest->restrictions()) {
        auto& kept = restrictions[restriction.bundle_id()];
        const auto unique = std::ranges::find_if(kept, &Restriction::is_unique);
        // Entries that aren't unique pile up, and so does the first unique one. A later unique
        // entry can only take the place of the one before, so the order of the sources doesn't
        // matter unless distance and association are both equal.
        if (unique == kept.end() || !restriction.is_unique())
            kept.push_back(&restriction);
        else if (beats(restriction, **unique))
            *unique = &restriction;
    }
    return true;
}

// The revision id goes before the fileset id if it is set. The result is also the key under which
// payloadsOf() keeps a policy it has read.
StoredFile containerOf(const Restriction& restriction)
{
    return {restriction.has_fileset_revision_id() ? restriction.fileset_revision_id()
                                                  : restriction.fileset_id(),
            restriction.fileset_version(), kREQUEST_FILESET_CONTAINER};
}

// All payloads of the policy's one file.
std::optional<QVariantList> readPolicy(const Restriction& restriction)
{
    const auto refuse = [&](const char* text) {
        throttle.log(kLogFatal, text, restriction.fileset_id(), restriction.fileset_version());
        return std::nullopt;
    };
    const auto listed = readFilesetContainerFileList(containerOf(restriction));
    if (!listed)
        return refuse("Error parsing policy fileset, fsID: %1, fsVersion: %2");
    // Both the announced count and the files actually listed have to be one, which makes the
    // front() below valid.
    if (listed->recordCount != 1 || listed->files.size() != 1)
        return refuse("Wrong number of files in policy fileset, fsID: %1, fsVersion: %2");
    const QString path = StoredFile{listed->files.front().id, 0, kREQUEST_DATA_FORK}.path();
    // The size is checked before the file is read into memory. A file that doesn't exist has size
    // 0 here and is caught by the read below.
    if (QFileInfo(path).size() > kLargestPolicy || !hasSoundForks(listed->files.front()))
        return refuse("Error parsing policy fileset, fsID: %1, fsVersion: %2");

    QByteArray bytes;
    if (readWholeFile(bytes, path) != 0) {
        throttle.log(kLogFatal, "%1 failed to opens file %2", kHandler, path);
        return std::nullopt;
    }
    const std::optional<PropertyMap> policy = tryParsePlist(bytes);
    // An empty file is refused whatever the parser makes of it.
    if (!policy || bytes.isEmpty())
        return refuse("Error parsing policy fileset, fsID: %1, fsVersion: %2");
    return elementsOf(policy->values.value(QStringLiteral("payloads")));
}

QVariantList assignFilesetIdToPayloads(const QVariantList& payloads, const QString& bundleId,
                                       quint32 filesetId)
{
    QVariantList selected;
    for (const QVariant& element : payloads) {
        std::optional<PolicyPayload> payload = createPolicyPayload(element.toMap());
        // A policy can hold payloads for several bundles. Those of the others are skipped here,
        // and get their turn if a restriction names their bundle.
        if (!payload || payload->identifier() != bundleId)
            continue;
        // This is the fileset id even where the policy was found by its revision id.
        payload->insert(QStringLiteral("fsId"), filesetId);
        selected.append(payload->toVariantMap());
    }
    return selected;
}

std::optional<QVariantList> payloadsOf(const Restrictions& restrictions)
{
    QVariantList payloads;
    std::map<StoredFile, std::optional<QVariantList>> policies; // one has several bundles
    for (const auto& [bundle, entries] : restrictions) {
        for (const Restriction* const restriction : entries) {
            // Two bundles from the same container share one slot, so the file is read once. A new
            // slot is empty, and that is what triggers the read.
            std::optional<QVariantList>& policy = policies[containerOf(*restriction)];
            if (!policy && !(policy = readPolicy(*restriction)))
                return std::nullopt;
            payloads += assignFilesetIdToPayloads(*policy, QString::fromStdString(bundle),
                                                  restriction->fileset_id());
        }
    }
    return payloads;
}

} // namespace

bool ZTServerGetRestrictions(const BoosterRequest& request, RequestChannel& channel)
{
    const QByteArray bytes = channel.read(std::min(request.param3, kLargestQuestion));
    // The read is capped, so a larger announcement can't match: for 70,000 bytes at most 65,536
    // are read, and the request is refused. A connection that ends early fails the same
    // comparison.
    if (bytes.size() != request.param3) {
        throttle.log(
            kLogFatal,
            "Illegal restrictions request received from ucgID %1, expected %2 bytes, got %3",
            request.param4, request.param3, bytes.size());
        return false;
    }
    gpb_client::RestrictionsRequest question;
    if (!readProtobufFromByteArray(question, bytes)) {
        throttle.log(kLogFatal, "Error parsing restrictions request received from ucgID %1",
                     request.param4);
        return false;
    }
    // The id comes from the message, so this can't happen before parsing; it has to happen before
    // anything is looked up for that id.
    checkRequestUcgIdMatchesSignature(channel.sender(), question.user_id());

    const auto manifests = ManifestCache::instance().manifests();
    const auto platform = quint8(request.platform);
    Restrictions restrictions;
    if (!collectRestrictions(*manifests, {question.user_id(), platform, true}, restrictions))
        return false;
    for (const SmartFilterMatch& match : fetchSmartFilterMatchesByUCGID(question.user_id())) {
        // A match without a filter id is looked up like a client's own manifest, the others like a
        // smart group's.
        if (!collectRestrictions(*manifests, {match.ucgId, platform, match.filterId == 0},
                                 restrictions))
            return false;
    }
    // An empty list is a valid answer and is sent; only a policy that couldn't be read stops here.
    const std::optional<QVariantList> payloads = payloadsOf(restrictions);
    if (!payloads)
        return false;

    gpb_client::RestrictionsResponse response;
    response.set_contents(
        variantToPlistXml({{{QStringLiteral("payloads"), *payloads}}}, false).toStdString());
    return channel.write(response);
}
