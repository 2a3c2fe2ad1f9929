/*
 * Converts Qt's colon-separated hexadecimal serial number into decimal text through an OpenSSL big
 * number, since serials may exceed 64 bits: "01:00" becomes "256".
 */
#include "transport/trust/serial_number.h"

#include <QSslCertificate>

#include <openssl/bn.h>
#include <openssl/crypto.h>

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
