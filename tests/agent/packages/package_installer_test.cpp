/*
 * Runs real package installations on a made-up machine, where shell scripts stand in for systemctl
 * and systemd-run. The scripts keep each unit's state in /private/units and append each start and
 * stop to /private/calls; the packages' postinst and the tests' hooks append their own words
 * there, so one string shows the order of everything. Device sets this up, and its reset() has to
 * come before each case whose calls are compared. The hashes that vouch for a package come either
 * from a local web service or from a function that answers directly. The last test drives the
 * service manager alone.
 */
#include "agent/packages/package_installer.h"

#include "agent/notices/autopkg_reader.h"
#include "agent/packages/upgrade_lock.h"
#include "rest/django_service.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/paths.h"
#include "support/captured_log.h"
#include "support/companion.h"
#include "support/made_up_machine.h"
#include "support/nats_server.h"
#include "support/wait_for.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <sys/wait.h>

namespace {

using enum InstallStatus;

const char* const kHashes = "GET api/get-package-hashes";
const QString kSettings = "/usr/local/zephtor/agent.conf";

// In systemctl's place: a unit's state lies in a file. Where there is a file "<unit>.<verb>", it is
// run instead of the usual change.
constexpr char kSystemctl[] = R"(#!/bin/sh
cd /private/units
[ $2 != late-start-of-agent.timer ] || { rm -f late; exit; }
: >asked
[ $1 = is-active ] || echo $1 >>/private/calls
[ ! -e $2.$1 ] || . ./$2.$1
case $1 in
is-active) cat $2; grep -qx active $2 || exit 3 ;;
start) echo active >$2 ;;
stop) echo inactive >$2 ;;
esac
)";

// In systemd-run's: what is to run later lies in a file.
constexpr char kSystemdRun[] = R"(#!/bin/sh
[ "$1 $2 $3" = "--collect --unit=late-start-of-agent --on-active=1200" ] || exit 1
shift 3
echo "$@" >/private/units/late
)";

struct Device {
    // The members are initialised before this body runs, so the paths in control can be used here
    // although it is declared further down.
    Device()
    {
        machine.write(control.services.systemdRun, kSystemdRun);
        machine.write(control.services.systemctl, kSystemctl);
        machine.shell("chmod +x /private/systemctl /private/systemd-run; mkdir /private/tmp");
        // dpkg looks for helpers such as ldconfig on the PATH and refuses to work without them;
        // they usually lie in the sbin folders.
        qputenv("PATH", qgetenv("PATH") + ":/usr/sbin:/sbin");
        reset();
    }
    // Removing the folder also drops a planned late start, the trace of earlier questions and the
    // previous case's replacement. The script sources the replacement, so one that doesn't exit is
    // followed by the usual change. With no verb the file is called "agent.", which matches no
    // call.
    void reset(const QString& verb = {}, const QByteArray& instead = {}) const
    {
        QDir("/private/units").removeRecursively();
        machine.write("/private/units/agent", "active\n");
        machine.write("/private/units/agent." + verb, instead);
        machine.write("/private/calls", "");
    }
    // Joins the lines with single blanks, as in "stop dpkg start". Questions about a unit's state
    // are not among them, because the script leaves out is-active.
    static std::string calls()
    {
        return readFileContents("/private/calls").simplified().toStdString();
    }
    void note(const QString& word) const { machine.shell("echo " + word + " >>/private/calls"); }

    // The settings file is a conffile whose text differs between versions, so dpkg has a conflict
    // to settle once it was changed by hand. The given postinst text runs after the word "dpkg" is
    // noted, so a script that fails or sleeps still leaves its trace.
    QString package(const QString& version, const QByteArray& postinst = {}) const
    {
        return machine.buildPackage(
            "agent", version, {{kSettings, "of " + version.toUtf8()}}, {},
            {{"conffiles", kSettings.toUtf8() + "\n"},
             {"postinst", "#!/bin/sh\necho dpkg >>/private/calls\n" + postinst}});
    }
    // dpkg-query fails for a package it doesn't know; "|| true" turns that into an empty answer.
    QByteArray installedVersion() const
    {
        return machine.shell("dpkg-query -Wf '${Version}' agent || true");
    }

