// What keeps an agent's upgrades apart, spaces their repetitions, and outlives them.
#include "agent/enrolment/fingerprint_handler.h"
#include "agent/packages/reboot_marker.h"
#include "agent/packages/upgrade_lock.h"
#include "agent/packages/upgrade_retries.h"
#include "runtime/clock.h"
#include "runtime/paths.h"
#include "support/captured_log.h"
#include "support/file_steps.h"
#include "support/made_up_machine.h"
#include "support/wait_for.h"

#include <sys/wait.h>
#include <unistd.h>

namespace {

// How many of twenty processes, let go at the same moment, get the lock.
int winnersOf(const QString& lock)
{
    // The pipe is the starting signal: nothing is written to it, and read returns 0 in all the
    // children once the last writing end is closed.
    int start[2] = {};
    EXPECT_EQ(pipe(start), 0);
    std::vector<pid_t> racers;
    for (int i = 0; i < 20; ++i) {
        if (racers.emplace_back(fork()) == 0) {
            char none = 0;
            // The child has inherited this end as well. If it stayed open, the pipe would not end
            // and the children would wait for ever.
            close(start[1]);
            _exit(read(start[0], &none, 1) == 0 && acquireUpgradeLock(lock) ? 0 : 1);
        }
    }
    close(start[0]);
    close(start[1]);
    // Waits for each child, so none is left as a zombie. One that crashed has a status other than
    // 0 and counts as a loser.
    return int(std::ranges::count_if(racers, [](pid_t racer) {
        int status = -1;
        waitpid(racer, &status, 0);
        return status == 0;
    }));
}

} // namespace

TEST(UpgradeLock, OneOfTwentyGetsIt)
{
    const QTemporaryDir folder;
    QStringList locks;
    for (int round = 0; round < 10; ++round) {
        locks.append(folder.filePath(QString::number(round)));
        EXPECT_EQ(winnersOf(locks.last()), 1);
    }
    // Their successors must be born later, or they would be stale as well.
    const qint64 youngest = QFileInfo(locks.last()).lastModified().toSecsSinceEpoch();
    ASSERT_TRUE(waitFor([&] { return QDateTime::currentSecsSinceEpoch() > youngest + 1; }));
    // At an age of 300 seconds a lock still holds; one second later it is stale.
    setCurrentTimeOverride(youngest + 300);
    EXPECT_EQ(winnersOf(locks.last()), 0);
    setCurrentTimeOverride(youngest + 301);
    // The file system dates a new lock by the real clock, while the override stands still. One
    // born at youngest + 2 is 299 seconds old by that clock, so the remaining racers find it fresh
    // and only one wins.
    for (const QString& lock : locks)
        EXPECT_EQ(winnersOf(lock), 1);
    setCurrentTimeOverride(0);

    const qint64 born = QFileInfo(locks.first()).lastModified().toSecsSinceEpoch();
    // After the clock was set back a lock seems to come from the future. Up to a tolerance it
    // still holds; beyond that it counts as stale, or it could block upgrades for a very long
    // time.
    for (const auto& [behindItsBirth, isStale] : {std::pair{290, false}, {310, true}}) {
        setCurrentTimeOverride(born - behindItsBirth);
        EXPECT_EQ(isUpgradeLockStale(locks.first()), isStale) << behindItsBirth;
    }
    setCurrentTimeOverride(0);

    releaseUpgradeLock(locks.first());
    EXPECT_TRUE(acquireUpgradeLock(locks.first()));
    // Where the file can't be created, nobody gets the lock.
    EXPECT_FALSE(acquireUpgradeLock(folder.filePath("missing/lock")));

    // In this mode taking the lock succeeds although it is held, and releasing it leaves the file
    // alone, as the last check shows.
    setClientDaemonMode(true);
    EXPECT_TRUE(acquireUpgradeLock(locks.first()));
    releaseUpgradeLock(locks.first());
    setClientDaemonMode(false);
    EXPECT_FALSE(acquireUpgradeLock(locks.first())) << "its holder still has it";
}

