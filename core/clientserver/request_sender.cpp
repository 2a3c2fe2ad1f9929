#include "clientserver/request_sender.h"

#include "clientserver/cache/server_db_cache.h"
#include "messaging/message.h"
#include "runtime/text.h"
#include "transport/trust/certificates.h"
#include "transport/trust/revocation_store.h"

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
    ServerDBCache::instance().certificateOwners().readAgainSoon(sender.serialNumber);
    throw WrongSender(fillText("Client request with ucgid %1 does not match signature ucgid %2", id,
                               sender.provenId)
                          .toStdString());
}

} // namespace

RequestSender senderOf(const QSslCertificate& certificate)
{
    if (certificate.isNull())
        return {};
    const QByteArray serialNumber = decimalSerialNumber(certificate);
    const CertificateRow row =
        ServerDBCache::instance().certificateOwners().find(serialNumber).value_or(CertificateRow());
    // The list was asked after the handshake, but a session lasts.
    const bool isRevoked = row.isRevoked || isCertificateRevoked(certificate);
    const QStringList names = certificate.subjectAlternativeNames().values(QSsl::DnsEntry);
    const bool isBooster = names.isEmpty() ? !row.isDevice : names.contains(boosterHostName());
    return {row.owner, serialNumber, firstCommonName(evpCertificate(certificate).get()),
            isBooster && !isRevoked, isRevoked};
}

RequestSender senderOf(const msg::Sender& origin)
{
    if (!origin.isProven())
        return {};
    const QByteArray serialNumber = QByteArray::number(origin.serial);
    // A row that is newer than the last cycle has just been read for its key.
    const CertificateRow row = ServerDBCache::instance()
                                   .certificateOwners()
                                   .find(serialNumber)
                                   .value_or(CertificateRow{origin.id});
    return {row.owner, serialNumber, origin.machineId, false, row.isRevoked};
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
