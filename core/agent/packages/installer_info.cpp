#include "agent/packages/installer_info.h"

#include "peers/package_readers.h"

#include <QFileInfo>

const char* installerKindName(InstallerKind kind)
{
    constexpr const char* kNames[] = {"folder_pkg", "pkg", "folder_mpkg", "msi", "folder", "deb"};
    return size_t(kind) < std::size(kNames) ? kNames[size_t(kind)] : "unknown";
}

InstallerInfo::InstallerInfo(const QString& path) : m_path(path), m_isValid(classify()) {}

QString InstallerInfo::fileName() const
{
    return QFileInfo(m_path).fileName();
}

bool InstallerInfo::classify()
{
    using enum InstallerKind;
    constexpr struct {
        const char* suffix;
        InstallerKind ofFile;
        InstallerKind ofFolder;
    } kKinds[] = {{"pkg", Pkg, FolderPkg},
                  {"mpkg", Unclassified, FolderMpkg},
                  {"msi", Msi, Msi},
                  {"deb", Deb, Deb}};

    const QFileInfo file(m_path);
    for (const auto& known : kKinds) {
        if (file.suffix() == QLatin1String(known.suffix)) {
            m_kind = file.isDir() ? known.ofFolder : known.ofFile;
            return true;
        }
    }
    return false;
}

gpb_installer::InstallerInfoList installerInfoList(const InstallerInfo& installer)
{
    return installer.kind() == InstallerKind::Deb ? readDebianControl(installer.path())
                                                  : gpb_installer::InstallerInfoList();
}
