// Which client each device certificate was issued to. Certificates are named by their serial number
// in decimal.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <QSslCertificate>

#include <unordered_map>
#include <vector>

QByteArray decimalSerialNumber(const QSslCertificate& certificate);

// Without certificates that were revoked or whose device is no client yet.
using CertificateOwners = std::unordered_map<QByteArray, ucgid_t>;
CertificateOwners dbCertificateOwners(const ZT::DatabaseConnectionPtr& connection);

// As the database has it now; 0 for a device that is no client. More than one owner when several
// CAs have issued the same number.
std::vector<ucgid_t> dbCertificateOwners(const ZT::DatabaseConnectionPtr& connection,
                                         const QByteArray& serialNumber);
