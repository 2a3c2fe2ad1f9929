// The two ways from a device to the server.
#pragma once

#include "exchange.h"

struct ConnectionOptions;

struct DeviceIdentity {
    QByteArray certificate; // PEM, as the others
    QByteArray key;
    QByteArray ca; // that the server's certificate must come from

    // NAME.crt, NAME.key and the CA, by default ca.crt beside them. Throws when one is missing.
    static DeviceIdentity read(const QString& name, const QString& caPath);
    ConnectionOptions connectionOptions() const;
};

enum class Proof { Encrypted, Signed, None };

class Road {
public:
    virtual ~Road() = default;
    // The answer as text. Throws std::exception when there is none.
    virtual QString ask(const DeviceRequest& request) = 0;
    // Where revisions lie in the object storage. Each word is "REVISION:VERSION".
    virtual QString askForRevisions(const QStringList&)
    {
        throw std::runtime_error("the fileset service is asked over the message bus");
    }
};

// `timeoutMs` bounds the wait for each answer.
std::unique_ptr<Road> tlsRoad(const QString& host, quint16 port, const DeviceIdentity& identity,
                              int timeoutMs);
std::unique_ptr<Road> natsRoad(const QString& host, quint16 port, const DeviceIdentity& identity,
                               Proof proof, int timeoutMs);
