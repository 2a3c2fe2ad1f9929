// Keys of the JSON documents about users' notifications, accounts and imaged devices.
#pragma once

#include <QLatin1StringView>

namespace message_keys {

// Stored notifications
inline constexpr QLatin1StringView kMessage("message");
// One letter away from kMessage. Mixing the two up compiles, and the lookup then misses the
// intended entry.
inline constexpr QLatin1StringView kMessages("messages");
inline constexpr QLatin1StringView kMessageId("message_id");
inline constexpr QLatin1StringView kMessageUuid("message_uuid");
inline constexpr QLatin1StringView kExpiresAt("expires_at");
inline constexpr QLatin1StringView kAckedUsers("acked_users");
// Contains "message_id" but is a separate key, so a substring test would confuse them.
inline constexpr QLatin1StringView kNextMessageId("next_message_id");

} // namespace message_keys

namespace user_keys {

inline constexpr QLatin1StringView kShortName("short_name");
inline constexpr QLatin1StringView kEmail("email");
inline constexpr QLatin1StringView kFirstName("first_name");
inline constexpr QLatin1StringView kLastName("last_name");
inline constexpr QLatin1StringView kFullName("full_name");
// Separate from "full_name" and "short_name", which both end in this text; look it up as a whole
// key.
inline constexpr QLatin1StringView kName("name");
inline constexpr QLatin1StringView kAccounts("accounts");

} // namespace user_keys

namespace imaging_keys {

// Imaging keys are in snake case, whereas many fileset keys use camel case, so the spelling cannot
// be carried over.
inline constexpr QLatin1StringView kImageType("image_type");
inline constexpr QLatin1StringView kSerialNumber("serial_number");
inline constexpr QLatin1StringView kMacAddress("mac_address");
// Plural, unlike "client_id" below.
inline constexpr QLatin1StringView kFilesetIds("fileset_ids");
inline constexpr QLatin1StringView kLastImageDate("last_image_date");
inline constexpr QLatin1StringView kClientId("client_id");
inline constexpr QLatin1StringView kEnabled("enabled");

} // namespace imaging_keys
