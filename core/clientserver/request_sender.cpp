#include "clientserver/request_sender.h"

#include "clientserver/cache/server_db_cache.h"
#include "messaging/client_certificates.h"
#include "runtime/text.h"
#include "transport/trust/certificates.h"
#include "transport/trust/revocation_store.h"
#include "transport/trust/serial_number.h"

#include <QCache>

namespace {

// The common name counts even when the row names another client: a device that was removed and
// added again keeps its old id there until a logon has been accepted.
bool belongsTo(const RequestSender& sender, ucgid_t id, const QString& machineId)
{
    return (id != 0 && id == sender.provenId) ||
           (!machineId.isEmpty() && machineId == sender.machineId);
}

// `machineId` has no value for a client that nobody knows.
void check(const RequestSender& sender, ucgid_t id, const std::optional<QString>& machineId)
{
    if (!sender.isRevoked && (sender.speaksForOthers || id == kImagingClientId ||
                              belongsTo(sender, id, machineId.value_or(QString())) ||
                              (sender.provenId == 0 && !machineId)))
        return;
    ServerDBCache::instance().certificates()->readAgainSoon(sender.serialNumber);
    throw WrongSender(fillText("Client request with ucgid %1 does not match signature ucgid %2", id,
                               sender.provenId)
                          .toStdString());
}

// What a certificate says by itself.
struct Subject {
    QSslCertificate certificate; // keeps its handle from being used for another
    QByteArray serialNumber;
    QString commonName;
    QStringList dnsNames;
};

// Decoding takes longer than answering, and a session brings the same one with every request. Valid
// until this thread's next call.
const Subject& subjectOf(const QSslCertificate& certificate)
{
    thread_local QCache<Qt::HANDLE, Subject> recent(256);
    Subject* subject = recent.object(certificate.handle());
    if (!subject) {
        subject = new Subject{certificate, decimalSerialNumber(certificate),
                              firstCommonName(evpCertificate(certificate).get()),
                              certificate.subjectAlternativeNames().values(QSsl::DnsEntry)};
        recent.insert(certificate.handle(), subject);
    }
    return *subject;
}

} // namespace

RequestSender senderOf(const QSslCertificate& certificate)
{
    if (certificate.isNull())
        return {};
    const auto& [_, serialNumber, commonName, names] = subjectOf(certificate);
    const msg::ClientCertificatePtr row =
        ServerDBCache::instance().certificates()->find(serialNumber);
    // The list was asked after the handshake, but a session lasts.
    const bool isRevoked = (row && row->isRevoked) || isCertificateRevoked(certificate);
    const bool isDevice = row && row->isDevice;
    const bool isBooster = names.isEmpty() ? !isDevice : names.contains(boosterHostName());
    return {row ? row->owner.id : 0, serialNumber, commonName, isBooster && !isRevoked, isRevoked};
}

RequestSender senderOf(const msg::Sender& origin)
{
    if (!origin.isProven())
        return {};
    const QByteArray serialNumber = QByteArray::number(origin.serial);
    const msg::ClientCertificatePtr row =
        ServerDBCache::instance().certificates()->find(serialNumber);
    return {row ? row->owner.id : origin.id, serialNumber, origin.machineId, false,
            row && row->isRevoked};
}

void checkRequestUcgIdMatchesSignature(const RequestSender& sender, ucgid_t requestId)
{
    check(sender, requestId, ServerDBCache::instance().machineIdOf(requestId));
}

void checkRequestUcgIdMatchesSignature(const RequestSender& sender, ucgid_t requestId,
                                       const QString& machineId)
{
    check(sender, requestId, machineId);
}

bool isOwnClient(const RequestSender& sender, ucgid_t id)
{
    return !sender.isRevoked &&
           belongsTo(sender, id, ServerDBCache::instance().machineIdOf(id).value_or(QString()));
}
