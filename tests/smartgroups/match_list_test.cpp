#include "smartgroups/match_list.h"

#include <gtest/gtest.h>

namespace {

TEST(MatchList, BothWidthsAreRead)
{
    const QByteArray wide = QByteArray::fromHex("00000002"
                                                "00000005"
                                                "0000000100000002"
                                                "00000009"
                                                "00000006"
                                                "0000000000000003"
                                                "ffffffff");
    QList<SmartFilterMatch> matches;
    ASSERT_TRUE(deserializeSmartFilterMatches(wide, matches));
    EXPECT_EQ(matches, QList<SmartFilterMatch>({{5, 9, 0x100000002}, {6, -1, 3}}));
    matches[0].matchTime += 0x100000000; // after 2106
    EXPECT_EQ(serializeSmartFilterMatches(matches, true), wide);

    const QByteArray narrow = QByteArray::fromHex("00000001"
                                                  "00000007"
                                                  "fffffffe"
                                                  "00000001");
    ASSERT_TRUE(deserializeSmartFilterMatches(narrow, matches));
    EXPECT_EQ(matches.size(), 3);
    EXPECT_EQ(matches.last(), (SmartFilterMatch{7, 1, 0xfffffffe}));
    EXPECT_TRUE(deserializeSmartFilterMatches(QByteArray(4, '\0'), matches));

    for (const QByteArray& cut : {wide.chopped(1), wide + '\0', narrow.left(4),
                                  QByteArray("\xff\xff\xff\xff"), QByteArray()})
        EXPECT_FALSE(deserializeSmartFilterMatches(cut, matches)) << cut.toHex().constData();
    EXPECT_EQ(matches.size(), 3);
}

} // namespace
