// What the database says about the certificates that were issued. They are named by their serial
// number in decimal.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <QSslCertificate>

#include <optional>
#include <unordered_map>

QByteArray decimalSerialNumber(const QSslCertificate& certificate);

// Several CAs may have issued one number. It is then revoked when one of its rows is, and has an
// owner only when they agree.
struct CertificateRow {
    ucgid_t owner = 0;     // 0 while its device is no client
    bool isDevice = false; // issued to a device, natively or by MDM
    bool isRevoked = false;
};
using CertificateRows = std::unordered_map<QByteArray, CertificateRow>;

CertificateRows dbCertificateRows(const ZT::DatabaseConnectionPtr& connection);
std::optional<CertificateRow> dbCertificateRow(const ZT::DatabaseConnectionPtr& connection,
                                               const QByteArray& serialNumber);
