/*
 * Runs sets of preferences through the validation and compares its message, where an empty one
 * means that they may be sent.
 */
#include "peers/booster_fields.h"

#include <gtest/gtest.h>

TEST(BoosterFields, OnlySoundPreferencesReachABooster)
{
    const struct {
        // Limits belong to a key and are inclusive: boosterPort takes 1024 but not 80, while
        // server1Port takes 0. An unknown key passes whatever its value is, even "<". A number in
        // a string or with a fraction gets the same message as one out of range, and 4294967296 is
        // one more than maxFiles allows.
        QJsonObject preferences;
        const char* error;
    } cases[] = {
        {{}, ""},
        {{{"unknownKey", "<"}}, ""},
        {{{"boosterPort", 1024}, {"boosterName", "Attic"}, {"maxActiveDownloadsPct", 100}}, ""},
        {{{"boosterPort", 80}}, "'boosterPort' must be an integer between 1024 and 65535"},
        {{{"boosterPort", 8080.5}}, "'boosterPort' must be an integer between 1024 and 65535"},
        {{{"boosterPort", "8080"}}, "'boosterPort' must be an integer between 1024 and 65535"},
        {{{"server1Port", 0}}, ""},
        {{{"maxActiveDownloadsPct", 101}},
         "'maxActiveDownloadsPct' must be an integer between 0 and 100"},
        {{{"maxFiles", 4294967296.0}}, "'maxFiles' must be an integer between 0 and 4294967295"},
        {{{"statsInterval", -1}},
         "'statsInterval' must be an integer between 0 and 9223372036854775808"},
        {{{"ZTServerPort", 20017}}, "'ZTServerPort' cannot be changed through the Zephtor Server"},
        {{{"boosterName", "a<b"}}, "'boosterName' must be a string without '<' or '>'"},
        {{{"boosterName", 5}}, "'boosterName' must be a string without '<' or '>'"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(validateBoosterPreferences(c.preferences).toStdString(), c.error);
}
