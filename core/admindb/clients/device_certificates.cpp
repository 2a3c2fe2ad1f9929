#include "admindb/clients/device_certificates.h"

#include "runtime/db/query.h"

#include <openssl/bn.h>

QByteArray decimalSerialNumber(const QSslCertificate& certificate)
{
    const QByteArray digits = certificate.serialNumber().replace(":", "");
    BIGNUM* number = nullptr;
    if (BN_hex2bn(&number, digits.constData()) == 0)
        return {};
    char* const text = BN_bn2dec(number);
    const QByteArray decimal(text);
    OPENSSL_free(text);
    BN_free(number);
    return decimal;
}

CertificateOwners dbCertificateOwners(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseQuery query(connection,
                            "SELECT c.serial_number, gc.zephtor_id FROM ztauth_clientcertificate c "
                            "JOIN generic_genericclient gc ON gc.id = c.client_id "
                            "WHERE c.revocation_date IS NULL AND c.usage = 0 "
                            "AND gc.zephtor_id IS NOT NULL");
    query.exec();
    CertificateOwners owners;
    owners.reserve(size_t(query.size()));
    while (query.next())
        owners.insert_or_assign(query.valueString(0).toLatin1(), query.valueULongLong(1));
    return owners;
}

std::vector<ucgid_t> dbCertificateOwners(const ZT::DatabaseConnectionPtr& connection,
                                         const QByteArray& serialNumber)
{
    ZT::DatabaseQuery query(
        connection, "SELECT gc.zephtor_id FROM ztauth_clientcertificate c "
                    "LEFT JOIN generic_genericclient gc ON gc.id = c.client_id "
                    "WHERE c.revocation_date IS NULL AND c.usage = 0 AND c.serial_number = ?");
    query.addBindValue(QString::fromLatin1(serialNumber));
    std::vector<ucgid_t> owners;
    while (query.next())
        owners.push_back(query.valueULongLong(0));
    return owners;
}
