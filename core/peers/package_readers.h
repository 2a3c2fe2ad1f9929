// What an installer package says that it is. The file may be anything: what can't be read is left
// out, without a word.
#pragma once

#include "zephtor/zt_gpb/InstallersInfo.pb.h"

#include <QByteArrayList>
#include <QString>

// Of a flat package: its "PackageInfo" documents, and the components that they describe.
QByteArrayList readPackageInfo(const QString& packagePath);
gpb_installer::InstallerInfoList readPkgInstallerInfo(const QString& packagePath);

// Of a Debian package: one item, or none.
gpb_installer::InstallerInfoList readDebianControl(const QString& packagePath);
