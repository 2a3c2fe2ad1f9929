// Any bytes as an installer package and as a zip archive: nothing is made outside the target.

#include "peers/archives.h"
#include "peers/package_readers.h"

#include <QTemporaryDir>

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const QTemporaryDir folder;
    QFile file(folder.filePath("input"));
    // The file stays open while the readers open it by name, so its bytes must be flushed first.
    if (!file.open(QIODevice::WriteOnly) ||
        file.write(reinterpret_cast<const char*>(data), qint64(size)) < 0 || !file.flush())
        std::abort();
    readDebianControl(file.fileName());
    readPkgInstallerInfo(file.fileName());
    QString error;
    const bool isExtracted =
        extractZipArchive(file.fileName(), folder.filePath("target"), true, error);
    // Hidden and System also list dot files and broken links, which an archive could leave beside
    // the target.
    const QStringList made =
        QDir(folder.path())
            .entryList(QDir::AllEntries | QDir::NoDotAndDotDot | QDir::Hidden | QDir::System);
    // Allowed are "input" alone, 1 + 0, or "input" and "target", 1 + 1. An error text must come
    // with failure and never with success.
    if (isExtracted != error.isEmpty() || made.size() != 1 + made.contains("target"))
        std::abort();
    return 0;
}
