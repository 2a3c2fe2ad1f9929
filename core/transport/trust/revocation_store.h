// Which device certificates are trusted: the CAs that issue them, and what those CAs have revoked.
//
// Both are process-wide and start empty. Each is replaced whole, so that a look-up on any thread
// sees the old or the new state and never waits for a download.
#pragma once

#include <QDateTime>
#include <QSslCertificate>
#include <QUrl>

#include <functional>

QList<QSslCertificate> caForClients();

// Every look-up is one hash test. The short form of the serial number is what message headers
// carry: it can't tell apart two CAs' certificates, and 0 is never revoked.
bool isCertificateRevoked(const QSslCertificate& certificate);
bool isSerialRevoked(qint64 serial);
qsizetype revokedSerialCount();

// The lists whose next update hasn't passed.
QByteArray validCrlsPem();
// False until the first list has come: up to then nothing counts as revoked.
bool hasRevocationLists();
// The names of the CAs whose list is past its next update. It goes on counting, and lacks what was
// revoked since.
QStringList outdatedRevocationLists();

// How revocation lists are fetched; set once, before the first refresh. The address is empty for a
// CA that names none or only "localhost": its list is the auth service's. Called on the refreshing
// thread, which waits for the answer.
struct CrlAnswer {
    QByteArray body;
    QString error; // empty on success
};
void setCrlDownload(std::function<CrlAnswer(const QUrl&)> download);

// Downloads the list of every CA, one after the other, and takes those that are signed by their CA.
// One that couldn't be had leaves the last one in force, and so does an older one. Returns whether
// all of them came; `crlSignatureFailed` tells whether a signature was the reason (the CA may be
// outdated).
bool updateRevokedSerialNumbersAndCheckCA(bool* crlSignatureFailed = nullptr);

// Takes the list when it differs from the current one; returns whether it did.
bool replaceCaForClients(const QList<QSslCertificate>& list);
// The same, followed by a refresh of the revocations. An equal list downloads nothing and leaves
// the flag as it is.
void updateCaForClientsIfChanged(const QList<QSslCertificate>& list,
                                 bool* crlSignatureFailed = nullptr);

// Milliseconds until the next refresh is due: one hour before the earliest next update of a list,
// or 15 minutes where that is near, past or unknown, or a list is missing; always somewhat later,
// so that the devices of a fleet don't ask all at once.
int crlRefreshInterval();
int crlRefreshInterval(const QDateTime& earliestNextUpdate, const QDateTime& now);
