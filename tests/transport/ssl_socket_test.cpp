/*
 * Exercises SslSocket's blocking reads, writes, waits and bandwidth limit over TLS connections on
 * the loopback interface. ConsoleServer hands each accepted descriptor to a new std::thread, which
 * builds the socket, starts the encryption and runs the lambda of the test, while the test body
 * plays the other end through a TlsPeer. The lambdas use locals of the test by reference, so the
 * server is declared after these: its destructor joins the threads before the locals go.
 */
#include "transport/ssl_socket.h"

#include "support/tls_server.h"
#include "transport/trust/server_identity.h"

#include <QBuffer>
#include <QSslConfiguration>

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include <zlib.h>

using ZT::SslSocket;
using ZT::SslSocketMode;

namespace {

// A server that gives each connection a thread without an event loop, as the admin server does.
class ConsoleServer : public QTcpServer {
public:
    explicit ConsoleServer(std::function<void(SslSocket&)> serve) : m_serve(std::move(serve))
    {
        // Has to come before the first connection: startServerEncryption() is given nothing but
        // the socket and takes the certificate and key from here.
        const TestCa& ca = TlsServer::ca();
        EXPECT_TRUE(setServerIdentity({ca.certificate("server"), {}, ca.key("server")}));
        EXPECT_TRUE(listen(QHostAddress::LocalHost));
    }
    ~ConsoleServer() override
    {
        // Destroying a std::thread that is still joinable ends the process. The join waits until
        // m_serve returns, so the tests declare their TlsPeer after the server and it is destroyed
        // first.
        for (std::thread& thread : m_threads)
            thread.join();
    }

protected:
    void incomingConnection(qintptr descriptor) override
    {
        // Only the descriptor crosses over: a QObject belongs to the thread that constructs it, so
        // the socket is made inside.
        m_threads.emplace_back([this, descriptor] {
            SslSocket socket(SslSocketMode::Usual, false, true);
            socket.setSocketDescriptor(descriptor);
            startServerEncryption(socket);
            m_serve(socket);
        });
    }

private:
    const std::function<void(SslSocket&)> m_serve;
    std::vector<std::thread> m_threads;
};

// The i / 256 term shifts each block of 256 bytes, so a lost or doubled block shows up in a
// comparison. Byte 1 is 31 and byte 256 is 1, not 0 again; the sequence repeats after 65536 bytes.
QByteArray pattern(qsizetype size)
{
    QByteArray bytes(size, Qt::Uninitialized);
    for (qsizetype i = 0; i < size; ++i)
        bytes[i] = static_cast<char>(i * 31 + i / 256);
    return bytes;
}

} // namespace

TEST(SslSocket, needs_no_event_loop_for_its_blocking_calls)
{
    const QByteArray upload = pattern(3'000'000);
    ConsoleServer server([&](SslSocket& socket) {
        EXPECT_TRUE(socket.peerCertificate().isNull());
        for (int i = 0; i < 3; ++i) {
            quint32 length = 0;
            if (readFrameHeader(socket, length, kIoTimeoutMs) != FrameResult::Complete)
                return;
            const QByteArray name = socket.read(length);
            QBuffer file;
            file.open(QIODevice::WriteOnly);
            quint32 crc = 0;
            EXPECT_EQ(socket.copyToDevice(file, upload.size(), &crc), 0);
            EXPECT_EQ(crc, crc32_z(0, reinterpret_cast<const Bytef*>(upload.constData()),
                                   static_cast<size_t>(upload.size())));
            // Sends the name back behind its length, so the peer gets the very frame it sent.
            EXPECT_TRUE(writeByteArrayImpl(name, socket, kIoTimeoutMs, false));
            EXPECT_EQ(socket.writeRawData(file.data().constData(), file.size()), file.size());
        }
        char more;
        // Blocks until the peer disconnects after its third round.
        EXPECT_EQ(socket.readRawData(&more, 1), -1); // the peer is gone
        EXPECT_EQ(socket.writeRawData(&more, 1), -1);
        EXPECT_EQ(socket.write(BoosterReply()), -1);
    });
    // With a certificate that nobody asks for.
    TlsPeer console(server.serverPort());
    for (const char* name : {"first", "second", "third"}) {
        // Four length bytes, most significant first, then the name: "first" starts with 0, 0, 0,
        // 5.
        QByteArray frame(4, '\0');
        frame[3] = static_cast<char>(qstrlen(name));
        frame += name;
        console.send(frame + upload);
        EXPECT_EQ(console.read(frame.size()), frame);
        EXPECT_TRUE(console.read(upload.size()) == upload);
    }
    console.socket().disconnectFromHost();
    EXPECT_TRUE(console.isCutOff());
}

TEST(SslSocket, keeps_to_its_bandwidth)
{
    // The second limit is above one chunk a second.
    for (const int limit : {200, 2048}) {
        // Brings the time out of the server's thread; get() waits for it. A promise can be set
        // once, hence a new one for each limit.
        std::promise<qint64> elapsed;
        ConsoleServer server([&](SslSocket& socket) {
            // One second's worth of data: a limit of 200 gives 204800 bytes. The write must then
            // take about 1000 ms, and the check below leaves 10 ms of tolerance.
            const QByteArray bytes = pattern(limit * qint64{1024});
            socket.setBandwidthLimit(limit);
            QElapsedTimer clock;
            clock.start();
            EXPECT_EQ(socket.writeRawData(bytes.constData(), bytes.size()), bytes.size());
            elapsed.set_value(clock.elapsed());
        });
        TlsPeer device(server.serverPort());
        EXPECT_TRUE(device.read(limit * qint64{1024}) == pattern(limit * qint64{1024}));
        EXPECT_GE(elapsed.get_future().get(), 990) << limit;
    }
}

TEST(SslSocket, waits_in_whole_seconds)
{
    ConsoleServer server([](SslSocket& socket) {
        QElapsedTimer clock;
        clock.start();
        EXPECT_TRUE(socket.waitForReadyRead(5000)); // the handshake and the first byte
        socket.readAll();
        clock.restart();
        // Nothing more arrives, and the 100 ms asked for become a full second.
        EXPECT_FALSE(socket.waitForReadyRead(100));
        EXPECT_GE(clock.elapsed(), 990);
    });
    TlsPeer device(server.serverPort());
    device.send("x");
    EXPECT_TRUE(device.isCutOff());
}

TEST(SslSocket, reads_on_after_its_buffer_has_filled_during_a_long_answer)
{
    const QByteArray upload = pattern(1'000'000);
    const QByteArray answer(20'000'000, 'x');
    const ConsoleServer server([&](SslSocket& socket) {
        // Far less than the upload, so the buffer fills while the socket is busy writing the
        // answer. The remaining 999999 bytes arrive only if reading resumes afterwards.
        socket.setReadBufferSize(20'000);
        QByteArray received(upload.size(), 0);
        socket.readRawData(received.data(), 1);
        socket.writeRawData(answer.constData(), answer.size());
        socket.readRawData(received.data() + 1, received.size() - 1);
        socket.writeRawData(received == upload ? "same" : "lost", 4);
    });
    TlsPeer console(server.serverPort(), {});
    console.send(upload);
    EXPECT_EQ(console.read(answer.size()).size(), answer.size());
    EXPECT_EQ(console.read(4), "same");
}
