// The TLS road against what others make of the same certificates, keys and ciphers: new connections
// against nginx (apt-get install nginx-light), one long answer against `openssl s_server`. Each
// side has one thread; the rounds alternate, so that both see the same machine. An answer that is
// wrong or incomplete ends the run.
#include "runtime/log.h"
#include "runtime/text.h"
#include "support/tls_server.h"
#include "transport/booster_writer.h"
#include "transport/trust/tls_settings.h"
#include "transport/worker_pool.h"

#include <QEventLoop>
#include <QFile>
#include <QProcess>
#include <QSslCipher>

#include <arpa/inet.h>
#include <openssl/ssl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <stdexcept>
#include <thread>

using ZT::SslSocket;

namespace {

constexpr int kRounds = 41;
constexpr int kClientThreads = 12; // enough to keep either server busy all the time
constexpr int kConnections = 40;   // a round and thread
constexpr qint64 kAnswerSize = 20;
constexpr qint64 kBulkSize = 128 << 20;
constexpr int kIdle = 400;

using Clock = std::chrono::steady_clock;

double secondsSince(Clock::time_point start)
{
    return std::chrono::duration<double>(Clock::now() - start).count();
}

// A blocking client with as little of its own as possible.
class Client {
public:
    Client(SSL_CTX* context, quint16 port) : m_socket(::socket(AF_INET, SOCK_STREAM, 0))
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        m_connected =
            ::connect(m_socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
        m_tls = SSL_new(context);
        SSL_set_fd(m_tls, m_socket);
    }
    ~Client()
    {
        SSL_free(m_tls);
        ::close(m_socket);
    }
    Client(const Client&) = delete;

