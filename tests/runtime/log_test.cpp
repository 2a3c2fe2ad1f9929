/*
 * Drives the logger through real files in a temporary folder and reads them back. The fixture sets
 * logging up anew before a test and puts the limits on size and count back afterwards, since
 * level, limits and target belong to the process and outlast a test. The tests cover the form of a
 * line, what happens to hostile or huge text, rotation, files that can't be written, the level
 * file and messages from Qt.
 */
#include "runtime/log.h"

#include <QDir>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QThread>

#include <gtest/gtest.h>

namespace {

class Log : public testing::Test {
protected:
    void SetUp() override { setupLogging(path, kLogDebug, false, "TAG"); }
    // A test that sets a tiny limit would otherwise hand it to the next one.
    // RefusesLimitsThatWouldNeverEnd also relies on these two values being in force when it
    // starts.
    void TearDown() override
    {
        setMaxLogFileSize(52428800);
        setMaxLogFileCount(10);
    }

    QByteArray read(const QString& file) const
    {
        // A file that can't be opened reads as empty, so a missing file shows up as a failed
        // comparison of its text.
        QFile opened(file);
        return opened.open(QIODevice::ReadOnly) ? opened.readAll() : QByteArray();
    }
    QByteArray text() const { return read(path); }

    void writeLevel(const QByteArray& level) const
    {
        QFile file(folder.filePath("level"));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(level);
        // Closing writes out what QFile still buffers; without it the reader, which opens the file
        // by name, could find it empty.
        file.close();
        readLogLevelFile(file.fileName());
    }

    const QTemporaryDir folder;
    // The folders "new/folder" don't exist yet, so the tests pass only if setupLogging() creates
    // them.
    const QString path = folder.filePath("new/folder/test.log");
};

} // namespace

TEST_F(Log, RoundsLevelsDown)
{
    // A level between two known ones takes the lower: 6 becomes 5 and 98 becomes 10. Values below
    // 0 become 0, and those above 101 become 101.
    const std::pair<int, int> cases[] = {{-1, 0},  {4, 0},   {5, 5},   {6, 5},     {9, 7},
                                         {50, 10}, {98, 10}, {99, 99}, {101, 101}, {1000, 101}};
    for (const auto& [given, stored] : cases) {
        setLogLevel(given);
        EXPECT_EQ(logLevel(), stored) << given;
    }
}

TEST_F(Log, WritesOneLineWithFiveFields)
{
    QThread::currentThread()->setObjectName("tester");
    // The first argument is itself "%2". It must come out as it is, so arguments may not be
    // searched for placeholders again once they are inserted.
    logMessage(kLogWarn, "%1 before %2", "%2", 5);
    logMessage(42, "no word");
    logMessage(kLogTrace, "too fine");
    // The pattern covers the whole file, so it also proves that the trace message was dropped.
    // Level 42 has no word, which leaves its field empty but keeps the separators.
    const QRegularExpression expected(
        R"(^============= HEADER =============\n)"
        R"(\d{4}-\d\d-\d\d \d{1,2}:\d\d:\d\d\.\d{3}\|tester\|WARN\|TAG\|%2 before 5\n)"
        R"([^|]+\|tester\|\|TAG\|no word\n$)");
    EXPECT_TRUE(expected.match(text()).hasMatch()) << text().constData();
}

TEST_F(Log, LetsNobodyForgeALine)
{
    // A line break inside an argument is followed by a tab, so the made-up record can't pass for
    // one that begins with a date. The escape character and the carriage return are written as
    // visible text.
    logMessage(kLogInfo, "Client %1 logs on",
               "a\n2026-01-01 1:00:00.000|main|FATAL|SRV|\x1b[2Jb\r\n");
    const QByteArray line = text().split('\n').value(1);
    EXPECT_TRUE(line.endsWith("|TAG|Client a")) << line.constData();
    EXPECT_TRUE(
        text().endsWith("\n\t2026-01-01 1:00:00.000|main|FATAL|SRV|\\u001b[2Jb\\r\n\t logs on\n"))
        << text().constData();
}