TEST(UpgradeRetries, WaitLongerEachTimeAndThenGiveUp)
{
    UpgradeRetryState state;
    qint64 now = 1'000'000;
    // The seconds add up, because each call moves the same clock on from where the last one left
    // it.
    const auto mayTryAfter = [&](qint64 seconds, const char* version = "2") {
        setCurrentTimeOverride(now += seconds);
        return shouldAttemptUpgrade(state, version, 2, 60, 600, 6);
    };
    // Two attempts are free, then the wait doubles from 60: 120, 240, 480. The next would be 960
    // and is cut to 600. That makes two free attempts and six with a wait, after which no time is
    // long enough.
    for (const qint64 wait : {0, 0, 60, 120, 240, 480, 600, 600}) {
        // One second too early must be refused, and the second that is added next must be enough.
        EXPECT_TRUE(wait == 0 || !mayTryAfter(wait - 1)) << wait;
        EXPECT_TRUE(mayTryAfter(wait ? 1 : 0)) << wait;
        recordUpgradeResult(state, "2", false);
    }
    EXPECT_FALSE(mayTryAfter(1'000'000));
    // Four failures mean a wait of 240 seconds. The clock goes to 299 seconds before the last
    // attempt, then to 301 before it, where that attempt's time is no longer believed. The 301
    // added afterwards lead exactly to the last attempt, and the wait applies again.
    state.attempts = 4;
    EXPECT_FALSE(mayTryAfter(-1'000'299)) << "a clock is never quite right";
    EXPECT_TRUE(mayTryAfter(-2)) << "it was ahead at the last attempt";
    EXPECT_FALSE(mayTryAfter(301));
    EXPECT_TRUE(mayTryAfter(0, "3"));
    // The question itself starts the count afresh when it is about another version.
    EXPECT_EQ(state.attempts, 0);

    state.attempts = 1000;
    // Doubled a thousand times, the wait is far beyond 64 bits. It has to stop at the cap, because
    // a value that wrapped round to something small or negative could allow the attempt.
    EXPECT_FALSE(shouldAttemptUpgrade(state, "3", 0, 60, std::numeric_limits<qint64>::max(), -1));
    recordUpgradeResult(state, "3", true);
    EXPECT_TRUE(state.attempts == 0 && state.version.isEmpty() && state.lastAttempt.isNull());
    setCurrentTimeOverride(0);

    // The fourth number is the revision and may be missing, as the next check shows; the first
    // three are required.
    EXPECT_EQ(parseInstallerVersion(" 16.2.1.25\n").version + "/" +
                  parseInstallerVersion("16.2.1.25").revision,
              "16.2.1/25");
    EXPECT_TRUE(parseInstallerVersion("16.2.1").valid && !parseInstallerVersion("16.2").valid);
}

