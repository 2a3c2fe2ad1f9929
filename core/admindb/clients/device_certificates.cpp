#include "admindb/clients/device_certificates.h"

#include "runtime/db/query.h"

#include <openssl/bn.h>

namespace {

constexpr char kRows[] =
    "SELECT c.serial_number, gc.zephtor_id, c.usage IN (0, 1), c.revocation_date IS NOT NULL "
    "FROM ztauth_clientcertificate c LEFT JOIN generic_genericclient gc ON gc.id = c.client_id";

CertificateRows readRows(ZT::DatabaseQuery& query)
{
    query.exec();
    CertificateRows rows;
    rows.reserve(size_t(query.size()));
    while (query.next()) {
        const bool isDevice = query.valueBool(2);
        const CertificateRow row{isDevice ? query.valueULongLong(1) : 0, isDevice,
                                 query.valueBool(3)};
        const auto [place, isNew] = rows.try_emplace(query.valueString(0).toLatin1(), row);
        if (CertificateRow& first = place->second; !isNew)
            first = {first.owner == row.owner ? row.owner : 0, first.isDevice || row.isDevice,
                     first.isRevoked || row.isRevoked};
    }
    return rows;
}

} // namespace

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

CertificateRows dbCertificateRows(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseQuery query(connection, kRows);
    return readRows(query);
}

std::optional<CertificateRow> dbCertificateRow(const ZT::DatabaseConnectionPtr& connection,
                                               const QByteArray& serialNumber)
{
    ZT::DatabaseQuery query(connection,
                            QLatin1String(kRows) + QLatin1String(" WHERE c.serial_number = ?"));
    query.addBindValue(QString::fromLatin1(serialNumber));
    const CertificateRows rows = readRows(query);
    return rows.empty() ? std::nullopt : std::optional(rows.begin()->second);
}
