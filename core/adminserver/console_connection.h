// The consoles' way in: each connection is served on a thread of its own for as long as it lasts.
#pragma once

#include <QTcpServer>

// Listens for consoles. The devices' listeners are ZT::SslServer (transport/ssl_server.h).
class SslServer : public QTcpServer {
public:
    explicit SslServer(QObject* parent);

protected:
    void incomingConnection(qintptr descriptor) override;
};

// For the end of the process: whoever still sends to a console or waits for it goes on at once.
void cutConsoles();
