/*
 * Builds path texts from the data folder, a number and, for some, a kind letter. Published forks
 * are spread over folders by hundredOf, while work copies lie side by side in ADMINWORK.
 * filesetFolderPath knows the names of forks and fileset folders, and the builders for revisions
 * and work copies narrow it to forks; filesetContainerPath has names of its own, for the files
 * that hold a CRC.
 */
#include "filesets/store/fileset_paths.h"

#include "runtime/text.h"

namespace {

// Files lie in folders of a hundred, named after the first of them.
quint32 hundredOf(quint32 id)
{
    // The remainder is cut off: 1234 gives 1200, and 1 to 99 give 0.
    return id - id % 100;
}
bool isFork(char kind)
{
    return kind == 'D' || kind == 'R';
}

} // namespace

QString filesetsIndexPath(const QString& folder)
{
    return folder + QLatin1String("/FILESETS_INDEX");
}

QString filesetsFolderPath(const QString& dataFolder)
{
    return fillText("%1/FILESETS", dataFolder);
}

QString filesetPackagePath(const QString& dataFolder, quint32 id)
{
    return fillText("%1/%2.fileset", dataFolder, id);
}

QString adminWorkFolderPath(const QString& dataFolder)
{
    return fillText("%1/ADMINWORK", dataFolder);
}

QString filesetsRootFolderPath(const QString& dataFolder)
{
    return filesetsFolderPath(dataFolder);
}

QString filesetsZtFolderPath(const QString& dataFolder, quint32 id)
{
    // The F after %2 is a letter of the name, not of the placeholder: id 12 gives FILESETS/ZT12F.
    return fillText("%1/FILESETS/ZT%2F", dataFolder, id);
}

QString filesetsTempZtFolderPath(const QString& dataFolder, quint32 id)
{
    return fillText("%1/FILESETS/temp-ZT%2F", dataFolder, id);
}

QString filesetsVersionFolderPath(const QString& dataFolder, quint32 id, quint32 version)
{
    return fillText("%1/FILESETS/ZT%2v%3F", dataFolder, id, version);
}

QString filesetsVersionFolderTempPath(const QString& dataFolder, quint32 id, quint32 version)
{
    return filesetsVersionFolderPath(dataFolder, id, version) + QLatin1String(".tmp");
}

QString reinstallFolderPath(const QString& dataFolder, quint64 id)
{
    return fillText("%1/REINSTALL/ZT%2FR", dataFolder, id);
}

QString filesetRevisionZtdPath(const QString& dataFolder, quint32 id, char kind)
{
    // An 'F' becomes 0 here and so gives an empty text, instead of the fileset folder that
    // filesetFolderPath would name.
    return filesetFolderPath(dataFolder, id, isFork(kind) ? kind : 0, false);
}

QString filesetRevisionZtdTempPath(const QString& dataFolder, quint32 id, char kind)
{
    return filesetRevisionZtdPath(dataFolder, id, kind) + QLatin1String(".tmp");
}

QString adminWorkPath(const QString& dataFolder, quint32 id, char kind)
{
    return filesetFolderPath(dataFolder, id, isFork(kind) ? kind : 0, true);
}

QString filesetContainerPath(const QString& dataFolder, quint32 id, char kind)
{
    switch (kind) {
    case 'D':
    case 'R':
        // Fork D of file 1234 has its CRC in 1200.ZTD/ZT1234C-D, beside the fork ZT1234D itself.
        return fillText("%1/%2.ZTD/ZT%3C-%4", dataFolder, hundredOf(id), id, kind);
    case 'F':
        return fillText("%1/FILESETS/ZT%2C", dataFolder, id);
    case 'X':
        return fillText("%1/FILESETS/temp-ZT%2C", dataFolder, id);
    }
    return {};
}

QString filesetFolderPath(const QString& dataFolder, quint32 id, char kind, bool inAdminWork)
{
    if (isFork(kind))
        return inAdminWork ? fillText("%1/ADMINWORK/ZT%2%3", dataFolder, id, kind)
                           : fillText("%1/%2.ZTD/ZT%3%4", dataFolder, hundredOf(id), id, kind);
    return kind == 'F' ? filesetsZtFolderPath(dataFolder, id) : QString();
}