    // Whether the answer starts with `beginning` and has at least `size` bytes.
    bool ask(const QByteArray& request, const QByteArray& beginning, qint64 size)
    {
        if (!m_connected || SSL_connect(m_tls) != 1 ||
            SSL_write(m_tls, request.constData(), static_cast<int>(request.size())) <= 0)
            return false;
        static thread_local char buffer[64 * 1024];
        qint64 got = 0;
        while (got < size) {
            const int count = SSL_read(m_tls, buffer, sizeof buffer);
            if (count <= 0 || (got == 0 && !QByteArrayView(buffer, count).startsWith(beginning)))
                return false;
            got += count;
        }
        return true;
    }

private:
    const int m_socket;
    bool m_connected;
    SSL* m_tls;
};

SSL_CTX* clientContext(const QString& folder)
{
    SSL_CTX* const context = SSL_CTX_new(TLS_client_method());
    SSL_CTX_use_certificate_file(context, qPrintable(folder + "/device.crt"), SSL_FILETYPE_PEM);
    SSL_CTX_use_PrivateKey_file(context, qPrintable(folder + "/device.key"), SSL_FILETYPE_PEM);
    return context;
}

// Runs `work` beside the event loop that the server needs.
void runBeside(const std::function<void()>& work)
{
    QEventLoop loop;
    std::thread thread([&] {
        work();
        QMetaObject::invokeMethod(&loop, &QEventLoop::quit, Qt::QueuedConnection);
    });
    loop.exec();
    thread.join();
}

// The clients are a process of their own, so that neither server shares its libraries with them:
// `program connect PORT FOLDER REQUEST BEGINNING`.
double connectionsPerSecond(quint16 port, const QByteArray& request, const QByteArray& beginning)
{
    QProcess clients;
    QEventLoop loop; // accepts for our server
    QObject::connect(&clients, &QProcess::finished, &loop, &QEventLoop::quit);
    clients.start(
        QCoreApplication::applicationFilePath(),
        {"connect", QString::number(port), TlsServer::ca().folder(), request.toHex(), beginning});
    loop.exec();
    if (clients.exitStatus() != QProcess::NormalExit || clients.exitCode() != 0)
        throw std::runtime_error("not every connection got its answer");
    return clients.readAll().toDouble();
}

int openConnections(SSL_CTX* context, quint16 port, const QByteArray& request,
                    const QByteArray& beginning)
{
    std::atomic<int> answered{0};
    const auto start = Clock::now();
    std::vector<std::thread> threads;
    for (int i = 0; i < kClientThreads; ++i)
        threads.emplace_back([&] {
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

// A server program of somebody else, ready when its port answers.
class OtherServer {
public:
    OtherServer(const QString& program, const QStringList& arguments, quint16 port)
    {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("LD_LIBRARY_PATH", OPENSSL_LIBRARY_DIR); // the same for everybody
        m_process.setProcessEnvironment(environment);
        m_process.setWorkingDirectory(TlsServer::ca().folder());
        m_process.setStandardOutputFile("/dev/null");
        m_process.setStandardErrorFile("/dev/null");
        m_process.start(program, arguments);
        const bool answers = waitFor([&] {
            QTcpSocket probe;
            probe.connectToHost("127.0.0.1", port);
            return probe.waitForConnected(100);
        });
        if (!answers)
            throw std::runtime_error(program.toStdString() + " doesn't answer");
    }
    ~OtherServer()
    {
        m_process.terminate();
        m_process.waitForFinished();
    }

private:
    QProcess m_process;
};

quint16 freePort()
{
    QTcpServer server;
    server.listen(QHostAddress::LocalHost);
    return server.serverPort();
}

// Alternates the two sides and prints the median of the rounds' ratios: a machine whose speed
// drifts is the same for both only within a round.
void compare(const char* what, const char* other, const char* unit,
             const std::function<double()>& ours, const std::function<double()>& theirs)
{
    std::vector<double> us, them, ratios;
    for (int round = 0; round < kRounds; ++round) {
        us.push_back(ours());
        them.push_back(theirs());
        ratios.push_back(us.back() / them.back());
    }
    for (auto* values : {&us, &them, &ratios})
        std::ranges::sort(*values);
    std::printf("%s: %.2f of %s (rounds from %.2f to %.2f; %.0f and %.0f %s)\n", what,
                ratios[kRounds / 2], other, ratios.front(), ratios.back(), us[kRounds / 2],
                them[kRounds / 2], unit);
}

QString cipherList()
{
    QSslSocket socket;
    applyTlsCipherList(socket);
    QStringList names;
    for (const QSslCipher& cipher : socket.sslConfiguration().ciphers())
        names << cipher.name();
    return names.join(':');
}

void compareConnections()
{
    const TlsServer server([](SslSocket*& socket) {
        BoosterRequest request;
        readBoosterRequest(*socket, request);
        socket->write(BoosterReply(request));
        SslSocket::closeAndDeleteSocket(socket);
    });
    const quint16 port = freePort();
    QFile configuration(TlsServer::ca().path("nginx.conf"));
    configuration.open(QIODevice::WriteOnly);
    configuration.write(fillText(R"(daemon off; worker_processes 1; pid nginx.pid; error_log stderr;
events { worker_connections 4096; }
http {
    access_log off;
    server {
        listen 127.0.0.1:%1 ssl backlog=512;
        ssl_certificate server.crt;
        ssl_certificate_key server.key;
        ssl_client_certificate ca_for_clients.crt;
        ssl_verify_client on;
        ssl_protocols TLSv1.2 TLSv1.3;
        ssl_ciphers %2;
        ssl_prefer_server_ciphers on;
        ssl_session_tickets off;
        ssl_session_cache off;
        keepalive_timeout 0;
        location / { return 200 "twenty bytes of text"; }
    }
})",
                                 port, cipherList())
                            .toUtf8());
    configuration.close();
    const OtherServer nginx("nginx", {"-p", TlsServer::ca().folder(), "-c", "nginx.conf"}, port);
    compare(
        "new connections", "nginx", "a second",
        [&] { return connectionsPerSecond(server.port(), requestBytes("ZBHB"), "ZeToZBHB"); },
        [&] {
            return connectionsPerSecond(port, "GET / HTTP/1.0\r\nHost: localhost\r\n\r\n",
                                        "HTTP/1.1 200");
        });
}

void compareBulk(SSL_CTX* context)
{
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
    QFile file(TlsServer::ca().path("bulk"));
    file.open(QIODevice::WriteOnly);
    file.resize(kBulkSize);
    const quint16 port = freePort();
    const OtherServer other(OPENSSL_PROGRAM,
                            {"s_server", "-accept", QString::number(port), "-cert", "server.crt",
                             "-key", "server.key", "-WWW", "-quiet"},
                            port);
    compare(
        "one long answer", "openssl s_server", "MiB/s",
        [&] {
            return mebibytesPerSecond(context, server.port(), requestBytes("dlFI", 'D'),
                                      QByteArray(20, '\0'));
        },
        [&] {
            return mebibytesPerSecond(context, port, "GET /bulk HTTP/1.0\r\n\r\n", "HTTP/1.0 200");
        });
}

qint64 residentKib()
{
    QFile file("/proc/self/statm");
    file.open(QIODevice::ReadOnly);
    return file.readAll().split(' ').at(1).toLongLong() * sysconf(_SC_PAGESIZE) / 1024;
}

// The clients are a process of their own: `program idle PORT`.
void printIdleMemory(const QString& program)
{
    std::atomic<int> open{0};
    const TlsServer server([&](SslSocket*& socket) {
        BoosterRequest request;
        readBoosterRequest(*socket, request);
        socket->setStaleCheck(true);
        socket->write(BoosterReply(request));
        ++open;
    });
    const qint64 before = residentKib();
    QProcess clients;
    clients.start(program, {"idle", QString::number(server.port()), TlsServer::ca().folder()});
    if (!waitFor([&] { return open == kIdle; }))
        throw std::runtime_error("not every idle connection was opened");
    std::printf("an idle connection: %.0f KiB\n", double(residentKib() - before) / open);
    clients.closeWriteChannel();
    clients.waitForFinished();
}

int holdConnections(SSL_CTX* context, quint16 port)
{
    std::vector<std::unique_ptr<Client>> clients;
    for (int i = 0; i < kIdle; ++i) {
        clients.push_back(std::make_unique<Client>(context, port));
        if (!clients.back()->ask(requestBytes("ZBSI"), "ZeToZBSI", kAnswerSize))
            return 1;
    }
    return std::getchar() == EOF ? 0 : 1;
}

} // namespace

int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    const QStringList arguments = application.arguments();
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
