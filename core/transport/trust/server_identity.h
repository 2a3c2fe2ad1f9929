// The certificate chain and private key with which this process answers TLS peers.
//
// One value, replaced whole: a handshake never sees the chain of one certificate and the key of
// another. Connections that are open keep what they started with.
#pragma once

#include "runtime/host/file_watcher.h"
#include "transport/trust/cert_and_pkey.h"

#include <memory>

struct ServerIdentity {
    QList<QSslCertificate> chain; // the server's own certificate first
    QSslKey key;

    bool isEmpty() const { return chain.isEmpty(); }
};

// Never null; empty until a certificate has been taken. Any thread may call.
std::shared_ptr<const ServerIdentity> serverIdentity();

// False, without a change, unless the pair has both a certificate and its key.
[[nodiscard]] bool setServerIdentity(const CertAndPKey& pair);

// Keeps the identity in step with its two files. While they are being replaced, or when they don't
// belong together, the old identity stays and the files are read again every few seconds.
class ServerIdentityFiles : public FileLoader {
public:
    ServerIdentityFiles(const QString& certificatePath, const QString& keyPath, QObject* parent);
};
