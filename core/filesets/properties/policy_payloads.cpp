/*
 * Ties the kinds of policy payload to their identifiers and flags through one table.
 * createPolicyPayload goes from a map's identifier to a kind, and PolicyPayload goes back from its
 * kind to the identifier, so a map that is read and written again keeps its entries.
 */
#include "filesets/properties/policy_payloads.h"

#include "runtime/names/fileset_keys.h"

#include <QObject>

#include <algorithm>

namespace {

struct PayloadRow {
    PolicyPayloadKind kind;
    const char* identifier;
    bool flag;
};

using enum PolicyPayloadKind;
constexpr PayloadRow kPayloads[] = {
    {PolicyGeneral, "com.zephtor.policy.general", true},
    {DDMGeneral, "com.zephtor.ddm.general", true},
    {DDMAssetGeneral, "com.zephtor.ddm.asset.general", true},
    {BlockerScript, "com.zephtor.policy.blocker_script", true},
    {Geofence, "com.zephtor.policy.geofence", true},
    {Kiosk, "com.zephtor.policy.kiosk2", true},
    {SoftwareUpdate, "com.zephtor.policy.software_update", false},
    {PrivacyJustification, "com.zephtor.policy.privacy_justification", true},
};
// Eight rows for the kinds 0 to 7. This counts on PrivacyJustification being the last kind; if one
// is added after it, the new one has to be named here.
static_assert(std::size(kPayloads) == size_t(PrivacyJustification) + 1);

const PayloadRow& rowOf(PolicyPayloadKind kind)
{
    // The search result is used unchecked, so a kind without a row would read past the table.
    return *std::ranges::find(kPayloads, kind, &PayloadRow::kind);
}

} // namespace

PolicyPayload::PolicyPayload(PolicyPayloadKind kind, const QVariantMap& entries)
    : QVariantMap(entries), m_kind(kind)
{}

QString PolicyPayload::identifier() const
{
    return QString::fromLatin1(rowOf(m_kind).identifier);
}

bool PolicyPayload::payloadFlag() const
{
    return rowOf(m_kind).flag;
}

QVariantMap PolicyPayload::toVariantMap() const
{
    QVariantMap map = *this;
    // Replaces an identifier already among the entries, in the copy and not in the payload.
    map.insert(fileset_keys::kBundleId, identifier());
    return map;
}

std::optional<PolicyPayload> createPolicyPayload(const QVariantMap& map)
{
    const QString bundleId = map.value(fileset_keys::kBundleId).toString();
    for (const PayloadRow& row : kPayloads) {
        if (bundleId == QLatin1StringView(row.identifier))
            return PolicyPayload(row.kind, map);
    }
    return std::nullopt;
}

QString policyPayloadsDisplayName(const QList<PolicyPayload>& payloads)
{
    for (const PolicyPayload& payload : payloads) {
        const PolicyPayloadKind kind = payload.kind();
        // The first general payload decides, even if its name is empty.
        if (kind == PolicyGeneral || kind == DDMGeneral || kind == DDMAssetGeneral)
            return payload.value(fileset_keys::kName).toString();
    }
    return QObject::tr("Unnamed");
}

QList<PolicyPayload> makeDefaultPolicyPayloads(const QString& name, const QString& applicationName)
{
    PolicyPayload kiosk(Kiosk);
    // Without an application the key is left out, not stored empty.
    if (!applicationName.isEmpty())
        kiosk.insert(QStringLiteral("app_name"), applicationName);
    return {PolicyPayload(PolicyGeneral, {{fileset_keys::kName, name}}), kiosk};
}