TEST(RebootMarker, IsReadBackOrCountsAsAbsent)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath(rebootMarkerFileName());
    // This time doesn't fit into a signed 32-bit number, so it also checks that the marker keeps
    // all 64 bits.
    setCurrentTimeOverride(4'000'000'000);
    const RebootMarker marker{"17.0.0", "5", "kernel", 4'000'000'000, true, true};
    ASSERT_TRUE(writeRebootMarker(path, marker));
    // The text is compared byte for byte: compact, with the keys in alphabetical order.
    EXPECT_EQ(readFileContents(path),
              R"({"installed_revision":"5","installed_version":"17.0.0","reason":"kernel",)"
              R"("reboot_required":true,"status_reported":true,"written_at":4000000000})");
    EXPECT_EQ(readRebootMarker(path), marker);
    EXPECT_FALSE(writeRebootMarker(folder.filePath("missing/marker"), marker));

    setCurrentTimeOverride(2'000'000'000); // the clock was ahead
    EXPECT_EQ(readRebootMarker(path).writtenAt, 2'000'000'000);
    // A hundred seconds later the time is still the corrected one, so it was kept at the first
    // reading and isn't taken from the clock each time.
    setCurrentTimeOverride(2'000'000'100);
    EXPECT_EQ(readRebootMarker(path).writtenAt, 2'000'000'000);
    setCurrentTimeOverride(0);

    // The number is how many FATAL lines the reading leaves. The last marker is well formed and
    // merely asks for no reboot, so it is no reason to complain.
    const std::pair<const char*, int> unusable[] = {
        {"", 1},
        {"[]", 1},
        {R"({"reboot_required":true,"written_at":0})", 1},
        {R"({"reboot_required":false,"written_at":5})", 0}};
    for (const auto& [content, complaints] : unusable) {
        const CapturedLog log;
        // The file is still open when the marker is read; without a buffer the content is already
        // there.
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly | QIODevice::Unbuffered) &&
                    file.write(content) >= 0);
        EXPECT_FALSE(readRebootMarker(path).valid) << content;
        EXPECT_EQ(log.count("FATAL"), complaints) << content;
    }
    // Removing a marker that is already gone counts as success.
    EXPECT_TRUE(removeRebootMarker(path) && !QFile::exists(path) && removeRebootMarker(path));

    // The present time less the uptime is the moment of the boot. The margin of 30 seconds on
    // either side absorbs rounding and the time between the two readings.
    const auto uptime = qint64(readFileContents("/proc/uptime").split(' ').first().toDouble());
    EXPECT_TRUE(hasRebootHappenedSince(currentTime() - uptime - 30));
    EXPECT_FALSE(hasRebootHappenedSince(currentTime() - uptime + 30));
}

TEST(Fingerprint, StaysUntilAMarkerClearsItOnce)
{
    if (!inOwnFolders())
        return;
    const MadeUpMachine machine;
    // A new handler for each step, so that a value has to come back from the settings and not from
    // an object's memory.
    const auto handler = [] {
        return ZT::FingerprintHandler(QSettings::SystemScope, "zephtor", "agent", "fingerprint");
    };
    handler().setFingerprint("first");
    EXPECT_TRUE(readFileContents("/etc/xdg/zephtor/agent.conf").contains("fingerprint=first"));
    EXPECT_EQ(handler().fingerprint(), "first");

    // Covers the folder of the test program, so the markers lie in an empty one and not among the
    // built files.
    machine.mountEmptyFolder(QCoreApplication::applicationDirPath());
    machine.write(QCoreApplication::applicationDirPath() + "/ztcld.clearfingerprint", "");
    handler().checkClearFingerprintMarker();
    EXPECT_EQ(handler().fingerprint(), "");
    handler().setFingerprint("second");
    // The marker was used up by the first check, so this one must leave the new fingerprint alone.
    handler().checkClearFingerprintMarker();
    EXPECT_EQ(handler().fingerprint(), "second");

    // A folder in its place can't be deleted while something lies in it.
    const QString marker = QCoreApplication::applicationDirPath() + "/ztcld.clearfingerprint";
    machine.write(marker + "/file", "");
    // The folder clears the fingerprint in the first round. In the second it still lies there, but
    // it has been dealt with and "third" stays.
    for (const char* const expected : {"", "third"}) {
        handler().checkClearFingerprintMarker();
        EXPECT_EQ(handler().fingerprint(), expected);
        handler().setFingerprint("third");
    }
    // A marker that can't be deleted is told from a new one by its time, so a changed time makes
    // it count again.
    machine.shell("touch -d 2030-01-01 " + marker);
    handler().checkClearFingerprintMarker();
    EXPECT_EQ(handler().fingerprint(), "") << "somebody has left it anew";
}

TEST(Fingerprint, IsOneAndAnotherOneThanTheImagesWhereverAStartIsCutOff)
{
    if (!inOwnFolders())
        return;
    const MadeUpMachine machine;
    const QString programs = QCoreApplication::applicationDirPath();
    machine.mountEmptyFolder(programs);
    int made = 0;
    // Does what a program does at its start: obey the marker, then make a fingerprint if there is
    // none. The rising number would betray a second one, as "own2" after "own1".
    const auto start = [&] {
        ZT::FingerprintHandler handler(QSettings::SystemScope, "zephtor", "agent", "fingerprint");
        handler.checkClearFingerprintMarker();
        if (handler.fingerprint().isEmpty())
            handler.setFingerprint("own" + QString::number(++made));
        return handler.fingerprint();
    };
    atEveryStep(
        [&] {
            // The state of a cloned image: a fingerprint that all its copies share, and the marker
            // that is to clear it.
            ZT::FingerprintHandler(QSettings::SystemScope, "zephtor", "agent", "fingerprint")
                .setFingerprint("the image's");
            machine.write(programs + "/ztcld.clearfingerprint", "");
            return QStringList{"/etc/xdg/zephtor", programs};
        },
        start,
        [&] {
            // After a start that was cut off, the next one must not return the image's
            // fingerprint, and the one after that must not make another.
            const QString fingerprint = start();
            EXPECT_TRUE(fingerprint.startsWith("own")) << fingerprint.toStdString();
            EXPECT_EQ(start(), fingerprint);
        });
}
