// JSON keys and fixed words of the companion web application's REST interfaces.
#pragma once

#include <QLatin1StringView>

namespace rest_keys {

// Paging and search
inline constexpr QLatin1StringView kTotalResults("total_results");
// A key apart from "total_results"; a reply can carry both, so read the one that is meant.
inline constexpr QLatin1StringView kFilterResults("filter_results");
inline constexpr QLatin1StringView kOffset("offset");
inline constexpr QLatin1StringView kValues("values");
// A general word as a key: its meaning depends on the object that holds it, and the constant
// doesn't tell which version.
inline constexpr QLatin1StringView kVersion("version");
inline constexpr QLatin1StringView kLimit("limit");
inline constexpr QLatin1StringView kSort("sort");
inline constexpr QLatin1StringView kSearch("search");
// Begins with "search", a key of its own above, so keys must be matched whole.
inline constexpr QLatin1StringView kSearchColumn("search_column");
inline constexpr QLatin1StringView kGenericData("generic_data");

// Inventory components and their fields
inline constexpr QLatin1StringView kComponent("component");
// Plural, like "units" and "fields"; the singular of such a word is a different key or none.
inline constexpr QLatin1StringView kChoices("choices");
inline constexpr QLatin1StringView kColumn("column");
inline constexpr QLatin1StringView kDescription("description");
// Stands beside "name" and "view_name". The three are separate keys, and a value read from one
// can't be assumed to equal another.
inline constexpr QLatin1StringView kDisplayName("display_name");
inline constexpr QLatin1StringView kUnits("units");
inline constexpr QLatin1StringView kIncompatibleUnits("incompatible_units");
// One letter from "units" above. A mix-up compiles, and QJsonObject then answers Undefined instead
// of failing.
inline constexpr QLatin1StringView kUnit("unit");
inline constexpr QLatin1StringView kDefaultUnit("default_unit");
inline constexpr QLatin1StringView kExpressions("expressions");
inline constexpr QLatin1StringView kCriteria("criteria");
inline constexpr QLatin1StringView kFields("fields");
inline constexpr QLatin1StringView kLogic("logic");
inline constexpr QLatin1StringView kName("name");
// Three keys end in this word: "component", "base_component" and "main_component".
inline constexpr QLatin1StringView kBaseComponent("base_component");
inline constexpr QLatin1StringView kOperator("operator");
inline constexpr QLatin1StringView kQualifier("qualifier");
// Its value may be compared with the words in value_types, which are kept in a namespace of their
// own so that keys and values don't mix.
inline constexpr QLatin1StringView kType("type");
inline constexpr QLatin1StringView kMultiple("multiple");
inline constexpr QLatin1StringView kDirection("direction");
inline constexpr QLatin1StringView kId("id");
inline constexpr QLatin1StringView kGroup("group");
inline constexpr QLatin1StringView kFavorite("favorite");
// Both dashboard keys carry the prefix "dashboard_" in the JSON text as well, not just in the
// constant.
inline constexpr QLatin1StringView kDashboardGroupByField("dashboard_group_by_field");
inline constexpr QLatin1StringView kDashboardCountField("dashboard_count_field");
inline constexpr QLatin1StringView kPrivate("private");
// The "is_" belongs to the key; "client_component" alone would find nothing.
inline constexpr QLatin1StringView kIsClientComponent("is_client_component");
inline constexpr QLatin1StringView kIsSubCategory("is_sub_category");
inline constexpr QLatin1StringView kParent("parent");
inline constexpr QLatin1StringView kQueryCount("query_count");
inline constexpr QLatin1StringView kPoCount("po_count");
inline constexpr QLatin1StringView kMainComponent("main_component");
inline constexpr QLatin1StringView kDefaultInQuery("default_in_query");
inline constexpr QLatin1StringView kNullable("nullable");
inline constexpr QLatin1StringView kList("list");
// The bare word; "default_unit" and "default_in_query" are keys of their own.
inline constexpr QLatin1StringView kDefault("default");

// Query operators and options
inline constexpr QLatin1StringView kIn("in");
inline constexpr QLatin1StringView kIs("is");
// One word without an underscore, unlike the other joined words here, and not the same as "is"
// followed by "not".
inline constexpr QLatin1StringView kIsnot("isnot");
inline constexpr QLatin1StringView kNot("not");
inline constexpr QLatin1StringView kOptions("options");
inline constexpr QLatin1StringView kIncludeArchivedClients("include_archived_clients");
inline constexpr QLatin1StringView kHiddenFields("hidden_fields");
inline constexpr QLatin1StringView kUniqueTogether("unique_together");
// Only the key; the rights themselves are spelled in permission_keys.
inline constexpr QLatin1StringView kPermissions("permissions");
inline constexpr QLatin1StringView kAppLabel("app_label");
inline constexpr QLatin1StringView kSearchMetadata("search_metadata");
inline constexpr QLatin1StringView kViewName("view_name");
inline constexpr QLatin1StringView kKey("key");

// Licence counts of a fileset
inline constexpr QLatin1StringView kFilesets("filesets");
// Snake case holds for the keys of this block, so "filesetId" wouldn't be found.
inline constexpr QLatin1StringView kFilesetId("fileset_id");
inline constexpr QLatin1StringView kFilesetName("fileset_name");
inline constexpr QLatin1StringView kReservedCount("reserved_count");
inline constexpr QLatin1StringView kUsedCount("used_count");
// The one count-block word about reservations without "_count" at its end.
inline constexpr QLatin1StringView kOverReserved("over_reserved");
inline constexpr QLatin1StringView kShortageCount("shortage_count");

// Enrolment profiles
inline constexpr QLatin1StringView kAwaitDeviceConfigured("await_device_configured");
inline constexpr QLatin1StringView kForceFileVaultProfile("force_file_vault_profile");
inline constexpr QLatin1StringView kMigrationAssistantConfig("migration_assistant_config");
inline constexpr QLatin1StringView kPlatformSsoProfile("platform_sso_profile");
inline constexpr QLatin1StringView kPlatformSsoPackage("platform_sso_package");
// The package key above with "_revision_id" added. The two name different things, so set or read
// them separately.
inline constexpr QLatin1StringView
    kPlatformSsoPackageRevisionId("platform_sso_package_revision_id");
inline constexpr QLatin1StringView kSetupRequiresApproval("setup_requires_approval");

// Filter values
inline constexpr QLatin1StringView kNull("<NULL>");
// The angle brackets are part of the text. This is a string, not the null of JSON, so it has to be
// compared as one.
inline constexpr QLatin1StringView kNotNull("<NOT_NULL>");
// Contains "in", which is a query operator of its own; compare the whole word.
inline constexpr QLatin1StringView kInSubnet("in_subnet");

} // namespace rest_keys

