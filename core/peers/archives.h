// Archives that come from outside, read with libarchive, and zip archives of our own.
#pragma once

#include <QByteArray>
#include <QDateTime>
#include <QList>

#include <clocale>
#include <memory>

struct archive;
struct archive_entry;

// A reader or a writer.
struct ArchiveDeleter {
    void operator()(archive* handle) const;
};
using Archive = std::unique_ptr<archive, ArchiveDeleter>;

// libarchive turns names into the locale's encoding and fails on those that don't fit, and a
// service often has none but ASCII. While this lives, the calling thread's is UTF-8.
class Utf8Names {
public:
    Utf8Names();
    ~Utf8Names() { uselocale(m_usual); }
    Q_DISABLE_COPY_MOVE(Utf8Names)

private:
    locale_t m_usual;
};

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