    const MadeUpMachine machine;
    InstallerControl control{
        {"/private/systemctl", 30000, 30000, 1, "/private/systemd-run"}, 90000, 10000};
};

// The web application, which vouches for packages.
struct Vouching {
    explicit Vouching(TestCa& ca) : companion(ca.folder())
    {
        // This sets the default for the whole process, so it has to happen before the first
        // request, or the companion's certificate would not be accepted.
        QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
        tls.setCaCertificates({ca.certificate("ca_for_clients")});
        QSslConfiguration::setDefaultConfiguration(tls);
        ZT::DjangoService::instance().configure("localhost", companion.port(), "secret", false);
    }
    void list(const QJsonArray& hashes)
    {
        companion.change(kHashes, {{"json", QJsonObject{{"hashes", hashes}}}});
    }

    Companion companion;
};

TrustedHashFetcher trusting(const QString& package)
{
    // The hash is taken now and not when the installer asks, so a package that changes in between
    // is no longer vouched for.
    return [hash = fileMd5Hex(package)](const QString&, const QString&) {
        NetworkReply reply;
        reply.body = R"({"hashes": [")" + hash.toLatin1() + "\"]}";
        return reply;
    };
}

// Another process, which holds one of dpkg's locks for as long as it lives.
std::unique_ptr<QProcess> holdLock(const QString& name)
{
    // It has to be another process, since fcntl locks belong to a process and don't conflict with
    // its own. The script waits in input(), so it keeps the lock until it is destroyed.
    auto holder = std::make_unique<QProcess>();
    holder->start("/usr/bin/python3",
                  {"-c",
                   "import fcntl, sys; file = open(sys.argv[1], 'w'); fcntl.lockf(file, "
                   "fcntl.LOCK_EX); print(flush=True); input()",
                   "/var/lib/dpkg/" + name});
    // The empty line is printed after the lock was taken; going on earlier would be a race.
    EXPECT_TRUE(holder->waitForReadyRead());
    return holder;
}

} // namespace

TEST(PackageInstaller, UpgradesTheAgentToWhatTheCatalogueNames)
{
    if (!inOwnFolders())
        return;
    NatsServer bus;
    Vouching service(bus.ca());
    const auto controller = bus.connect();
    const Device device;
    device.machine.install(device.package("1"));
    device.machine.write(kSettings, "changed by hand");
    // The first installation has left its own "dpkg" among the calls, which must not count below.
    device.reset();
    const QString published = device.package("2");
    // The right hash comes second, so the whole list has to be searched. It is taken before the
    // preparation below overwrites the file.
    service.list({"another", fileMd5Hex(published)});
    controller->createKeyValueWriter(nats_bucket::kName)
        ->put(nats_bucket::kAutopkgData,
              R"({"a": {"versions": [{"name": "agent", "version": 2, "latest": true, "url": ")" +
                  published.toUtf8() + "\"}]}}");
    // Sends temporary files to a folder of their own, so that the check at the end can tell
    // whether any was left behind.
    qputenv("TMPDIR", "/private/tmp");

    const auto [package, version] = AutopkgReader().find(*controller, "agent", {}, true);
    ASSERT_TRUE(acquireUpgradeLock("/private/upgrade.lock"));
    const InstallResult result = PackageInstaller("agent & co", {}, device.control)
                                     .install(
                                         package, "agent", [&] { device.note("hook"); },
                                         [&] {
                                             device.note("preparation");
                                             // By now the hash has been checked. Version 2 still
                                             // arrives, so the installation must work from a copy
                                             // made before this step and not from the published
                                             // file.
                                             device.machine.write(published, "too late");
                                             return true;
                                         });
    releaseUpgradeLock("/private/upgrade.lock");

    EXPECT_EQ(result.status, Installed);
    EXPECT_EQ(result.exitCode, 0);
    EXPECT_EQ(version, "2");
    EXPECT_EQ(device.installedVersion(), "2");
    // The preparation runs once the service is down, and the hook between it and dpkg.
    EXPECT_EQ(Device::calls(), "stop preparation hook dpkg start");
    // dpkg would ask which of the two files to keep. The installation has to settle that without a
    // question, in favour of the file on the machine.
    EXPECT_EQ(readFileContents(kSettings), "changed by hand");
    EXPECT_TRUE(QDir("/private/tmp").isEmpty()) << "the copy is gone";
    // An ampersand that wasn't encoded would end the app's name and begin another parameter.
    EXPECT_TRUE(service.companion.requests(kHashes).value(0)["path"].toString().endsWith(
        "?platform=LIN&app=agent%20%26%20co"));
}

