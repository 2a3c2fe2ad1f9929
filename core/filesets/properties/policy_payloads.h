// The payloads of a policy fileset: maps whose "bundle_id" names one of a few kinds.
#pragma once

#include <QList>
#include <QVariantMap>

#include <optional>

enum class PolicyPayloadKind {
    PolicyGeneral,
    DDMGeneral,
    DDMAssetGeneral,
    BlockerScript,
    Geofence,
    Kiosk,
    SoftwareUpdate,
    PrivacyJustification,
};

// The entries of the map are the payload's properties.
class PolicyPayload : public QVariantMap {
public:
    explicit PolicyPayload(PolicyPayloadKind kind, const QVariantMap& entries = {});

    PolicyPayloadKind kind() const { return m_kind; }
    QString identifier() const;
    bool payloadFlag() const; // false for software updates alone
    bool secondFlag() const { return false; }
    bool thirdFlag() const { return false; }

    // The entries, with "bundle_id" set to the identifier.
    QVariantMap toVariantMap() const;

private:
    PolicyPayloadKind m_kind;
};

// Nothing when "bundle_id" names no kind.
std::optional<PolicyPayload> createPolicyPayload(const QVariantMap& map);

// The "name" of the first general payload; "Unnamed" without one.
QString policyPayloadsDisplayName(const QList<PolicyPayload>& payloads);

// A general payload and a kiosk payload.
QList<PolicyPayload> makeDefaultPolicyPayloads(const QString& name, const QString& applicationName);
