/*
 * Writes an INI file with good and bad numbers and checks that the default comes back for what is
 * missing, malformed or out of range.
 */
#include "runtime/settings.h"

#include <QTemporaryFile>

#include <gtest/gtest.h>

TEST(Settings, GiveTheDefaultForWhatIsNoPossibleNumber)
{
    QTemporaryFile file;
    ASSERT_TRUE(file.open());
    // QSettings takes what follows a semicolon for a comment but not what follows a hash, so "300
    // # for the fleet" is no number and gives 7.
    file.write("\xef\xbb\xbf[General]\r\n"
               "plain=300\r\n"
               "semicolon=300 ; for the fleet\n"
               "hash=300 # for the fleet\n"
               "comma=3,000\n"
               "word=many\n"
               "nothing=\n"
               "below=-1\n"
               "above=3000\n"
               "zero=0\n");
    file.close();
    const QSettings settings(file.fileName(), QSettings::IniFormat);
    const std::pair<const char*, uint> expected[] = {
        {"plain", 300}, {"semicolon", 300}, {"hash", 7},  {"comma", 7}, {"word", 7},
        {"nothing", 7}, {"below", 7},       {"above", 7}, {"zero", 7},  {"missing", 7}};
    for (const auto& [key, number] : expected)
        EXPECT_EQ(numberSetting(settings, key, 7, 1, 1000), number) << key;
}