// Names of the value types that inventory fields and custom fields have.
namespace value_types {

// These are values, not keys: they name a type in text and say nothing about how JSON encodes it.
inline constexpr QLatin1StringView kString("string");
inline constexpr QLatin1StringView kInt("int");
inline constexpr QLatin1StringView kFloat("float");
inline constexpr QLatin1StringView kDate("date");
// Begins with "date", so a test for the start of the text would mistake a datetime for a date.
inline constexpr QLatin1StringView kDatetime("datetime");
inline constexpr QLatin1StringView kBool("bool");
inline constexpr QLatin1StringView kIp("ip");
inline constexpr QLatin1StringView kBytesize("bytesize");
inline constexpr QLatin1StringView kFrequency("frequency");
inline constexpr QLatin1StringView kTimespan("timespan");
inline constexpr QLatin1StringView kJsondict("jsondict");
// Not the "list" of rest_keys, which is another word in another namespace.
inline constexpr QLatin1StringView kJsonlist("jsonlist");
// A star and not a word, so code that goes through the type names must treat it apart.
inline constexpr QLatin1StringView kAnyType("*");

} // namespace value_types

// Request headers, and the values that the programs send in them.
namespace http_headers {

// Plain char arrays with a closing zero, so they pass where a const char* is expected. sizeof
// counts that zero: it is 10 here for nine letters.
inline constexpr char kZTAdminId[] = "ZTAdminId";
inline constexpr char kZTAdminName[] = "ZTAdminName";
// Lower case is fine, since HTTP compares header names without regard to case. Values such as
// those below don't share that rule in general.
inline constexpr char kAcceptLanguage[] = "accept-language";
inline constexpr char kZephtorUI[] = "Zephtor-UI";
inline constexpr char kCentral[] = "Central";
inline constexpr char kOsType[] = "Os-Type";
inline constexpr char kPlatform[] = "Platform";
// A value for the header above: English by name, and the star matches the languages not named.
inline constexpr char kAcceptLanguageEnglish[] = "en,*";
// The content type of a body in protobuf's binary encoding, so it doesn't fit a JSON body.
inline constexpr char kProtobufContentType[] = "application/x-protobuf";

} // namespace http_headers