TEST(PackageInstaller, TouchesNothingForAPackageThatNobodyVouchesFor)
{
    if (!inOwnFolders())
        return;
    TestCa ca;
    Vouching service(ca);
    const Device device;
    const QString package = device.package("1");
    const auto install = [&](const QString& path) {
        return PackageInstaller("agent", {}, device.control).install(path, "agent").status;
    };

    // One file doesn't exist and the other never ends. Both must be turned down before the service
    // is asked for hashes, as the next check shows.
    for (const char* path : {"/private/missing.deb", "/dev/zero"})
        EXPECT_EQ(install(path), Rejected);
    EXPECT_TRUE(service.companion.requests(kHashes).isEmpty());
    // An empty list vouches for nothing, and neither does the right hash in capitals: the
    // comparison is exact.
    for (const QJsonArray& hashes :
         {QJsonArray(), QJsonArray{"another", fileMd5Hex(package).toUpper()}}) {
        service.list(hashes);
        EXPECT_EQ(install(package), Rejected);
    }
    // The body holds the right hash, but an answer with an error status doesn't count.
    service.companion.change(
        kHashes,
        {{"status", 503}, {"json", QJsonObject{{"hashes", QJsonArray{fileMd5Hex(package)}}}}});
    EXPECT_EQ(install(package), Rejected);
    // Files that hold more than their size says may be endless: the rest isn't read.
    service.list({fileMd5Hex("/proc/version")});
    // The kernel gives this file a size of 0 although it holds text. Its hash is on the list, so
    // the refusal can't come from there.
    EXPECT_EQ(install("/proc/version"), Rejected);
    // The script writes this file even for is-active, so its absence shows that the unit wasn't so
    // much as asked for its state.
    EXPECT_FALSE(QFile::exists("/private/units/asked"));
}

