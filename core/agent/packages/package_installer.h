// Installs a Debian package that the web application vouches for, with a service stopped meanwhile.
// Should this process be killed before it can start the service again, systemd does so later.
// The calling thread waits for all of it. Nothing is thrown; each step is logged.
#pragma once

#include "agent/packages/service_manager.h"
#include "peers/file_hash_verifier.h"

enum class InstallStatus : qint32 {
    Installed = 0,
    Deferred = 1, // dpkg is busy; nothing has changed
    Rejected = 2, // dpkg wasn't run
    Failed = 3,   // dpkg, or the service's start after it
    TimedOut = 5, // the package is in whatever state dpkg had reached
};

struct InstallResult {
    InstallStatus status;
    qint32 exitCode = -1; // dpkg's, or the signal that ended it
};

struct InstallerControl {
    ServiceControl services = {};
    int installMs = 720'000;
    int politeStopMs = 10'000;
};

class PackageInstaller {
public:
    explicit PackageInstaller(const QString& application, TrustedHashFetcher hashProvider = {},
                              const InstallerControl& control = {});
    virtual ~PackageInstaller() = default;

    virtual bool canInstallNow() const;

    // What is checked and installed is a private copy, so it doesn't matter who can write the file.
    // Once the service has stopped, `prepare` may still refuse; `beforeInstall` runs last before
    // dpkg. Either refuses by throwing, too. The unit and both of them may be empty.
    [[nodiscard]] virtual InstallResult install(const QString& packagePath,
                                                const QString& serviceUnit,
                                                const std::function<void()>& beforeInstall = {},
                                                const std::function<bool()>& prepare = {}) const;

private:
    InstallResult runInstaller(const QString& packagePath) const;

    const FileHashVerifier m_verifier;
    const InstallerControl m_control;
};

// By another process: the kernel doesn't tell a process of its own locks.
bool isDpkgLockHeld();
bool isDpkgLockMessage(const QString& text);
