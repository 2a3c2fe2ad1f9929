#include "store.h"

#include "admindb/content/content_changes.h"
#include "filesets/store/container_builder.h"
#include "filesets/store/container_reader.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/store_files.h"
#include "filesets/store/work_copies.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "runtime/paths.h"

#include <QRegularExpression>
#include <QSaveFile>
#include <QtEndian>

#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

namespace {

const QString& dataFolder()
{
    return serverPaths().dataFolder;
}

fs::path native(const QString& path)
{
    return QFile::encodeName(path).toStdString();
}

fs::path forkPath(const Fork& fork)
{
    return native(filesetRevisionZtdPath(dataFolder(), fork.fileId, fork.kind));
}

fs::path sideFilePath(quint32 id, char kind)
{
    return native(filesetContainerPath(dataFolder(), id, kind));
}

void require(bool isDone, const char* what, const QString& path)
{
    if (!isDone)
        throw std::runtime_error(fillText("cannot %1 %2", what, path).toStdString());
}

// Calls `putInPlace` for the content while no side file is there: a device that has the old content
// must never be told its CRC for the new one.
template <typename Action>
void replaceWithSideFile(const fs::path& sideFile, quint32 crc, Action putInPlace)
{
    const fs::path temporary = fs::path(sideFile) += ".tmp";
    const quint32 stored = qToBigEndian(crc);
    require(
        std::ofstream(temporary).write(reinterpret_cast<const char*>(&stored), 4).flush().good(),
        "write", QFile::decodeName(temporary.c_str()));
    fs::remove(sideFile);
    putInPlace();
    fs::rename(temporary, sideFile);
}

quint32 crcOf(const QString& path)
{
    const std::optional<quint32> crc = tryCrc32OfFile(path);
    require(crc.has_value(), "read", path);
    return *crc;
}

// Uploads that aren't complete have longer names.
std::vector<Fork> listWorkCopies()
{
    static const QRegularExpression forkName(QStringLiteral("\\AZT([1-9][0-9]*)([DR])\\z"));
    std::vector<Fork> forks;
    for (const QString& name : QDir(adminWorkFolderPath(dataFolder())).entryList(QDir::Files)) {
        const QRegularExpressionMatch match = forkName.match(name);
        if (const quint32 id = match.captured(1).toUInt())
            forks.push_back({id, match.captured(2).at(0).toLatin1()});
    }
    return forks;
}

// As a second name of the same file, which takes neither time nor space: a work copy is only ever
// replaced, never written again.
void publishFork(const Fork& fork)
{
    const QString workCopy = workCopyPath(fork.fileId, fork.kind);
    const fs::path temporary =
        native(filesetRevisionZtdTempPath(dataFolder(), fork.fileId, fork.kind));
    fs::create_directories(temporary.parent_path());
    fs::remove(temporary);
    fs::create_hard_link(native(workCopy), temporary);
    replaceWithSideFile(sideFilePath(fork.fileId, fork.kind), crcOf(workCopy),
                        [&] { fs::rename(temporary, forkPath(fork)); });
    fs::remove(temporary); // still there when a killed run has published the same file
}

void publishContainer(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId)
{
    QSaveFile file(filesetsTempZtFolderPath(dataFolder(), revisionId));
    require(file.open(QIODevice::WriteOnly) &&
                buildFilesetContainer(connection, revisionId, file) && file.commit(),
            "write", file.fileName());
    replaceWithSideFile(sideFilePath(revisionId, 'F'), crcOf(file.fileName()), [&] {
        fs::rename(native(file.fileName()), native(filesetsZtFolderPath(dataFolder(), revisionId)));
    });
}

std::vector<quint32> containerIds()
{
    bool isComplete = false;
    std::vector<quint32> ids;
    for (const auto& [id, path] : scanFilesetFolders(&isComplete))
        ids.push_back(id);
    require(isComplete, "list", filesetsFolderPath(dataFolder()));
    return ids;
}

// A run that wasn't committed has left its containers with a version that no manifest names.
bool isAhead(quint32 revisionId, quint32 version)
{
    FilesetContainerDescriptor container{revisionId,
                                         filesetsZtFolderPath(dataFolder(), revisionId)};
    try {
        readFilesetContainerHeader(container);
    } catch (const ContainerError&) {
        return false;
    }
    return container.header.revisionVersion > version;
}

IDSet revisionsWithContainer(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseQuery revisions(
        connection, "SELECT id, version FROM admin.fileset_revision WHERE id = ANY(?::bigint[])");
    revisions.addBindValue(ZT::idArray(containerIds()));
    IDSet ids;
    while (revisions.next()) {
        if (!isAhead(revisions.valueUInt(0), revisions.valueUInt(1)))
            ids.insert(revisions.valueUInt(0));
    }
    return ids;
}

} // namespace

std::vector<Fork> publishContent(const ZT::DatabaseConnectionPtr& connection)
{
    fs::create_directories(native(filesetsFolderPath(dataFolder())));
    const std::vector<Fork> forks = listWorkCopies();
    IDSet files;
    for (const Fork& fork : forks) {
        publishFork(fork);
        files.insert(fork.fileId);
    }
    ZT::DatabaseQuery changed(
        connection,
        "UPDATE admin.fileset_revision SET version = version + 1, modified_flag = 0 "
        "WHERE modified_flag <> 0 OR id <> ALL(?::bigint[]) "
        "OR id IN (SELECT fileset_revision_id FROM admin.file WHERE id = ANY(?::bigint[])) "
        "RETURNING id");
    changed.bindValues(ZT::idArray(revisionsWithContainer(connection)), ZT::idArray(files));
    while (changed.next())
        publishContainer(connection, changed.valueUInt(0));
    return forks;
}

void removeLeftovers(const ZT::DatabaseConnectionPtr& connection, const std::vector<Fork>& forks)
{
    ZT::DatabaseTransaction transaction(QStringLiteral("tidy the store"), connection);
    lockFilesetContent(connection); // no upload ends between the look and the removal
    for (const Fork& fork : forks) {
        const fs::path workCopy = native(workCopyPath(fork.fileId, fork.kind));
        if (std::error_code isGone; fs::equivalent(workCopy, forkPath(fork), isGone))
            fs::remove(workCopy);
    }

    ZT::DatabaseQuery revisions(
        connection, "SELECT unnest(?::bigint[]) EXCEPT SELECT id FROM admin.fileset_revision");
    revisions.addBindValue(ZT::idArray(containerIds()));
    while (revisions.next()) {
        fs::remove(sideFilePath(revisions.valueUInt(0), 'F'));
        fs::remove(native(filesetsZtFolderPath(dataFolder(), revisions.valueUInt(0))));
    }

    ZT::DatabaseQuery files(connection,
                            "WITH gone AS (DELETE FROM admin.file_id_delete_cache RETURNING *) "
                            "SELECT file_id FROM gone "
                            "WHERE NOT EXISTS (SELECT FROM admin.file WHERE id = file_id)");
    while (files.next()) {
        for (const char kind : {'D', 'R'}) {
            fs::remove(sideFilePath(files.valueUInt(0), kind));
            fs::remove(forkPath({files.valueUInt(0), kind}));
        }
    }
    transaction.commit();
}