TEST(PackageInstaller, BringsTheServiceBackWhateverGoesWrong)
{
    if (!inOwnFolders())
        return;
    Device device;
    std::unique_ptr<QProcess> holder;
    // Rows leave out the last fields where the defaults fit. The exit code is dpkg's: 2 when it
    // meets a lock, 0 when it succeeded but the service didn't start, -1 when it wasn't run, and
    // the signal's number after a timeout. In "no stop" the unit stays active and needs no start,
    // whereas in "slow stop" it is already going down and has to be started again.
    const struct {
        const char* what;
        InstallStatus status;
        int exitCode;
        const char* calls;
        const char* postinst = "";
        std::function<void()> hook = {};
        const char* failingVerb = "";
        const char* failure = "exit 1";
    } cases[] = {
        {"first lock", Deferred, 2, "stop start", "", [&] { holder = holdLock("lock-frontend"); }},
        {"second lock", Deferred, 2, "stop start", "", [&] { holder = holdLock("lock"); }},
        {"throwing hook", Rejected, -1, "stop start", "", [] { throw std::runtime_error("no"); }},
        {"failing script", Failed, 1, "stop dpkg start", "exit 1"},
        {"no stop", Rejected, -1, "stop stop stop", "", {}, "stop"},
        {"slow stop",
         Rejected,
         -1,
         "stop stop stop start",
         "",
         {},
         "stop",
         "echo deactivating >agent; exit 1"},
        {"no start", Failed, 0, "stop dpkg start start start", "", {}, "start"},
        {"sleeping script", TimedOut, SIGTERM, "stop dpkg start", "sleep 600"},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        device.reset(one.failingVerb, one.failure);
        // The limit isn't set back, so it also holds for the installations after the loop.
        if (one.status == TimedOut)
            device.control.installMs = 10000;
        // The row's index serves as the version, which gives each row a newer package than the one
        // before. It needs the reference in the loop, because a copy would not lie in the array.
        const QString package = device.package(QString::number(&one - cases), one.postinst);
        const InstallResult result = PackageInstaller("agent", trusting(package), device.control)
                                         .install(package, "agent", one.hook);
        // Lets go of the lock that the row's hook took; otherwise the next row would be deferred.
        holder.reset();
        EXPECT_EQ(result.status, one.status);
        EXPECT_EQ(result.exitCode, one.exitCode);
        EXPECT_EQ(Device::calls(), one.calls);
        // The late start is a safety net for a service that stays down. It may remain only where
        // starting failed; a left-over timer elsewhere would start the service for no reason.
        EXPECT_EQ(QFile::exists("/private/units/late"), one.failingVerb == std::string("start"));
    }

    device.reset();
    const QString package = device.package("9");
    const PackageInstaller installer("agent", trusting(package), device.control);
    // A preparation that returns false ends the installation before dpkg runs, but the service was
    // already stopped and has to come back.
    EXPECT_EQ(installer.install(package, "agent", {}, [] { return false; }).status, Rejected);
    EXPECT_EQ(Device::calls(), "stop start");
    holder = holdLock("lock-frontend");
    EXPECT_FALSE(installer.canInstallNow());
    // Here the lock is held from the beginning, unlike in the rows above, where it appeared after
    // the stop. The installation is put off before it touches the service.
    EXPECT_EQ(installer.install(package, "agent").status, Deferred);
    EXPECT_EQ(Device::calls(), "stop start") << "nothing more was stopped";
}

// Ends this process with its n-th call of another program, which goes on.
struct DeadlyExecutor : ZT::ProcessExecutor {
    explicit DeadlyExecutor(int n) : rest(n) {}
    ProcessOutcome run(const ProcessCall& call) override
    {
        if (--rest == 0) {
            // Detached, the program outlives the kill that follows, as a running dpkg would go on
            // without its parent.
            QProcess::startDetached(call.program, call.arguments);
            kill(getpid(), SIGKILL);
        }
        return ZT::ProcessExecutor::run(call);
    }
    int rest;
};

TEST(PackageInstaller, LeavesARunningServiceWhereverItIsKilled)
{
    if (!inOwnFolders())
        return;
    const Device device;
    const QString package = device.package("1");
    int calls = 1;
    // Each round lets the child die one call later, until a child gets through the whole
    // installation and ends by itself.
    for (bool isOver = false; !isOver; ++calls) {
        SCOPED_TRACE(calls);
        device.reset();
        // The override and the kill stay inside the child; the test's own process goes on with the
        // usual executor.
        const pid_t child = fork();
        if (child == 0) {
            DeadlyExecutor executor(calls);
            setProcessExecutorOverride(&executor);
            const auto result = PackageInstaller("agent", trusting(package), device.control)
                                    .install(package, "agent");
            // Leaves without the cleanup that belongs to the parent's copy of the test.
            _exit(result.status == Installed ? 0 : 1);
        }
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        isOver = !WIFSIGNALED(status);
        EXPECT_TRUE(!isOver || WEXITSTATUS(status) == 0);
        // Each look runs the command that was put off by 1200 seconds, if there is one. The wait
        // also covers a dpkg that still works after its parent's death: its lock must be free
        // before the next round installs.
        EXPECT_TRUE(waitFor([&] {
            device.machine.shell(
                "cd /private/units; [ ! -e late ] || sh ./late || true"); // time passes
            return readFileContents("/private/units/agent") == "active\n" && !isDpkgLockHeld();
        }));
    }
    // The counter is raised once more after the last round. More than 8 therefore means that the
    // child with 8 or more got through, after at least seven were killed.
    EXPECT_GT(calls, 8);
}

