// A message bus and a DNS-SD daemon of the test's own, away from the machine's network.
#pragma once

#include "support/system_bus.h"

#include <unistd.h>

// Call start() first: restart() replaces only the daemon and relies on the bus and avahi.conf that
// start() has made.
class DnsSdDaemon {
public:
    void start()
    {
        m_bus.start();
        m_bus.write("avahi.conf", "[server]\nhost-name=test\n");
        startDaemon();
    }

    void restart()
    {
        m_daemon.terminate();
        m_daemon.waitForFinished();
        startDaemon();
    }

    ~DnsSdDaemon()
    {
        m_daemon.terminate();
        m_daemon.waitForFinished();
    }

    // What is announced; null without a daemon.
    static QByteArray browse(const QString& type)
    {
        QProcess browser;
        browser.start("avahi-browse", {"-rtp", type});
        (void)waitFor([&] { return browser.state() == QProcess::NotRunning; });
        // The line break in front keeps an answer without services from being null, which
        // startDaemon() relies on.
        return browser.exitCode() == 0 ? "\n" + browser.readAllStandardOutput() : QByteArray();
    }

private:
    void startDaemon()
    {
        // Other users than root need -r to be allowed to mount. The new network begins with its
        // loopback down. With exec, the daemon takes the shell's place, so terminate() reaches it.
        m_daemon.start("unshare",
                       {geteuid() == 0 ? "-mn" : "-rmn", "sh", "-c",
                        "mount -t tmpfs none /run && mkdir /run/avahi-daemon && ip link set lo up "
                        "&& exec avahi-daemon --no-drop-root --no-chroot --no-rlimits -f " +
                            m_bus.path("avahi.conf")});
        EXPECT_TRUE(waitFor([&] { return !browse("_any._tcp").isNull(); }));
    }

    SystemBus m_bus;
    QProcess m_daemon;
};
