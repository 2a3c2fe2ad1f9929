// The TLS road against what others make of the same certificates, keys and ciphers: new connections
// against nginx (apt-get install nginx-light), one long answer against `openssl s_server`. Each
// side has one thread; the rounds alternate, so that both see the same machine. An answer that is
// wrong or incomplete ends the run.
#include "bench/tls_yardsticks.h"
#include "runtime/log.h"
#include "support/tls_server.h"
#include "transport/booster_writer.h"
#include "transport/worker_pool.h"

#include <QEventLoop>
#include <QFile>
#include <QProcess>

#include <csignal>
#include <cstdio>
#include <stdexcept>
#include <thread>

using ZT::SslSocket;

namespace {

// An odd number gives a true middle value: of 41 sorted ratios compare() takes index 20, with 20
// on either side.
constexpr int kRounds = 41;
constexpr int kClientThreads = 12; // enough to keep either server busy all the time
// With 12 threads this makes 480 connections a round, and openConnections() succeeds only if all
// 480 are answered.
constexpr int kConnections = 40;   // a round and thread
constexpr qint64 kAnswerSize = 20;
// 128 << 20 is 134217728 bytes, or 128 MiB. It is the size of the file, of what the worker copies
// and of what the client must receive.
constexpr qint64 kBulkSize = 128 << 20;
// Parent and child are the same program and share this number: holdConnections() opens so many,
// and printIdleMemory() waits for exactly so many.
constexpr int kIdle = 400;

// Runs `work` beside the event loop that the server needs.
void runBeside(const std::function<void()>& work)
{
    // The client blocks, so in this thread it would keep the server's events from being handled.
    // `work` must not throw, because an exception that leaves a std::thread ends the process;
    // callers store the outcome and throw afterwards.
    QEventLoop loop;
    std::thread thread([&] {
        work();
        // Queued, because `work` may end before exec() has begun. A direct quit() would then have
        // no effect, whereas the posted call waits until the loop runs.
        QMetaObject::invokeMethod(&loop, &QEventLoop::quit, Qt::QueuedConnection);
    });
    loop.exec();
    // The thread may still be inside invokeMethod() when the loop ends, and it refers to `loop`
    // and `work`, so neither may go before it has finished.
    thread.join();
}

// The clients are a process of their own, so that neither server shares its libraries with them:
// `program connect PORT FOLDER REQUEST BEGINNING`.
double connectionsPerSecond(quint16 port, const QByteArray& request, const QByteArray& beginning)
{
    QProcess clients;
    QEventLoop loop; // accepts for our server
    QObject::connect(&clients, &QProcess::finished, &loop, &QEventLoop::quit);
    // The request travels as hex because it may hold bytes, such as zero, that a program argument
    // can't carry. main() reads the values by position: port 2, folder 3, request 4, beginning 5.
    clients.start(
        QCoreApplication::applicationFilePath(),
        {"connect", QString::number(port), TlsServer::ca().folder(), request.toHex(), beginning});
    loop.exec();
    // openConnections() returns 1 as soon as one answer is missing, so a rate from a partly failed
    // round never reaches the medians.
    if (clients.exitStatus() != QProcess::NormalExit || clients.exitCode() != 0)
        throw std::runtime_error("not every connection got its answer");
    return clients.readAll().toDouble();
}

// Runs in the child process. Its standard output is the result that connectionsPerSecond() parses,
// so nothing else may be printed there.
int openConnections(SSL_CTX* context, quint16 port, const QByteArray& request,
                    const QByteArray& beginning)
{
    std::atomic<int> answered{0};
    const auto start = Clock::now();
    std::vector<std::thread> threads;
    for (int i = 0; i < kClientThreads; ++i)
        threads.emplace_back([&] {
            // The Client is a temporary and is gone at the end of the statement, so each turn pays
            // for a new TCP connection and TLS handshake. ask() adds 1 for a right answer and 0
            // for a wrong one.
            for (int n = 0; n < kConnections; ++n)
                answered += Client(context, port).ask(request, beginning, kAnswerSize);
        });
    for (std::thread& thread : threads)
        thread.join();
    std::printf("%f", answered / secondsSince(start));
    return answered == kClientThreads * kConnections ? 0 : 1;
}

double mebibytesPerSecond(SSL_CTX* context, quint16 port, const QByteArray& request,
                          const QByteArray& beginning)
{
    // Zero marks failure, since the thread can't throw to the caller. The time includes the
    // handshake; 128 MiB in half a second gives 256.
    double result = 0;
    runBeside([&] {
        const auto start = Clock::now();
        if (Client(context, port).ask(request, beginning, kBulkSize))
            result = kBulkSize / secondsSince(start) / (1 << 20);
    });
    if (result == 0)
        throw std::runtime_error("the long answer is wrong or incomplete");
    return result;
}

void compareConnections()
{
    // Answers and closes in the thread of the event loop, without the worker pool, which is the
    // counterpart of nginx with its single worker process.
    const TlsServer server([](SslSocket*& socket) {
        BoosterRequest request;
        readBoosterRequest(*socket, request);
        socket->write(BoosterReply(request));
        SslSocket::closeAndDeleteSocket(socket);
    });
    const quint16 port = freePort();
    // Lives until the end of the function; its destructor then stops nginx.
    const OtherServer nginx =
        startNginx(TlsServer::ca().folder(), port, "1", R"(return 200 "twenty bytes of text";)");
    compare(
        "new connections", "nginx", "a second", kRounds,
        [&] { return connectionsPerSecond(server.port(), requestBytes("ZBHB"), "ZeToZBHB"); },
        [&] {
            // nginx puts HTTP/1.1 in its status line even when asked with HTTP/1.0, hence the
            // different version in the expected beginning.
            return connectionsPerSecond(port, "GET / HTTP/1.0\r\nHost: localhost\r\n\r\n",
                                        "HTTP/1.1 200");
        });
}

void compareBulk(SSL_CTX* context)
{
    // Set before the server exists, so that no request can reach the pool without it. The event
    // loop only reads the request and hands over the socket; a worker opens the file and sends it.
    WorkerThreadPool::setRequestHandler([](ServerWorkItemNetwork& item) {
        QFile file(TlsServer::ca().path("bulk"));
        file.open(QIODevice::ReadOnly);
        (void)copyDeviceToSocket(*item.socket, file, kBulkSize);
    });
    const TlsServer server([](SslSocket*& socket) {
        BoosterRequest request;
        readBoosterRequest(*socket, request);
        (void)dispatchRequestToWorkerPool(request, socket);
    });
    // Growing an empty file by resize() fills it with zeros, which is why our answer is expected
    // to begin with 20 zero bytes. Both servers send this one file.
    QFile file(TlsServer::ca().path("bulk"));
    file.open(QIODevice::WriteOnly);
    file.resize(kBulkSize);
    const quint16 port = freePort();
    // With -WWW the program serves files relative to its working directory, which OtherServer sets
    // to the folder that holds "bulk" and the certificates.
    const OtherServer other(TlsServer::ca().folder(), OPENSSL_PROGRAM,
                            {"s_server", "-accept", QString::number(port), "-cert", "server.crt",
                             "-key", "server.key", "-WWW", "-quiet"},
                            port);
    compare(
        "one long answer", "openssl s_server", "MiB/s", kRounds,
        [&] {
            return mebibytesPerSecond(context, server.port(), requestBytes("dlFI", 'D'),
                                      QByteArray(20, '\0'));
        },
        [&] {
            return mebibytesPerSecond(context, port, "GET /bulk HTTP/1.0\r\n\r\n", "HTTP/1.0 200");
        });
}

// The clients are a process of their own: `program idle PORT`.
void printIdleMemory(const QString& program)
{
    std::atomic<int> open{0};
    // The handler doesn't close the socket, so each connection stays open after its answer. The
    // count goes up last, when the reply has been written.
    const TlsServer server([&](SslSocket*& socket) {
        BoosterRequest request;
        readBoosterRequest(*socket, request);
        socket->setStaleCheck(true);
        socket->write(BoosterReply(request));
        ++open;
    });
    // Taken once the server is set up, so that only the connections count. If memory then grows by
    // 20000 KiB over 400 connections, the result is 50 KiB each.
    const qint64 before = residentKib();
    QProcess clients;
    clients.start(program, {"idle", QString::number(server.port()), TlsServer::ca().folder()});
    if (!waitFor([&] { return open == kIdle; }))
        throw std::runtime_error("not every idle connection was opened");
    std::printf("an idle connection: %.0f KiB\n", double(residentKib() - before) / open);
    // The end of its input is the child's signal to leave: getchar() in holdConnections() returns
    // EOF and the clients are destroyed.
    clients.closeWriteChannel();
    clients.waitForFinished();
}

int holdConnections(SSL_CTX* context, quint16 port)
{
    // Pointers, because a Client can be neither copied nor moved, as a growing vector would
    // require.
    std::vector<std::unique_ptr<Client>> clients;
    for (int i = 0; i < kIdle; ++i) {
        clients.push_back(std::make_unique<Client>(context, port));
        if (!clients.back()->ask(requestBytes("ZBSI"), "ZeToZBSI", kAnswerSize))
            return 1;
    }
    // Blocks with all connections open until the parent closes the pipe. Any real input counts as
    // an error.
    return std::getchar() == EOF ? 0 : 1;
}

} // namespace

