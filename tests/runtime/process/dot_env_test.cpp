/*
 * Writes small env files, loads them and checks both the environment and what is printed about
 * rejected lines. Since variables belong to the process and stay set after a test, the tests use
 * different names. A second way of reading is covered too: it looks up the present value in a file
 * that was changed after loading, without touching the environment.
 */
#include "runtime/process/dot_env.h"

#include <QTemporaryFile>

#include <gtest/gtest.h>

namespace {

// What the file prints while it is applied.
std::string apply(const QByteArray& content, bool keepExisting = true)
{
    QTemporaryFile file;
    EXPECT_TRUE(file.open());
    file.write(content);
    // Closing writes out the buffer before loadDotEnv() opens the file by its name; the file
    // itself exists until the object is destroyed.
    file.close();
    testing::internal::CaptureStdout();
    loadDotEnv(keepExisting, file.fileName().toUtf8());
    return testing::internal::GetCapturedStdout();
}

} // namespace

TEST(DotEnv, SetsVariables)
{
    qputenv("ALREADY", "mine");
    // A byte order mark, a carriage return and spaces around name and value are dropped. B is the
    // value of A followed by 2, so "12". Quotes go only as a pair, which leaves D as it is. F sees
    // "mine", because the existing variable wins over the line before it.
    apply("\xef\xbb\xbf"
          "A=1\r\n"
          " B = ${A }2 \n"
          "C=\"x y\"\n"
          "D='x\"\n"
          "E=a $A b\n"
          "ALREADY=theirs\n"
          "F=$ALREADY\n");
    const std::pair<const char*, const char*> expected[] = {
        {"A", "1"}, {"B", "12"}, {"C", "x y"}, {"D", "'x\""}, {"E", "a 1 b"}, {"F", "mine"}};
    for (const auto& [name, value] : expected)
        EXPECT_EQ(qgetenv(name), value) << name;
    EXPECT_EQ(qgetenv("ALREADY"), "mine");
    apply("ALREADY=theirs", false);
    EXPECT_EQ(qgetenv("ALREADY"), "theirs");
}

TEST(DotEnv, ShowsWhatHasBeenCorrectedSince)
{
    qputenv("OWN", "mine");
    QTemporaryFile file;
    ASSERT_TRUE(file.open());
    const auto write = [&](const QByteArray& content) {
        // Shrinking the file doesn't move the write position, so seek() has to follow; flush()
        // then makes the text visible to a reader that opens the file by name.
        file.resize(0);
        file.seek(0);
        file.write(content);
        file.flush();
    };
    write("CORRECTED=wrong\nOWN=theirs\n");
    loadDotEnv(true, file.fileName().toUtf8());
    write("\xef\xbb\xbf" // as some editors begin a file
          "CORRECTED=right\nOWN=theirs\nLATER=1\n");
    // OWN was set before the file was loaded, so the file has no say in it and there is no value
    // to report. LATER came after loading and is found all the same.
    EXPECT_EQ(currentDotEnvValue("CORRECTED"), "right");
    EXPECT_EQ(currentDotEnvValue("LATER"), "1");
    EXPECT_EQ(currentDotEnvValue("OWN"), std::nullopt);
    EXPECT_EQ(currentDotEnvValue("MISSING"), std::nullopt);
    EXPECT_EQ(qgetenv("CORRECTED"), "wrong");
}

TEST(DotEnv, NamesRejectedLinesWithoutTheirValues)
{
    // A rejected line may hold a secret, so the messages give its number and at most its name.
    // "$$word" names no variable, which rejects the whole line with two messages. A space after
    // the opening brace is an error, whereas one before the closing brace was fine in
    // SetsVariables.
    const std::string output = apply("secret without a name\n"
                                     "PASSWORD=pa$$word/secret\n"
                                     "TOKEN=${secret\n"
                                     "GOOD=1\n"
                                     "BRACED=${ GOOD}\n");
    EXPECT_EQ(output, "dotenv: Ignoring ill-formed assignment on line 1: ''\n"
                      "dotenv: A variable is not defined on line 2\n"
                      "dotenv: Ignoring ill-formed assignment on line 2: 'PASSWORD'\n"
                      "dotenv: Ignoring ill-formed assignment on line 3: 'TOKEN'\n"
                      "dotenv: A variable is not defined on line 5\n"
                      "dotenv: Ignoring ill-formed assignment on line 5: 'BRACED'\n");
    EXPECT_FALSE(qEnvironmentVariableIsSet("PASSWORD"));
    EXPECT_EQ(qgetenv("GOOD"), "1");
}
