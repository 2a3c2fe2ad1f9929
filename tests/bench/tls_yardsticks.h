// Other people's TLS servers, and a client that asks them and ours alike.
#pragma once

#include "runtime/text.h"
#include "support/wait_for.h"
#include "transport/trust/tls_settings.h"

#include <QFile>
#include <QProcess>
#include <QSslCipher>
#include <QSslConfiguration>
#include <QSslSocket>
#include <QTcpServer>

#include <arpa/inet.h>
#include <openssl/ssl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <functional>
#include <stdexcept>

using Clock = std::chrono::steady_clock;

// Takes its time from a steady clock, so setting the system time during a round can't distort the
// result.
inline double secondsSince(Clock::time_point start)
{
    return std::chrono::duration<double>(Clock::now() - start).count();
}

// A blocking client with as little of its own as possible.
class Client {
public:
    // `from` is the local address to bind, so a caller can appear as another loopback address,
    // such as 127.0.0.2. The port is still zero at that moment, which lets the system choose one.
    Client(SSL_CTX* context, quint16 port, quint32 from = INADDR_LOOPBACK)
        : m_socket(::socket(AF_INET, SOCK_STREAM, 0))
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(from);
        ::bind(m_socket, reinterpret_cast<sockaddr*>(&address), sizeof address);
        // From here on the same structure names the server instead of the client's own end.
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        // A failed connection isn't reported here; ask() returns false for it.
        m_connected =
            ::connect(m_socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
        m_tls = SSL_new(context);
        SSL_set_fd(m_tls, m_socket);
    }
    ~Client()
    {
        // SSL_set_fd() leaves the socket in the caller's hands, so SSL_free() doesn't close it and
        // that has to be done separately.
        SSL_free(m_tls);
        ::close(m_socket);
    }
    // A copy would free the same SSL object and close the same descriptor twice. This also rules
    // out moving.
    Client(const Client&) = delete;

    // Whether the answer starts with `beginning` and has at least `size` bytes.
    bool ask(const QByteArray& request, const QByteArray& beginning, qint64 size)
    {
        // The handshake takes place here and not in the constructor, so whoever times ask()
        // measures it too.
        if (!m_connected || SSL_connect(m_tls) != 1 ||
            SSL_write(m_tls, request.constData(), static_cast<int>(request.size())) <= 0)
            return false;
        // One buffer for each thread, since many clients ask at the same time; static, so that 64
        // KiB need not be on the stack.
        static thread_local char buffer[64 * 1024];
        qint64 got = 0;
        while (got < size) {
            const int count = SSL_read(m_tls, buffer, sizeof buffer);
            // Only the first read is compared, and it must hold the whole beginning: a first piece
            // shorter than `beginning` counts as wrong. An end or error before `size` bytes fails
            // as well.
            if (count <= 0 || (got == 0 && !QByteArrayView(buffer, count).startsWith(beginning)))
                return false;
            // Every decrypted byte counts, headers included, and reading stops as soon as `size`
            // is reached.
            got += count;
        }
        return true;
    }

private:
    const int m_socket;
    bool m_connected;
    SSL* m_tls;
};

// The caller owns the context and frees it with SSL_CTX_free(). The default identity loads
// device.crt and device.key from the folder, which the client shows to servers that ask for a
// certificate.
inline SSL_CTX* clientContext(const QString& folder, const QString& identity = "device")
{
    const QString path = folder + '/' + identity;
    SSL_CTX* const context = SSL_CTX_new(TLS_client_method());
    SSL_CTX_use_certificate_file(context, qPrintable(path + ".crt"), SSL_FILETYPE_PEM);
    SSL_CTX_use_PrivateKey_file(context, qPrintable(path + ".key"), SSL_FILETYPE_PEM);
    return context;
}