TEST(ServiceManager, SaysWhySystemctlDidNotDoIt)
{
    if (!inOwnFolders())
        return;
    Device device;
    // "stops" is what stop() has to return, and "line" what the log must contain. A failed unit
    // counts as stopped, and so does one that isn't loaded, whatever the case of systemctl's
    // message. A state is compared exactly, so "Inactive" is unknown.
    const struct {
        const char* verb;
        const char* instead;
        bool stops;
        const char* line;
    } cases[] = {
        {"is-active", "echo failed; exit 3", true,
         "DEBUG|TEST|[ServiceManager] Service agent already stopped"},
        {"stop", "echo 'Unit agent NOT LOADED.' >&2; exit 5", true,
         "Service agent is not installed, treating as stopped"},
        {"stop", "echo denied >&2; exit 4", false,
         "systemctl stop returned non-zero exit code 4 for agent: denied"},
        {"stop", "kill -9 $$", false,
         "FATAL|TEST|[ServiceManager] systemctl crashed while stopping service agent: "},
        {"is-active", "kill -9 $$", false,
         "systemctl crashed while checking status for service agent: "},
        {"is-active", "echo Inactive; exit", false,
         "WARN|TEST|[ServiceManager] Unknown active state for service agent: Inactive"},
        {"is-active", "echo activating; exit", false,
         "Service agent did not reach stopped state after systemctl stop"},
        {"stop", "sleep 600", false,
         "FATAL|TEST|[ServiceManager] Timeout stopping service agent: "},
        {"is-active", "sleep 600", false,
         "WARN|TEST|[ServiceManager] Timeout checking status for service agent: "},
    };
    for (const auto& one : cases) {
        const CapturedLog log;
        device.reset(one.verb, one.instead);
        // A copy, so that the limit of 100 ms below holds for one row and not for those after it.
        ServiceControl control = device.control.services;
        if (one.instead == std::string_view("sleep 600"))
            (one.verb == std::string_view("stop") ? control.commandMs : control.statusMs) = 100;
        EXPECT_EQ(ServiceManager({"agent"}, control).stop(), one.stops) << one.instead;
        EXPECT_GT(log.count(one.line), 0) << log.text().constData();
        // The bool serves as a number: each message appears once when stopping failed and not at
        // all when it succeeded.
        for (const char* retry : {"Not all services stopped, waiting 0.002s before retry 2",
                                  "Failed to stop all services after retries"})
            EXPECT_EQ(log.count(retry), !one.stops) << one.instead;
    }

    // One unit's failure keeps no other from its turn.
    device.reset("is-active", "echo activating; exit");
    device.machine.write("/private/units/other", "failed\n");
    const ServiceManager both({"agent", "other"}, device.control.services);
    EXPECT_FALSE(both.start());
    // The calls don't say which unit was meant. That "other" had its turn shows below, where it
    // has gone from failed to running.
    EXPECT_EQ(Device::calls(), "start start start start");
    EXPECT_FALSE(both.verify(ExpectedServiceState::Running));
    EXPECT_TRUE(
        ServiceManager({"other"}, device.control.services).verify(ExpectedServiceState::Running));
    // With no units there is nothing that could fail, yet both report failure instead of an empty
    // success.
    EXPECT_FALSE(ServiceManager({}).start() ||
                 ServiceManager({}).verify(ExpectedServiceState::Stopped));

    device.reset();
    setClientDaemonMode(true);
    // In this mode the restart reports success without a start or stop, although "agent" could not
    // be brought up a moment ago.
    EXPECT_TRUE(both.restart());
    EXPECT_EQ(Device::calls(), "");
}
