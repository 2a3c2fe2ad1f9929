/*
 * Checks that object keys turn into text and back, directly and through the "resource" field of a
 * JSON object.
 */
#include "runtime/names/object_key.h"

#include <gtest/gtest.h>

TEST(ObjectKey, HasATextForm)
{
    const std::pair<ObjectKey, const char*> cases[] = {
        {{7, 42}, "fileset:42"},
        {{1, 5000000000}, "device:5000000000"},
        {kModelRevertKey, "model_revert"},
        {{5, 4294967295}, "devices_view"},
    };
    for (const auto& [key, text] : cases) {
        EXPECT_EQ(permissionToString(key), text);
        EXPECT_EQ(permissionFromString(text), key) << text;
        EXPECT_EQ(jsonResourceOf({{"resource", text}}), key) << text;
    }
    EXPECT_EQ(permissionToString({3, 7}), "?:7");
    // The lower 32 bits of this id are 4294967288. It must not be cut down to them and taken for a
    // view.
    EXPECT_STREQ(adminPermissionViewName({5, quint64(-8)}), "<unknown>") << "ids have 32 bits";

    // A known type with an unreadable id keeps the type and gets id 0; text without a known type
    // gives an empty key.
    EXPECT_EQ(permissionFromString("fileset:x"), (ObjectKey{7, 0}));
    for (const char* text : {"", "nonsense", "<unknown>", "?:0"})
        EXPECT_EQ(permissionFromString(text), ObjectKey()) << text;
}
