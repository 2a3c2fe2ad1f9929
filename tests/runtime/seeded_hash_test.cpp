#include "runtime/seeded_hash.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <unordered_set>

namespace {

// How many of a thousand multiples of a table's size share a place in it.
template <typename Table>
size_t mostInOnePlace()
{
    Table table;
    table.reserve(10'000);
    for (quint64 i = 1; i <= 1000; ++i)
        table.insert(i * table.bucket_count());
    size_t most = 0;
    for (size_t place = 0; place < table.bucket_count(); ++place)
        most = std::max(most, table.bucket_size(place));
    return most;
}

} // namespace

TEST(SeededHash, SpreadsNumbersThatWereChosenToFallTogether)
{
    EXPECT_EQ(mostInOnePlace<std::unordered_set<quint64>>(), 1000u) << "then nobody needs it";
    EXPECT_LT((mostInOnePlace<std::unordered_set<quint64, SeededHash>>()), 20u);
}
