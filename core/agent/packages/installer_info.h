// What kind of package lies at a path, as far as the name tells.
#pragma once

#include <QString>

namespace gpb_installer {
class InstallerInfoList;
}

enum class InstallerKind : quint8 {
    FolderPkg,
    Pkg,
    FolderMpkg,
    Msi,
    Folder,
    Deb,
    Unclassified = 255
};

const char* installerKindName(InstallerKind kind); // "unknown" for what has none

class InstallerInfo {
public:
    explicit InstallerInfo(const QString& path);

    const QString& path() const { return m_path; }
    QString fileName() const;
    InstallerKind kind() const { return m_kind; }
    // It has a known suffix. A plain file named ".mpkg" has, and stays unclassified all the same.
    bool isValid() const { return m_isValid; }

private:
    bool classify();

    QString m_path;
    InstallerKind m_kind = InstallerKind::Unclassified;
    bool m_isValid;
};

// What a Debian package says that it is; empty for every other kind.
gpb_installer::InstallerInfoList installerInfoList(const InstallerInfo& installer);
