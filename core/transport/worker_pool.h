// Downloads run for minutes: each gets a thread of its own, from a fixed number, and takes its
// socket along. While more than half of the 128 are free, whoever asks gets one. The other half is
// shared, so that others find workers however slow some peers are: a device that has 16 gets
// another only while more than twice as many are free, a booster may have half of all, and all
// boosters together three quarters, less what devices have beyond 16.
#pragma once

#include "transport/ssl_socket.h"

#include <functional>

// Who asks, as far as it counts for the number of workers.
struct Downloader {
    quint64 certificate = 0; // any number that tells it from others; 0: nobody's, without a limit
    bool isBooster = false;
};

// What a download request asks for.
struct ServerWorkItemNetwork {
    quint32 fileNum = 0;
    quint32 version = 0; // of a fileset; 0 for data and resource forks
    char fork = 0;       // the request's sub-type
    quint8 priority = 0; // 20 when the answer starts with a version-2 reply header, else 10
    quint64 fileOffset = 0;
    quint32 requestType = 0;
    quint64 fileSize = 0;
    quint32 fileCRC = 0; // of the copy that the client has; 0 for none
    ZT::SslSocket* socket = nullptr;
    Downloader downloader = {};
};

// Between host order and big-endian, in place.
void swapServerWorkItemByteOrder(ServerWorkItemNetwork& item);
void dumpServerWorkItem(const ServerWorkItemNetwork& item);

enum class DispatchResult {
    Dispatched = 1,   // the socket now belongs to the worker
    NoFreeWorker = 2, // the socket is still the caller's
    Refused = 5,      // by the filter for the loader
};

// Called on the socket's thread. The caller must not touch the socket after Dispatched.
[[nodiscard]] DispatchResult dispatchRequestToWorkerPool(const BoosterRequest& request,
                                                         ZT::SslSocket* socket,
                                                         bool useLoader = false,
                                                         Downloader downloader = {});

// The same for a request handler, which gives the socket away: where no worker is free, the
// download waits for one for two seconds, and then its connection is closed.
void downloadWhenWorkerIsFree(const BoosterRequest& request, ZT::SslSocket* socket,
                              Downloader downloader);

// The first download then leaves the pool's size as it is, however few files the system allows.
void disableWorkerPoolFileLimitManagement();

class WorkerThreadPool {
public:
    enum ThreadType { Worker = 0, Loader = 1 };

    // Serves one item on a worker's thread, with the blocking calls of its socket. The worker
    // closes the socket afterwards, also after an exception. Set before the first dispatch.
    static void setRequestHandler(std::function<void(ServerWorkItemNetwork&)> handler);

    [[nodiscard]] static DispatchResult dispatchWorkItem(const ServerWorkItemNetwork& item,
                                                         ThreadType type);
    static int runningWorkerCount();
    static int size();

    // Five open files for each worker: fewer workers where the system allows fewer files.
    static void adjustWorkerPoolSize();
    // To 12,288 where that is allowed; returns the limit in force.
    static quint64 raiseOpenFileLimit();

    // Cuts the downloads that still run and waits for their threads, at most five seconds.
    static void stop();

    // The loader takes items in place of the workers, for callers that ask for it. No program does.
    static void setLoaderHandler(ZT::ZtFunctorBase* handler);
    static void setDispatchFilter(std::function<bool(const ServerWorkItemNetwork&)> filter);
};
