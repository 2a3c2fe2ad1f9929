// A system message bus (D-Bus) of the test's own, for this process and all that it starts.
#pragma once

#include "support/wait_for.h"

#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <gtest/gtest.h>

class SystemBus {
public:
    // The bus has its address before it runs: libdbus reads it once a process.
    SystemBus() { qputenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=" + path("bus").toUtf8()); }
    ~SystemBus()
    {
        m_daemon.terminate();
        m_daemon.waitForFinished();
    }

    void start()
    {
        write("bus.conf", "<busconfig><type>system</type><listen>unix:path=" + path("bus") +
                              "</listen><policy context='default'><allow own='*'/>"
                              "<allow send_destination='*' eavesdrop='true'/>"
                              "<allow eavesdrop='true'/><allow user='*'/></policy></busconfig>");
        m_daemon.start("dbus-daemon", {"--nofork", "--config-file=" + path("bus.conf")});
        EXPECT_TRUE(waitFor([&] { return QFile::exists(path("bus")); }));
    }

    // Files that end with the bus, for the services on it.
    QString path(const QString& name) const { return m_folder.filePath(name); }
    void write(const QString& name, const QString& text) const
    {
        QFile file(path(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text.toUtf8());
    }

private:
    QTemporaryDir m_folder;
    QProcess m_daemon;
};
