// A message bus and a DNS-SD daemon of the test's own, away from the machine's network.
#pragma once

#include "support/wait_for.h"

#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <unistd.h>

class DnsSdDaemon {
public:
    // The bus has its address before it runs: libdbus reads it once a process.
    DnsSdDaemon() { qputenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=" + path("bus").toUtf8()); }

    void start()
    {
        write("bus.conf", "<busconfig><type>system</type><listen>unix:path=" + path("bus") +
                              "</listen><policy context='default'><allow own='*'/>"
                              "<allow send_destination='*' eavesdrop='true'/>"
                              "<allow eavesdrop='true'/><allow user='*'/></policy></busconfig>");
        write("avahi.conf", "[server]\nhost-name=test\n");
        m_bus.start("dbus-daemon", {"--nofork", "--config-file=" + path("bus.conf")});
        EXPECT_TRUE(waitFor([&] { return QFile::exists(path("bus")); }));
        m_daemon.start("unshare",
                       {geteuid() == 0 ? "-mn" : "-rmn", "sh", "-c",
                        "mount -t tmpfs none /run && mkdir /run/avahi-daemon && ip link set lo up "
                        "&& exec avahi-daemon --no-drop-root --no-chroot --no-rlimits -f " +
                            path("avahi.conf")});
        EXPECT_TRUE(waitFor([&] { return !browse("_any._tcp").isNull(); }));
    }

    ~DnsSdDaemon()
    {
        for (QProcess* process : {&m_daemon, &m_bus}) {
            process->terminate();
            process->waitForFinished();
        }
    }

    // What is announced; null without a daemon.
    static QByteArray browse(const QString& type)
    {
        QProcess browser;
        browser.start("avahi-browse", {"-rtp", type});
        (void)waitFor([&] { return browser.state() == QProcess::NotRunning; });
        return browser.exitCode() == 0 ? "\n" + browser.readAllStandardOutput() : QByteArray();
    }

private:
    QString path(const QString& name) const { return m_folder.filePath(name); }
    void write(const QString& name, const QString& text) const
    {
        QFile file(path(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text.toUtf8());
    }

    QTemporaryDir m_folder;
    QProcess m_bus;
    QProcess m_daemon;
};
