// What every TLS connection of the system offers, and which certificates it never trusts.
#pragma once

#include <QByteArray>
#include <QList>
#include <QSet>
#include <QSslCertificate>
#include <QSslError>

class QSslSocket;

// Gives the socket the process's default configuration with TLS 1.2 as the least and, there,
// nothing but ciphers with forward secrecy.
void applyTlsCipherList(QSslSocket& socket);

// SHA-256 digests (32 bytes) of certificates that must not be trusted, whoever vouches for them.
const QSet<QByteArray>& blockedCertificateDigests();
bool isBlockedCertificate(const QSslCertificate& certificate,
                          const QSet<QByteArray>& blocked = blockedCertificateDigests());
QList<QSslCertificate>
removeBlockedCertificates(const QList<QSslCertificate>& certificates,
                          const QSet<QByteArray>& blocked = blockedCertificateDigests());

// For a connection that trusts one certificate: goes on when the peer presents exactly that one,
// otherwise logs the errors and lets the connection fail.
void handlePinnedCertificateSslErrors(QSslSocket& socket, const QList<QSslError>& errors);
