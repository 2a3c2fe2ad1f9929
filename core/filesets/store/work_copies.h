// The forks of files in this server's data folder. What consoles upload or copy lies in ADMINWORK,
// as a work copy, until an update of the model publishes it in the store.
//
// A fork is named by its file's id and 'D' (data) or 'R' (resource).
#pragma once

#include <QFile>
#include <QString>

#include <functional>
#include <vector>

QString workCopyPath(quint32 fileId, char fork);
// The work copy if there is one, else the path in the store.
QString latestForkPath(quint32 fileId, char fork);
// The fork in the store if there is one, else the path of the work copy.
QString publishedForkPath(quint32 fileId, char fork);
// Open for reading what these two name, also while an update of the model publishes it.
[[nodiscard]] bool openLatestFork(QFile& file, quint32 fileId, char fork);
[[nodiscard]] bool openPublishedFork(QFile& file, quint32 fileId, char fork);

// The CRC of the fork in the store; 0 when it can't be read.
quint32 filesetRevisionZtdCrc(quint32 fileId, char fork);

// Creates ADMINWORK when it is missing.
[[nodiscard]] bool makeAdminWorkFolder();
// Returns when the names in it are on the disk, as a file's own sync doesn't promise.
[[nodiscard]] bool syncAdminWorkFolder();
// Where a work copy grows. An update of the model publishes none with such a name, and the next
// start removes it.
QString unfinishedCopyPath(const QString& workCopy);

// The work copies that one transaction makes for new rows. They are removed with this object,
// unless it has been told that the transaction was committed.
class WorkCopies {
public:
    // Told of each piece that has been written; false ends the copying.
    using Progress = std::function<bool(qint64 bytes)>;
    static constexpr qint64 kPieceSize = 153600;

    WorkCopies() = default;
    ~WorkCopies() { discard(); }
    WorkCopies(const WorkCopies&) = delete;
    WorkCopies& operator=(const WorkCopies&) = delete;

    // Makes the latest content of one file's fork that of another's, once finish() is called.
    [[nodiscard]] bool copyFork(quint32 fromFileId, quint32 toFileId, char fork,
                                const Progress& progress = {});
    // The same for a file that replaces the other one. It takes neither time nor space where the
    // content can have a second name.
    [[nodiscard]] bool takeOverFork(quint32 fromFileId, quint32 toFileId, char fork);
    // Returns when all contents are on the disk. After a long copy, so that finish() is quick.
    [[nodiscard]] bool flush();
    // Makes them work copies, and returns when that is on the disk: their rows must not outlive
    // them in a power cut. Only under the model's lock, since an update publishes all work copies.
    [[nodiscard]] bool finish();

    void keep(); // those that are finished; no row can tell of the others
    void discard();

private:
    struct Copy {
        QString path;
        QString workCopy;
    };
    std::vector<Copy> m_copies;
    size_t m_flushed = 0; // of them
    size_t m_finished = 0;
};
