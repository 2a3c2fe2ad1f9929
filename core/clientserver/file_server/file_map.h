// What the process knows of the store's forks without looking again: their sizes, and which are
// missing. A fork is named by its file's id and 'D' or 'R'. Any thread may call.
#pragma once

#include "runtime/process/action_dispatcher.h"

#include <QObject>

#include <mutex>
#include <optional>
#include <unordered_set>

void recordKnownFileSize(quint32 fileId, char fork, quint64 size); // the first size stays
std::optional<quint64> knownFileSize(quint32 fileId, char fork);
void recordMissingFile(quint32 fileId, char fork);
bool isKnownMissingFile(quint32 fileId, char fork);
// After it has turned out to be otherwise.
void forgetFile(quint32 fileId, char fork);
// With every new model, which may have replaced any fork.
void clearFileMap();

// Fills the map in the background, and forgets the missing forks once a day.
class ServerFileMapWorker : public QObject {
public:
    static ServerFileMapWorker& instance(); // on the main thread
    ServerFileMapWorker();

    static void enqueueFileCheck(quint32 fileId, char fork, const QString& dataFolder)
    {
        instance().enqueue(fileId, fork, dataFolder);
    }
    // Adds nothing for a fork that waits already.
    void enqueue(quint32 fileId, char fork, const QString& dataFolder);

private:
    std::mutex m_mutex;
    std::unordered_set<quint64> m_queued;
    ZT::ActionDispatcher m_thread{"file-map", 1}; // last: it uses the others
};
