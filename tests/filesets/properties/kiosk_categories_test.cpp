#include "filesets/properties/fileset_status.h"
#include "filesets/properties/kiosk_categories.h"

#include "proto/messages.h"

#include "zephtor/zt_gpb/KioskProtocol.pb.h"

#include <gtest/gtest.h>

namespace {

using Category = std::pair<quint32, quint32>; // id and parent

gpb_kiosk::KioskCategoryResponse tree(std::initializer_list<Category> categories)
{
    gpb_kiosk::KioskCategoryResponse response;
    for (const auto& [id, parent] : categories) {
        auto* category = response.add_categories();
        category->set_id(id);
        category->set_parent_id(parent);
        category->set_name("category " + std::to_string(id));
    }
    return response;
}

TEST(KioskCategories, OnlyATreeIsValid)
{
    const struct {
        const char* what;
        std::initializer_list<Category> categories;
        bool valid;
    } cases[] = {
        {"nothing", {}, true},
        {"chains that share parents", {{4, 3}, {3, 1}, {1, 0}, {2, 3}, {5, 0}}, true},
        {"a cycle", {{1, 2}, {2, 1}}, false},
        {"its own parent", {{1, 1}}, false},
        {"a chain into a cycle", {{3, 1}, {1, 2}, {2, 1}}, false},
        {"a missing parent", {{1, 0}, {2, 7}}, false},
        {"an id twice", {{3, 0}, {3, 0}}, false},
    };
    for (const auto& [what, categories, valid] : cases)
        EXPECT_EQ(isValidKioskCategoryResponse(tree(categories)), valid) << what;

    gpb_kiosk::KioskCategoryResponse incomplete = tree({{1, 0}});
    incomplete.mutable_categories(0)->clear_name();
    EXPECT_FALSE(isValidKioskCategoryResponse(incomplete));
}

TEST(KioskCategories, WholeRecordHidesTheOldKeys)
{
    const auto categories = tree({{7, 0}, {8, 0}});
    QVariantMap properties{
        {"kioskName", "old"}, {"kioskCategory", "category 8"}, {"kioskRecommended", true}};
    EXPECT_EQ(kioskInfoFromProperties(properties).title(), "old");
    EXPECT_EQ(kioskInfoFromProperties(properties).rating(), 5.0);
    EXPECT_EQ(kioskCategoryIdOf(properties, categories), 8U);
    properties["kioskCategoryID"] = 7;
    EXPECT_EQ(kioskCategoryIdOf(properties, categories), 7U);

    gpb_kiosk::KioskInfo info;
    info.set_title("new");
    info.set_category_id(9);
    properties["kioskInfo"] = serializeToByteArray(info);
    EXPECT_EQ(kioskInfoFromProperties(properties).title(), "new");
    EXPECT_FALSE(kioskInfoFromProperties(properties).has_rating());
    EXPECT_EQ(kioskCategoryIdOf(properties, categories), 9U);
}

TEST(FilesetStatus, UnknownCodesAreErrors)
{
    for (const qint32 good : {-52, -5, 1, 7, 10, 14, 210, 2048, 3703})
        EXPECT_FALSE(isFilesetErrorStatus(good)) << good;
    for (const qint32 bad : {0, 8, -1, 211, 4711, 2050, INT_MAX})
        EXPECT_TRUE(isFilesetErrorStatus(bad)) << bad;
}

} // namespace
