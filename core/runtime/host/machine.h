// The machine that this process runs on: who it is, what it has, who uses it.
#pragma once

#include <QByteArray>
#include <QList>
#include <QString>
#include <QStringList>

#include <string>

// Read once a process. Inside a container it is the name that the container was given.
QString machineSerialNumber();
// SHA-1 in lower-case hexadecimal. Without a serial number it is random, but stays the same for the
// life of the process.
QString machineFingerprint();
// Every identity of the machine joined, for comparing two of them.
QString machineIdentityString();

std::string hostName();
// As the resolver's configuration lists them, each once; IPv6 addresses in brackets.
QStringList dnsNameservers(const QString& configuration = QStringLiteral("/etc/resolv.conf"));
quint32 totalMemoryMiB(); // 0 when unknown
quint64 totalMemoryBytes();
quint64 usedMemoryBytes(); // all that isn't free, caches too
qint64 systemBootTime();   // seconds since the epoch; 0 when unknown
bool isRunningAsRoot();

struct LoggedInSession {
    QByteArray userName;
    QByteArray line; // the terminal
};
QList<LoggedInSession> loggedInSessions();

// Logs the kernel's policy for promising more memory than there is: under a strict one, programs
// fail in ways that are hard to explain.
void checkVmOvercommitSettings(const QString& folder = QStringLiteral("/proc/sys/vm"));
