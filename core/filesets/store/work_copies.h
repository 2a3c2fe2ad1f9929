// The forks of files in this server's data folder. What consoles upload or copy lies in ADMINWORK,
// as a work copy, until an update of the model publishes it in the store.
//
// A fork is named by its file's id and 'D' (data) or 'R' (resource).
#pragma once

#include <QStringList>

#include <functional>

QString workCopyPath(quint32 fileId, char fork);
// The work copy if there is one, else the path in the store.
QString latestForkPath(quint32 fileId, char fork);
// The fork in the store if there is one, else the path of the work copy.
QString publishedForkPath(quint32 fileId, char fork);

// The CRC of the fork in the store; 0 when it can't be read.
quint32 filesetRevisionZtdCrc(quint32 fileId, char fork);

// Creates ADMINWORK when it is missing.
[[nodiscard]] bool makeAdminWorkFolder();
// Removes all work copies.
void cleanAdminWorkFolder();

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

    // Makes the latest content of one file's fork the work copy of another's.
    [[nodiscard]] bool copyFork(quint32 fromFileId, quint32 toFileId, char fork,
                                const Progress& progress = {});
    // Returns when all copies are on the disk: their rows must not outlive them in a power cut.
    [[nodiscard]] bool flush();

    void keep();
    void discard();

private:
    QStringList m_paths;
    qsizetype m_flushed = 0; // of them
};
