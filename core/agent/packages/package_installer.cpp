#include "agent/packages/package_installer.h"

#include "agent/inventory/local_files.h"
#include "runtime/host/accounts.h"
#include "runtime/log.h"

#include <QRegularExpression>
#include <QTemporaryDir>

#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>

namespace {

// With dpkg's time-out and all tries to stop the service.
constexpr std::chrono::minutes kLongestInstallation{20};

bool isLockFileHeld(const char* path)
{
    const FileDescriptor file(open(path, O_RDWR | O_CLOEXEC));
    struct flock blocker = {};
    blocker.l_type = F_WRLCK;
    if (!file) {
        if (errno != ENOENT)
            logMessage(kLogFatal, "Cannot open %1 to probe the dpkg lock: %2", path, errnoText());
    } else if (fcntl(file.get(), F_GETLK, &blocker) != 0) {
        logMessage(kLogFatal, "Cannot probe the dpkg lock %1: %2", path, errnoText());
    } else if (blocker.l_type != F_UNLCK) {
        logMessage(kLogInfo, "dpkg lock %1 is held by pid %2", path, blocker.l_pid);
        return true;
    }
    return false;
}

// The path is opened once, and no more is read than its size then: whoever can write there could
// otherwise put a FIFO or an endless file in its place.
bool copyRegularFile(const QString& path, const QString& copyPath)
{
    const FileDescriptor source = openRegularFile(path);
    struct stat status = {};
    QFile copy(copyPath);
    if (!source || fstat(source.get(), &status) != 0 || !copy.open(QIODevice::NewOnly))
        return false;
    for (off_t done = 0; done < status.st_size;) {
        if (sendfile(copy.handle(), source.get(), &done, size_t(status.st_size - done)) <= 0)
            return false;
    }
    return true;
}

bool isPrepared(const std::function<bool()>& prepare, const std::function<void()>& beforeInstall)
{
    try {
        if (prepare && !prepare())
            return false;
        if (beforeInstall)
            beforeInstall();
        return true;
    } catch (const std::exception& error) {
        logMessage(kLogFatal, "Pre-install preparation failed: %1", error.what());
    } catch (...) { // the service must come back whatever it was
    }
    return false;
}

} // namespace

bool isDpkgLockHeld()
{
    return isLockFileHeld("/var/lib/dpkg/lock-frontend") || isLockFileHeld("/var/lib/dpkg/lock");
}

bool isDpkgLockMessage(const QString& text)
{
    static const QRegularExpression words(
        QStringLiteral("dpkg (frontend( lock)?|status database|database lock) (is|was) locked by "),
        QRegularExpression::CaseInsensitiveOption);
    return text.contains(words);
}

PackageInstaller::PackageInstaller(const QString& application, TrustedHashFetcher hashProvider,
                                   const InstallerControl& control)
    : m_verifier(application, std::move(hashProvider)), m_control(control)
{}

bool PackageInstaller::canInstallNow() const
{
    return !isDpkgLockHeld();
}

InstallResult PackageInstaller::install(const QString& packagePath, const QString& serviceUnit,
                                        const std::function<void()>& beforeInstall,
                                        const std::function<bool()>& prepare) const
{
    logMessage(kLogInfo, "Starting package installation: %1", packagePath);
    if (!QFileInfo::exists(packagePath)) {
        logMessage(kLogFatal, "Package file does not exist: %1", packagePath);
        return {InstallStatus::Rejected};
    }
    const QTemporaryDir folder; // of mode 0700
    const QString copy = QDir(folder.path()).absoluteFilePath(QStringLiteral("package.deb"));
    if (!folder.isValid() || !copyRegularFile(packagePath, copy)) {
        logMessage(kLogFatal, "Package file could not be copied to a private folder: %1",
                   packagePath);
        return {InstallStatus::Rejected};
    }
    if (!m_verifier.verify(copy)) {
        logMessage(kLogFatal, "Package hash verification failed: %1", packagePath);
        return {InstallStatus::Rejected};
    }
    if (isDpkgLockHeld())
        return {InstallStatus::Deferred};

    const ServiceManager service({serviceUnit}, m_control.services);
    const auto startService = [&] {
        if (serviceUnit.isEmpty())
            return true;
        const bool isStarted = service.start();
        if (isStarted)
            service.callOffLateStart();
        return isStarted;
    };
    if (!serviceUnit.isEmpty())
        service.startLater(kLongestInstallation);
    if (!serviceUnit.isEmpty() && !service.stop()) {
        logMessage(kLogFatal, "Failed to stop service: %1", serviceUnit);
        // It may still be stopping, and nobody else would start it again.
        if (!startService())
            logMessage(kLogFatal, "Failed to restart service after installation: %1", serviceUnit);
        return {InstallStatus::Rejected};
    }
    if (!isPrepared(prepare, beforeInstall)) {
        logMessage(
            kLogFatal,
            "Pre-install preparation refused the install; aborting before the installer runs");
        startService();
        return {InstallStatus::Rejected};
    }

    InstallResult result = runInstaller(copy);
    if (result.status == InstallStatus::Deferred)
        logMessage(kLogInfo,
                   "dpkg lock was taken after the preflight; deferring with nothing changed");
    else if (result.status == InstallStatus::Failed)
        logMessage(kLogFatal, "Package installation failed with exit code: %1", result.exitCode);
    if (!startService()) {
        logMessage(kLogFatal, "Failed to restart service after installation: %1", serviceUnit);
        if (result.status != InstallStatus::TimedOut)
            result.status = InstallStatus::Failed;
    }
    return result;
}

InstallResult PackageInstaller::runInstaller(const QString& packagePath) const
{
    logMessage(kLogInfo, "Installing package with installer command...");
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("LC_ALL", "C"); // its complaint about the lock is recognised by the words
    const ProcessOutcome dpkg =
        runProcess({.program = "/usr/bin/dpkg",
                    .arguments = {"--force-confdef", "--force-confold", "-i", packagePath},
                    .timeoutMs = m_control.installMs,
                    .environment = environment,
                    .politeStopMs = m_control.politeStopMs});
    if (dpkg.end == ProcessOutcome::End::NotStarted) {
        logMessage(kLogFatal, "Failed to start package installer: %1", dpkg.errorText);
        return {InstallStatus::Failed};
    }
    const bool timedOut = dpkg.end == ProcessOutcome::End::TimedOut;
    if (timedOut)
        logMessage(kLogFatal, "Package installation timed out after %1 seconds",
                   m_control.installMs / 1000);
    if (dpkg.wasKilled)
        logMessage(kLogFatal, "Package installer did not terminate; killing it");
    if (dpkg.wasKilled && dpkg.signal == 0)
        logMessage(kLogFatal, "Package installer did not exit after kill request");
    for (const auto& [pattern, text] : {std::pair{"Installer output%1: %2", dpkg.output},
                                        {"Installer error%1: %2", dpkg.errorOutput}}) {
        if (!text.isEmpty())
            logMessage(timedOut ? kLogFatal : kLogDebug, pattern, timedOut ? " before timeout" : "",
                       text);
    }

    const int exitCode = dpkg.signal ? dpkg.signal : dpkg.exitCode;
    if (timedOut)
        return {InstallStatus::TimedOut, exitCode};
    if (!dpkg.succeeded())
        return {isDpkgLockMessage(QString::fromLocal8Bit(dpkg.errorOutput))
                    ? InstallStatus::Deferred
                    : InstallStatus::Failed,
                exitCode};
    logMessage(kLogInfo, "Installer exited with code 0");
    return {InstallStatus::Installed, 0};
}
