// A running client server with a store, and devices that ask it for what the model gives them. To
// be made where a test has the folders and the network to itself.
#pragma once

#include "runtime/paths.h"
#include "support/client_server.h"
#include "support/published_content.h"
#include "ztdevice/exchange.h"

#include <QtEndian>

struct Download {
    std::optional<BoosterReply> header; // none when the server has closed the connection instead
    QByteArray body;
};

class DownloadServer : public ClientServer {
public:
    DownloadServer() { EXPECT_TRUE(initServerPaths(defaultServerBasePath())); }

    // Updates the model, and returns its number once devices get it.
    int publish()
    {
        const int number = updateModel();
        if (process)
            EXPECT_TRUE(waitFor([&] { return servedModel() == number; }, 60'000));
        else
            start();
        return number;
    }
    int servedModel()
    {
        return qFromBigEndian<qint32>(get("dlFI:I").body.leftJustified(4, 0).constData());
    }

    // A request is written as for ztdevice: "dlFI:D id=1000 offset=7".
    static DeviceRequest requestOf(const QString& words) { return makeRequest(words.split(' ')); }
    std::unique_ptr<QSslSocket> send(const QString& words, const QString& certificate = "device")
    {
        auto socket = connect(certificate);
        socket->write(requestOf(words).bytes());
        socket->flush();
        return socket;
    }
    // All up to the end of the connection, which must come.
    static QByteArray restOf(QSslSocket& socket)
    {
        while (socket.state() != QAbstractSocket::UnconnectedState &&
               socket.waitForReadyRead(25'000)) {
        }
        EXPECT_EQ(socket.state(), QAbstractSocket::UnconnectedState);
        return socket.readAll();
    }
    static Download split(const QString& words, const QByteArray& answer)
    {
        BoosterReply header(requestOf(words).header);
        QDataStream stream(answer);
        if (answer.isEmpty() || header.fromStream(stream) == 0)
            return {std::nullopt, answer};
        return {header, answer.mid(header.wireSize())};
    }
    Download get(const QString& words, const QString& certificate = "device")
    {
        return split(words, restOf(*send(words, certificate)));
    }
    // For requests that are answered.
    QByteArray askOverBus(const QString& words, const QString& certificate)
    {
        const QByteArray request = requestOf(words).bytes();
        BusPeer::Inbox inbox = bus.inbox();
        ask(request, proof(certificate, request), inbox.subject);
        std::optional<QByteArray> answer;
        EXPECT_TRUE(waitFor([&] { return (answer = inbox.next()).has_value(); }));
        return answer.value_or(QByteArray());
    }
};
