// A machine of the test's own for the agent's code, which keeps its fixed paths: accounts,
// sessions, hardware, applications and dpkg's database begin empty and are the test's to write.
//
//     if (!inOwnFolders())
//         return;
//     MadeUpMachine machine;
//     machine.write("/sys/class/dmi/id/sys_vendor", "Maker\n");
//
// Writable are /etc/passwd, /etc/login.defs, /etc/nsswitch.conf, /proc/cpuinfo, and all below
// /private, /usr/local/zephtor, /usr/local/share, /run, /sys/class, /var/lib and /var/log. Every
// other folder is the real machine's. A step that fails throws.
#pragma once

#include "support/own_folders.h"

#include <QMap>

class MadeUpMachine {
public:
    MadeUpMachine();

    // With the folders that are missing; readable by everybody.
    void write(const QString& path, const QByteArray& content) const;
    // Gives what the command prints.
    QByteArray shell(const QString& command) const;
    void mountEmptyFolder(const QString& path) const;

    // Gives the path of a package made by dpkg-deb. `files` are contents by absolute path, below
    // the folders named above; `control` holds further lines, `scripts` such as "postinst".
    QString buildPackage(const QString& name, const QString& version,
                         const QMap<QString, QByteArray>& files, const QByteArray& control = {},
                         const QMap<QString, QByteArray>& scripts = {}) const;
    // With the real dpkg, once it is sure that the database isn't the real machine's.
    void install(const QString& package) const;
};
