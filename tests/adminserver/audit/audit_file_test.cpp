/*
 * Writes audit records into a temporary directory and checks what reaches the disk: the layout of
 * a line, escaping, a limit on repeated records, writes from several threads, and one file per
 * day. The fixture's tests send records through one writer and read them back with records(),
 * which joins the files of all days and splits them at CRLF. The tests of day files and of
 * failures use AuditFileManager directly with fixed dates.
 */
#include "adminserver/audit/audit_file.h"
#include "runtime/host/files.h"

#include <QRegularExpression>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <thread>

namespace {

class AuditFile : public testing::Test {
protected:
    QStringList records() const // of all days: a test may run over midnight
    {
        QByteArray text;
        for (const QDate& day : writer.auditFileDates())
            text += writer.readAuditFile(day);
        // The last CRLF is cut off before the split, or lastRecord() would return an empty string.
        // A bare \n inside a record doesn't split it.
        EXPECT_TRUE(text.endsWith("\r\n"));
        text.chop(2);
        return QString::fromUtf8(text).split("\r\n");
    }
    QString lastRecord() const { return records().last(); }

    QTemporaryDir folder;
    ZT::AuditFileWriter writer{folder.path()};
    const QHostAddress address{"10.0.0.7"};
};

TEST_F(AuditFile, BeginsWithTheStartOfTheProcess)
{
    writer.writeRecord({"Jürgen", QHostAddress("fe80::1"), "3f0c"}, "renamed\n\tgroup: A");
    const QStringList lines = records();
    // The first write also puts out a separator and a start record, so one record makes three
    // lines.
    ASSERT_EQ(lines.size(), 3);
    EXPECT_TRUE(lines[0].endsWith(" - " + QString(85, '=')));
    const QString start = "^\\d{4}-\\d\\d-\\d\\d \\d\\d:\\d\\d:\\d\\d\\.\\d{3} \\[P:" +
                          QString::number(QCoreApplication::applicationPid()) + "\\] ";
    const QString system = "<ip:127.0.0.1> user:audit system, session hash: <unknown> - audit "
                           "system has been started$";
    EXPECT_TRUE(QRegularExpression(start + system).match(lines[1]).hasMatch())
        << qPrintable(lines[1]);
    EXPECT_TRUE(
        lines[2].endsWith("<ip:fe80::1> user:Jürgen, session hash: 3f0c - renamed\n\tgroup: A"))
        << qPrintable(lines[2]);
}

TEST_F(AuditFile, NobodyCanForgeARecord)
{
    writer.writeLine("eve\r\n2025-01-01 admin", address, "x\n2025\r\n\t- ok\u2028!\n\tmore",
                     "a\nb");
    EXPECT_EQ(records().size(), 3);
    EXPECT_TRUE(lastRecord().endsWith("user:eve\\r\\n2025-01-01 admin, session hash: a\\nb - "
                                      "x\\n2025\\r\n\t- ok\\u2028!\n\tmore"))
        << qPrintable(lastRecord());
    EXPECT_EQ(escapeForAudit("a\n\tb"), "a\\n\\tb");
}

TEST_F(AuditFile, NamesTheDirectoryServerThatIsRead)
{
    const AuditContext anna{"anna", address, "3f0c"};
    writer.auditLdapExtractionScheduled(anna, 0, {});
    EXPECT_TRUE(lastRecord().endsWith(
        "user:anna, session hash: <unknown> - LDAP extraction scheduled for all servers"));
    writer.auditLdapExtractionScheduled(anna, 3, "a\n\tb");
    EXPECT_TRUE(lastRecord().endsWith("LDAP extraction scheduled for server 'a\\n\\tb' (ID: 3)"));
}

TEST_F(AuditFile, StrangersCannotFillTheDisk)
{
    // Each call reports success even when its record isn't written: 100 calls leave fewer than 50
    // lines.
    for (int i = 0; i < 100; ++i)
        EXPECT_TRUE(writer.auditUnknownSession({{}, address, {}}));
    EXPECT_TRUE(lastRecord().contains("user:unknown, session hash: <unknown> - unknown session "
                                      "request received"));
    EXPECT_LT(records().size(), 50);
}

TEST_F(AuditFile, RecordsOfSeveralThreadsStayWhole)
{
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([this] {
            for (int j = 0; j < 100; ++j)
                writer.writeLine("anna", address, "begin" + QString(1000, '.') + "end");
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    // The start lines don't match, so the count is 4 threads x 100 records. Another record's text
    // in the middle would break the run of 1000 dots.
    const QRegularExpression whole("^\\d{4}-[^.]*\\.\\d{3} .* - begin\\.{1000}end$");
    EXPECT_EQ(records().filter(whole).size(), 400);
}

TEST_F(AuditFile, EachDayHasItsOwnFile)
{
    ZT::AuditFileManager files(folder.path(), "days");
    const QDate newYearsEve(2024, 12, 31);
    ASSERT_TRUE(files.append(newYearsEve, "a"));
    ASSERT_TRUE(files.append(newYearsEve.addDays(1), "b"));
    ASSERT_TRUE(files.append(newYearsEve, "c"));
    // The copy has the prefix but no date in its name, so auditFileDates() must pass over it.
    ASSERT_TRUE(QFile::copy(files.auditFileName(newYearsEve), folder.filePath("days-latest.txt")));
    EXPECT_EQ(files.auditFileName(newYearsEve), folder.filePath("days-20241231.txt"));
    EXPECT_EQ(files.readAuditFile(newYearsEve), "ac");
    EXPECT_EQ(files.auditFileDates(), QList<QDate>({newYearsEve, newYearsEve.addDays(1)}));

    ASSERT_TRUE(QFile::remove(files.auditFileName(newYearsEve)));
    bool exists = true;
    EXPECT_EQ(files.readAuditFile(newYearsEve, &exists), "");
    EXPECT_FALSE(exists);
    // The file was removed from outside, so this append must create it anew and not write on to
    // the removed one.
    ASSERT_TRUE(files.append(newYearsEve, "d"));
    EXPECT_EQ(files.readAuditFile(newYearsEve), "d");
}

TEST(AuditFileFailure, IsReported)
{
    const QTemporaryDir folder;
    ZT::AuditFileManager missing(folder.filePath("none"), "x");
    EXPECT_FALSE(missing.append(QDate(2025, 1, 1), "a"));

    // A device that is always full.
    ZT::AuditFileManager full(folder.path(), "full");
    // Opening the link works and only writing fails, so append() can't judge by the open alone.
    ASSERT_TRUE(QFile::link("/dev/full", full.auditFileName(QDate(2025, 1, 1))));
    EXPECT_FALSE(full.append(QDate(2025, 1, 1), "a"));
}

} // namespace
