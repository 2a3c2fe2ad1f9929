// What dpkg has installed, read from its database. Any thread may ask.
#pragma once

#include <QMap>
#include <QString>

namespace gpb_installer {
class InstallerInfo;
}

inline const QString kDpkgDirectory = QStringLiteral("/var/lib/dpkg");

struct InstalledPackage {
    QString name;
    QString version;
    QString maintainer;
    qint64 installedSize = 0; // bytes; 0 when unknown
};

// By name; of a package with two architectures the later one. The file is read again only when it
// has changed. Empty when it can't be read.
QMap<QString, InstalledPackage> installedPackages(const QString& dpkgDirectory = kDpkgDirectory);

// With `checkVersion`, and when the message names one, in that version or a newer one.
bool isInstallerPackageInstalled(const gpb_installer::InstallerInfo& info, bool checkVersion);

// Of a "Status" field: what is wanted, the error flag and the state.
bool isPackageStatusInstalled(const QString& status);
bool isPackageStatusHold(const QString& status);