TEST_F(Log, LetsNobodyFillItWithOneMessage)
{
    // The count is that of the full message: 6 characters of "Sent: " and 200000 of the argument.
    logMessage(kLogInfo, "Sent: %1", QString(200'000, 'x'));
    EXPECT_TRUE(text().endsWith("xx... (200006 characters in all)\n"));
    EXPECT_LT(text().size(), 70'000);
}

TEST_F(Log, RotatesAfterTheLineThatCrossesTheLimit)
{
    setMaxLogFileSize(200);
    setMaxLogFileCount(3);
    // One message alone is longer than the limit of 200, so each call ends in a rotation. After
    // six calls the current file holds just its header, the files 1 to 3 hold messages 6, 5 and 4,
    // and the older ones are gone.
    for (int i = 1; i <= 6; ++i)
        logMessage(kLogInfo, "%1 %2", i, QString(200, 'x'));
    EXPECT_EQ(text(), "============= HEADER =============\n");
    for (int older = 1; older <= 3; ++older)
        EXPECT_TRUE(read(rotatedLogFileName(path, older))
                        .contains("|TAG|" + QByteArray::number(7 - older) + " x"));
    EXPECT_FALSE(QFile::exists(rotatedLogFileName(path, 4)));
}

TEST_F(Log, GoesOnWritingWhenRotationFails)
{
    // A folder in the way of the last rename, which can't be moved over.
    ASSERT_TRUE(QDir().mkpath(rotatedLogFileName(path, 1) + "/in the way"));
    setMaxLogFileSize(100);
    setMaxLogFileCount(1);
    for (int i = 0; i < 20; ++i)
        logMessage(kLogInfo, "line %1 of many", i);
    // All 20 lines must be in the current file, although it passed its limit of 100 long before.
    EXPECT_EQ(text().count("of many"), 20);
}

TEST_F(Log, BeginsAgainOnceAFileCanBeHad)
{
    const QString folderOfFile = folder.filePath("taken");
    // A regular file now stands where the log wants a folder, so the log can't be opened until
    // that file is removed.
    ASSERT_TRUE(QFile::copy(path, folderOfFile));
    setupLogging(folderOfFile + "/test.log", kLogDebug, false, "TAG");
    logMessage(kLogInfo, "nowhere to go");
    ASSERT_TRUE(QFile::remove(folderOfFile));
    // The test lets more than a second pass before it expects the logger to try the path again.
    QThread::msleep(1100);
    logMessage(kLogInfo, "back");
    EXPECT_TRUE(read(folderOfFile + "/test.log").contains("|back\n"));
}

TEST_F(Log, SaysOnStandardErrorThatTheDiskIsFull)
{
    // Capturing begins before the setup, as the header may already be a write that fails.
    // /dev/full refuses every write for lack of space, yet the complaint must come once and not
    // for each message.
    testing::internal::CaptureStderr();
    setupLogging("/dev/full", kLogDebug, false, "TAG");
    for (int i = 0; i < 3; ++i)
        logMessage(kLogInfo, "lost");
    const QString said = QString::fromStdString(testing::internal::GetCapturedStderr());
    EXPECT_EQ(said.count("Could not write log file /dev/full: No space left on device\n"), 1);
}

TEST_F(Log, KeepsOneLineAFileUnderATinyLimit)
{
    // The header alone is over this limit. A file must still take one message before it is
    // rotated, which leaves "second" in file 1 and "first" in file 2.
    setMaxLogFileSize(1); // less than the header
    logMessage(kLogInfo, "first");
    logMessage(kLogInfo, "second");
    EXPECT_TRUE(read(rotatedLogFileName(path, 1)).contains("|TAG|second\n"));
    EXPECT_TRUE(read(rotatedLogFileName(path, 2)).contains("|TAG|first\n"));
}

TEST_F(Log, RefusesLimitsThatWouldNeverEnd)
{
    setMaxLogFileSize(0);
    setMaxLogFileCount(-1);
    EXPECT_EQ(maxLogFileSize(), 52428800);
    EXPECT_EQ(maxLogFileCount(), 10);
}

TEST_F(Log, TheLevelFileCantSilenceErrors)
{
    // Refused are levels so low that errors would be lost, a number above the highest level, and
    // text that is no number. The level from SetUp() must survive them.
    for (const char* ignored : {"5", "0", "9", "102", "word", ""}) {
        writeLevel(ignored);
        EXPECT_EQ(logLevel(), kLogDebug) << ignored;
    }
    // The first line counts, without the spaces around it. Reading 50 a second time must not be
    // logged again.
    writeLevel(" 50 \nanything");
    writeLevel("50");
    EXPECT_EQ(logLevel(), kLogInfo);
    EXPECT_EQ(text().count("changing log level threshold to: 50"), 1);
}

TEST_F(Log, TakesQtsMessages)
{
    // The category and the text together pick out this warning, which is logged in other words. A
    // critical message comes out as FATAL, and the one about the CA certificate is dropped.
    const QMessageLogContext psql("", 0, "", "qt.sql.PSQL");
    qtMessageHandler(QtWarningMsg, psql,
                     "This version of PostgreSQL is not supported and may not work.");
    qtMessageHandler(QtCriticalMsg, {}, "broken");
    qtMessageHandler(QtWarningMsg, {},
                     "qt.network.ssl: Error receiving trust for a CA certificate");
    EXPECT_TRUE(text().contains("|WARN|TAG|Qt: Qt QPSQL warning while connecting"));
    EXPECT_TRUE(text().contains("|FATAL|TAG|Qt: broken\n"));
    EXPECT_FALSE(text().contains("trust for a CA"));

    // Even at the lowest level a fatal Qt message must end the process. EXPECT_DEATH runs the call
    // in a child, so the test itself goes on.
    setLogLevel(0);
    EXPECT_DEATH(qtMessageHandler(QtFatalMsg, {}, "the end"), "");
}
