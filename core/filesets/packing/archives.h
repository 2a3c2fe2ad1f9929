// Archives that come from outside, read with libarchive, and zip archives of our own.
#pragma once

#include <QByteArray>
#include <QDateTime>
#include <QList>

#include <memory>

struct archive;
struct archive_entry;

// A reader or a writer.
struct ArchiveDeleter {
    void operator()(archive* handle) const;
};
using Archive = std::unique_ptr<archive, ArchiveDeleter>;

QString archiveErrorString(archive* handle);

// The data of the entry that the reader stands on; empty when it is cut short or above 64 MiB.
QByteArray readArchiveEntryData(archive* reader, archive_entry* entry);

// Nothing is made outside the target, or through a link below it. It ends at the first entry that
// fails; those before it stay.
[[nodiscard]] bool extractZipArchive(const QString& archivePath, const QString& targetFolder,
                                     bool skipMacMetadata, QString& errorText);

struct ZipEntry {
    QString name;
    QByteArray contents;
    QDateTime modified;
};
[[nodiscard]] bool createZipArchive(const QList<ZipEntry>& entries, QByteArray& zipBytes,
                                    QString& errorText);
