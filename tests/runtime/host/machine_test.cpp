/*
 * Checks what the host code reads from the machine it runs on: a fingerprint, the nameservers, the
 * memory overcommit settings and the logged-in sessions. Except for the fingerprint, which depends
 * on environment variables, the input is made up: a test writes a file as the system would, calls
 * the reader and compares the result or the lines it logged. The session test needs folders of its
 * own, because its file has a fixed path under /run.
 */
#include "runtime/host/machine.h"

#include "runtime/host/files.h"
#include "runtime/log.h"
#include "support/made_up_machine.h"

#include <QRegularExpression>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <utmpx.h>

namespace {

void write(const QString& path, const QByteArray& content)
{
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(content);
}

TEST(Machine, RandomFingerprintStays)
{
    // A container that was given no name has no serial number.
    qputenv("ZEPHTOR_INSIDE_DOCKER_VERSION", "1");
    qunsetenv("ZTCLD_CLIENT_NAME");
    ASSERT_TRUE(machineSerialNumber().isEmpty());
    const QString fingerprint = machineFingerprint();
    // \A and \z hold the match to the whole string; with $ a newline after the 40 digits would
    // pass too.
    EXPECT_TRUE(QRegularExpression("\\A[0-9a-f]{40}\\z").match(fingerprint).hasMatch());
    EXPECT_EQ(machineFingerprint(), fingerprint);
}

TEST(Machine, Nameservers)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("resolv.conf");
    // The expected order is that of first appearance. Commented, repeated, unreadable and empty
    // entries yield nothing, nor does the line with two spaces before 10.0.0.3. An IPv6 address
    // comes back in brackets.
    write(path, "# nameserver 9.9.9.9\n"
                "search example.org\n"
                "nameserver 10.0.0.2\n"
                "  nameserver 10.0.0.1 # first\n"
                "nameserver  10.0.0.3\n"
                "nameserver fe80::1\n"
                "nameserver 10.0.0.2\n"
                "nameserver fe80::1\n"
                "nameserver ten\n"
                "nameserver");
    EXPECT_EQ(dnsNameservers(path), QStringList({"10.0.0.2", "10.0.0.1", "[fe80::1]"}));
    EXPECT_TRUE(dnsNameservers(folder.filePath("none")).isEmpty());
}

TEST(Machine, MemoryPolicyIsLogged)
{
    const QTemporaryDir folder;
    setupLogging(folder.filePath("test.log"), kLogInfo, false, "test");
    const struct {
        const char* memory;
        const char* ratio;
        int lines;
    } cases[] = {
        {"0\n", "", 1}, {"2\n", "50\n", 4}, {"2\n", "100\n", 1}, {"2\n", "x", 2}, {"no", "", 1}};
    for (const auto& [memory, ratio, lines] : cases) {
        write(folder.filePath("overcommit_memory"), memory);
        write(folder.filePath("overcommit_ratio"), ratio);
        // The log grows from case to case, so a case is judged by the difference of the counts
        // before and after its call.
        const auto before = readFileContents(folder.filePath("test.log")).count("VM config: ");
        checkVmOvercommitSettings(folder.path());
        const auto after = readFileContents(folder.filePath("test.log")).count("VM config: ");
        EXPECT_EQ(after - before, lines) << memory << ratio;
    }
}

} // namespace

TEST(Machine, ListsTheSessionsOfUsers)
{
    // Where inOwnFolders() is false the test ends here and counts as passed, not as skipped.
    if (!inOwnFolders())
        return;
    const MadeUpMachine machine;
    EXPECT_TRUE(loggedInSessions().isEmpty());
    // Builds the raw bytes of one record. The fields start as zeros, so a short name ends with a
    // zero; the copies check no bounds, so a text must not be longer than its field.
    const auto record = [](short type, const QByteArray& user, const QByteArray& line) {
        utmpx fields{};
        fields.ut_type = type;
        std::ranges::copy(user, fields.ut_user);
        std::ranges::copy(line, fields.ut_line);
        return QByteArray(reinterpret_cast<const char*>(&fields), sizeof fields);
    };
    const QByteArray longest(32, 'x'); // fills its field, without a zero at the end
    // Four records give two sessions: those of the login prompt and the dead process must be left
    // out.
    machine.write("/run/utmp", record(USER_PROCESS, "anna", "pts/0") +
                                   record(LOGIN_PROCESS, "LOGIN", "tty1") +
                                   record(DEAD_PROCESS, "gone", "pts/1") +
                                   record(USER_PROCESS, longest, "tty2"));
    QByteArrayList sessions;
    for (const LoggedInSession& session : loggedInSessions())
        sessions << session.userName + " on " + session.line;
    EXPECT_EQ(sessions, (QByteArrayList{"anna on pts/0", longest + " on tty2"}));
}
