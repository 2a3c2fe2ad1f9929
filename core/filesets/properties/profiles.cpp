/*
 * Reads values out of a configuration profile that is already parsed into nested maps. The plain
 * getters look at the profile's top level, while questions about payloads go through
 * payloadsOfTypes, which picks the entries of PayloadContent by their PayloadType. A missing key
 * reads as empty text, so where the difference matters a function returns a bool or tests for the
 * key itself.
 */
#include "filesets/properties/profiles.h"

#include "filesets/formats/variant_maps.h"

using namespace Qt::StringLiterals;

namespace {

// Read both in the app-layer VPN payload and in the account payloads.
constexpr QLatin1StringView kVpnUuid("VPNUUID");

// In the profile's order.
QList<QVariantMap> payloadsOfTypes(const QVariantMap& profile, const QStringList& types)
{
    QList<QVariantMap> payloads;
    // Looks at the direct elements alone, not at payloads nested deeper. An element that isn't a
    // map becomes an empty one, with an empty type.
    for (const QVariant& element : elementsOf(profile.value(u"PayloadContent"_s))) {
        const QVariantMap payload = element.toMap();
        if (types.contains(payload.value(u"PayloadType"_s).toString()))
            payloads.append(payload);
    }
    return payloads;
}

} // namespace

QString getPayloadIdentifier(const QVariantMap& profile)
{
    return profile.value(u"PayloadIdentifier"_s).toString();
}

QString getPayloadDisplayName(const QVariantMap& profile)
{
    return profile.value(u"PayloadDisplayName"_s).toString();
}

QString getPayloadDescription(const QVariantMap& profile)
{
    return profile.value(u"PayloadDescription"_s).toString();
}

QString getPayloadScope(const QVariantMap& profile)
{
    return profile.value(u"PayloadScope"_s).toString();
}

bool hasCommandPolicyPayload(const QVariantMap& profile)
{
    return !payloadsOfTypes(profile, {u"com.zephtor.mobiledevice.commandpolicy"_s}).isEmpty();
}

bool hasExtensibleSsoPayload(const QVariantMap& profile)
{
    return !payloadsOfTypes(profile, {u"com.apple.extensiblesso"_s}).isEmpty();
}

bool findPayloadValueByType(const QVariantMap& profile, const QString& type, const QString& key,
                            QString& out)
{
    const QList<QVariantMap> payloads = payloadsOfTypes(profile, {type});
    if (payloads.isEmpty())
        return false;
    // A first payload without the key still counts as found: the result is true and the text
    // empty. Later payloads of the type aren't tried.
    out = payloads.first().value(key).toString();
    return true;
}

bool getVpnUuid(const QVariantMap& profile, QString& out)
{
    return findPayloadValueByType(profile, u"com.apple.vpn.managed.applayer"_s, kVpnUuid, out);
}

bool getContentFilterUuid(const QVariantMap& profile, QString& out)
{
    return findPayloadValueByType(profile, u"com.apple.webcontent-filter"_s, u"ContentFilterUUID"_s,
                                  out);
}

bool getDnsProxyUuid(const QVariantMap& profile, QString& out)
{
    return findPayloadValueByType(profile, u"com.apple.dnsProxy.managed"_s, u"DNSProxyUUID"_s, out);
}

bool getRelayUuid(const QVariantMap& profile, QString& out)
{
    return findPayloadValueByType(profile, u"com.apple.relay.managed"_s, u"RelayUUID"_s, out);
}

bool getFileVaultConfigurationName(const QVariantMap& profile, QString& out)
{
    for (const QVariantMap& payload : payloadsOfTypes(profile, {u"com.apple.MCX.FileVault2"_s})) {
        // Tests for the key and not for its text, so a name that is present but empty ends the
        // search with true.
        if (const auto name = payload.find(u"DEConfigurationName"_s); name != payload.end()) {
            out = name->toString();
            return true;
        }
    }
    return false;
}

const QStringList& accountPayloadTypes()
{
    // Built at the first call and kept until the program ends, so callers may hold on to the
    // reference.
    static const QStringList types{
        u"com.apple.caldav.account"_s,
        u"com.apple.carddav.account"_s,
        u"com.apple.subscribedcalendar.account"_s,
        u"com.apple.mail.managed"_s,
        u"com.apple.ldap.account"_s,
        u"com.apple.eas.account"_s,
        u"com.apple.google-oauth"_s,
    };
    return types;
}

bool collectAccountVpnUuids(const QVariantMap& profile, QStringList& uuids)
{
    const QList<QVariantMap> accounts = payloadsOfTypes(profile, accountPayloadTypes());
    for (const QVariantMap& account : accounts) {
        const auto uuid = account.find(kVpnUuid);
        // The check covers what the caller passed in as well as what this loop has added. If the
        // list holds A and the accounts name B, A and B, it ends as A, B.
        if (uuid != account.end() && !uuids.contains(uuid->toString()))
            uuids.append(uuid->toString());
    }
    return !accounts.isEmpty();
}
