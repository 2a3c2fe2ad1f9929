/*
 * Looks up a Windows security identifier in a fixed table and gives its kind, number and name.
 * `wellKnownSidInfo` walks the rows from the top and lets `fits` compare each in the way the row
 * asks for, so the order of the rows is part of the rules.
 */
#include "agent/inventory/well_known_sids.h"

namespace {

// `InDomain` fits an identifier under S-1-5-21 by its ending, whatever domain stands between.
enum Match { Prefix, InDomain, Whole };

// The first row that fits holds.
constexpr struct {
    // A longer prefix has to stand above a shorter one that it begins with: S-1-5-32-544 would be
    // "Batch" if S-1-5-3 came first. "Network" is compared whole because S-1-5-2 also begins every
    // domain identifier.
    Match match;
    const char* text;
    bool isAccount;
    // Not unique: several rows share 0, 20 or 80.
    qint32 id;
    const char* name;
} kRules[] = {
    {Prefix, "S-1-5-80-956008885-3418522649-1831038044-1853292631-2271478464", false, 1,
     "TrustedInstaller"},
    {Prefix, "S-1-5-1000", false, 62, "Other Organization"},
    {Prefix, "S-1-5-32-551", false, 80, "Backup Operators"},
    {Prefix, "S-1-5-32-547", false, 80, "Power Users"},
    {Prefix, "S-1-5-32-545", false, 20, "Users"},
    {Prefix, "S-1-5-32-544", false, 80, "Administrators"},
    {Prefix, "S-1-5-19", true, 1, "Local Service"},
    {Prefix, "S-1-5-18", true, 0, "Local System"},
    {Prefix, "S-1-5-15", false, 52, "This Organization"},
    {Prefix, "S-1-5-13", false, 0, "Terminal Services"},
    {Prefix, "S-1-5-11", false, 20, "Authenticated Users"},
    {Prefix, "S-1-5-7", true, 0, "Anonymous"},
    {Prefix, "S-1-5-6", false, 1, "Service"},
    {Prefix, "S-1-5-4", false, 51, "Interactive"},
    {Prefix, "S-1-5-3", false, 20, "Batch"},
    {InDomain, "-500", true, 0, "Domain Administrator"},
    {InDomain, "-501", true, 0, "Domain Guest"},
    {InDomain, "-502", false, 20, "Domain Key Distribution Center (KDC) service"},
    {InDomain, "-512", false, 80, "Domain Administrators"},
    {InDomain, "-513", false, 20, "Domain Users"},
    {InDomain, "-514", false, 20, "Domain Guests"},
    {InDomain, "-515", false, 80, "Domain Computers"},
    {InDomain, "-516", false, 80, "Domain Controllers"},
    {InDomain, "-517", false, 80, "Cert Publishers"},
    {InDomain, "-518", false, 80, "Schema Administrators"},
    {InDomain, "-519", false, 80, "Enterprise Administrators"},
    {InDomain, "-520", false, 80, "Group Policy Creator Owners"},
    {InDomain, "-553", false, 80, "RAS and IAS Servers"},
    {Prefix, "S-1-5-20", false, 1, "Network Service"},
    {Whole, "S-1-5-2", false, 20, "Network"},
    {Prefix, "S-1-5-1", false, 20, "Dialup"},
    {Prefix, "S-1-3-1", false, 80, "Creator Group"},
    {Prefix, "S-1-3-0", false, 80, "Creator Owner"},
    {Prefix, "S-1-1-0", false, 12, "Everyone"},
};

bool fits(const QString& sid, Match match, QLatin1String text)
{
    // The dash in the row's text keeps the last number whole: "-500" fits an identifier ending in
    // -500, but not one ending in -1500.
    if (match == InDomain)
        return sid.startsWith(QLatin1String("S-1-5-21")) && sid.endsWith(text);
    return match == Prefix ? sid.startsWith(text) : sid.compare(text, Qt::CaseInsensitive) == 0;
}

} // namespace

WellKnownSid wellKnownSidInfo(const QString& sid)
{
    for (const auto& rule : kRules) {
        if (fits(sid, rule.match, QLatin1String(rule.text)))
            return {rule.isAccount, rule.id, QLatin1String(rule.name)};
    }
    // The id is 0 here as for "Local System", so only the null name tells an unknown identifier.
    return {};
}