// A server program of somebody else, ready when its port answers.
class OtherServer {
public:
    OtherServer(const QString& folder, const QString& program, const QStringList& arguments,
                quint16 port)
    {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("LD_LIBRARY_PATH", OPENSSL_LIBRARY_DIR); // the same for everybody
        m_process.setProcessEnvironment(environment);
        // Lets arguments and configuration name files such as server.crt without a path.
        m_process.setWorkingDirectory(folder);
        m_process.setStandardOutputFile("/dev/null");
        m_process.setStandardErrorFile("/dev/null");
        m_process.start(program, arguments);
        // Each try makes a plain TCP connection and gives it 100 ms; the probe is closed again at
        // the end of the try.
        const bool answers = waitFor([&] {
            QTcpSocket probe;
            probe.connectToHost("127.0.0.1", port);
            return probe.waitForConnected(100);
        });
        // The destructor of a half-constructed object doesn't run, but that of m_process does, and
        // it kills the program.
        if (!answers)
            throw std::runtime_error(program.toStdString() + " doesn't answer");
    }
    ~OtherServer()
    {
        m_process.terminate();
        // Waits for the end, so that the program no longer holds its port when the next step
        // begins.
        m_process.waitForFinished();
    }

private:
    QProcess m_process;
};

inline quint16 freePort()
{
    // Without a given port listen() gets a free one from the system. The listener is gone on
    // return, so the other program can bind the port itself.
    QTcpServer server;
    server.listen(QHostAddress::LocalHost);
    return server.serverPort();
}

// Alternates the two sides and prints the median of the rounds' ratios: a machine whose speed
// drifts is the same for both only within a round.
inline void compare(const char* what, const char* other, const char* unit, int rounds,
                    const std::function<double()>& ours, const std::function<double()>& theirs)
{
    // Three rounds with ours at 100, 50, 80 and theirs at 100, 40, 100 give the ratios 1.00, 1.25
    // and 0.80. Printed are the median 1.00, the range 0.80 to 1.25, and the medians 80 and 100.
    // `rounds` must be at least 1.
    std::vector<double> us, them, ratios;
    for (int round = 0; round < rounds; ++round) {
        us.push_back(ours());
        them.push_back(theirs());
        ratios.push_back(us.back() / them.back());
    }
    // Sorting separates the values of a round from each other, so the ratios have to be complete
    // before it.
    for (auto* values : {&us, &them, &ratios})
        std::ranges::sort(*values);
    std::printf("%s: %.2f of %s (rounds from %.2f to %.2f; %.0f and %.0f %s)\n", what,
                ratios[rounds / 2], other, ratios.front(), ratios.back(), us[rounds / 2],
                them[rounds / 2], unit);
}

inline QString cipherList()
{
    // The socket is never connected: it only takes the settings and gives back the resulting
    // names, joined by colons as ssl_ciphers expects them.
    QSslSocket socket;
    applyTlsCipherList(socket);
    QStringList names;
    for (const QSslCipher& cipher : socket.sslConfiguration().ciphers())
        names << cipher.name();
    return names.join(':');
}

// With the certificates of `folder` and our ciphers. `location` says what it answers.
inline OtherServer startNginx(const QString& folder, quint16 port, const char* workers,
                              const QString& location)
{
    QFile configuration(folder + "/nginx.conf");
    configuration.open(QIODevice::WriteOnly);
    // The placeholders are numbered in the order of the arguments, not of the text: port, ciphers,
    // workers, location. "daemon off" keeps nginx the direct child that OtherServer can terminate.
    // Without tickets and session cache every connection needs a full handshake, as the comparison
    // requires.
    configuration.write(fillText(R"(daemon off; user root; worker_processes %3;
pid nginx.pid; error_log stderr;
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
        location / { %4 }
    }
})",
                                 port, cipherList(), workers, location)
                            .toUtf8());
    // Writes out what is still buffered, before nginx reads the file.
    configuration.close();
    // Built directly in the caller's variable, since an object with a QProcess can't be copied.
    return {folder, "nginx", {"-p", folder, "-c", "nginx.conf"}, port};
}

inline qint64 residentKib()
{
    QFile file("/proc/self/statm");
    file.open(QIODevice::ReadOnly);
    // The second field of statm is the resident size in pages: 5000 pages of 4096 bytes are 20000
    // KiB.
    return file.readAll().split(' ').at(1).toLongLong() * sysconf(_SC_PAGESIZE) / 1024;
}