// One program plays both sides. Started by itself with a mode, a port and a folder, it has at
// least four arguments, counting its own name, and acts as the client; otherwise it runs the
// servers and the comparisons.
int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    const QStringList arguments = application.arguments();
    // Writing to a connection that the other side has closed would otherwise end the process; now
    // the write just fails.
    signal(SIGPIPE, SIG_IGN);
    if (arguments.size() > 3) {
        SSL_CTX* const context = clientContext(arguments[3]);
        const quint16 port = arguments[2].toUShort();
        return arguments[1] == "idle"
                   ? holdConnections(context, port)
                   : openConnections(context, port,
                                     QByteArray::fromHex(arguments.value(4).toLatin1()),
                                     arguments.value(5).toLatin1());
    }
    setLogLevel(kLogInfo); // as the servers run
    ZT::SslServer::instance().setMaxConnections(1000);
    SSL_CTX* const context = clientContext(TlsServer::ca().folder());
    int status = 0;
    try {
        // Comes before the comparisons, because memory that they freed could be used again by the
        // idle connections and hide part of their cost.
        printIdleMemory(arguments.first());
        compareConnections();
        compareBulk(context);
    } catch (const std::runtime_error& error) {
        std::fprintf(stderr, "%s\n", error.what());
        status = 1;
    }
    SSL_CTX_free(context);
    return status;
}
