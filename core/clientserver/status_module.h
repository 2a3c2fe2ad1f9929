// Transfer counters that relay servers keep over their restarts. A server process only starts them
// at zero; the relay's program adds the thread and a handler that writes its status file.
#pragma once

#include <QByteArray>

#include <functional>
#include <vector>

struct StatusCounters {
    struct Upstream { // one for each server that content comes from
        quint64 filesLoaded = 0;
        quint64 kbLoaded = 0;
        quint64 lastConnectTime = 0; // seconds since 1970
    };
    std::vector<Upstream> upstreams;
    quint32 fileId = 0;
    quint32 serverStatus = 0;
    quint32 rejectedSslConnections = 0;
    quint64 filesRemaining = 0;
    quint64 kbRemaining = 0;
    quint64 filesServed = 0;
    quint64 kbServed = 0;
    quint64 httpDataTransferred = 0;
    quint64 httpDataCacheSize = 0;
    qint64 startTime = 0;
    quint64 freeSpaceAtStart = 0; // of the data folder; known with the thread only
};

// A copy, as they are now.
StatusCounters statusCounters();

// With `startThread` the counters are restored from the relay's status file, and `handler` is
// called every two minutes on a thread named "status".
void initStatusModule(size_t upstreamCount, bool startThread, std::function<void()> handler);

// Sets what the document holds; entries that are missing or of another type change nothing.
void restoreStatusCounters(const QByteArray& document);
