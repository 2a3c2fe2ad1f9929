/*
 * Tests the functions that read serial numbers, issuer identity, CA flag, host names and
 * signatures from certificates, and those that create signing requests. The fixture makes one CA
 * and one leaf key with the openssl program. Each issue() overwrites leaf.crt with a new
 * certificate for that key, so reading the file later gives the last one issued.
 */
#include "transport/trust/certificates.h"

#include "support/openssl_program.h"

#include <QBuffer>
#include <QFile>

#include <gtest/gtest.h>
#include <openssl/pem.h>

namespace {

class Certificates : public testing::Test {
protected:
    void SetUp() override
    {
        openssl.run("genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-256 -out ca.key");
        // The umlaut and the two spaces before "Ltd" matter: the revocation list test spells this
        // name differently and still expects the same identity.
        openssl.run("req -x509 -key ca.key -subj '/CN=The CA/O=Länder  Ltd' -utf8 -out ca.crt");
        openssl.run("genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-256 -out leaf.key");
        ca = certificate("ca.crt");
    }

    QSslCertificate issue(const QString& options)
    {
        openssl.run("req -x509 -CA ca.crt -CAkey ca.key -key leaf.key -subj /CN=leaf "
                    "-addext basicConstraints=critical,CA:FALSE -out leaf.crt " +
                    options);
        return certificate("leaf.crt");
    }

    QSslCertificate certificate(const QString& name) { return QSslCertificate(openssl.read(name)); }

    OpenSslProgram openssl;
    QSslCertificate ca;
};

// 19 bytes, too many for a 64-bit integer. The first has its top bit set, so DER puts a zero byte
// in front, which must not show in CertificateId::serial; the comparison also fixes lower case.
constexpr char kLongSerial[] = "f1a2b3c4d5e6f70819202122232425262728ab";

} // namespace

TEST_F(Certificates, ShortSerialNumberIsZeroWhereItDoesNotFit)
{
    // The limit is 2^63 - 1. One more would turn negative as a signed number, and the last value,
    // 2^72 + 1, would come out as 1 if only its low 64 bits were kept; both must give 0.
    const struct {
        const char* serial;
        qint64 expected;
    } cases[] = {{"0x0100", 256},
                 {"0x7fffffffffffffff", 0x7fffffffffffffff},
                 {"0x8000000000000000", 0},
                 {"0x01000000000000000001", 0}};
    for (const auto& c : cases)
        EXPECT_EQ(serialNumberToInt64(issue(QString("-set_serial %1").arg(c.serial))), c.expected)
            << c.serial;
    EXPECT_EQ(serialNumberToInt64(QSslCertificate()), 0);
}

TEST_F(Certificates, IdentityHoldsTheWholeSerialNumberAndTheIssuer)
{
    const CertificateId id(issue(QString("-set_serial 0x%1").arg(kLongSerial)));
    EXPECT_EQ(id.serial, kLongSerial);
    EXPECT_FALSE(id.isNull());
    EXPECT_EQ(id, CertificateId(certificate("leaf.crt")));

    // Another CA, the same number
    openssl.run(QString("req -x509 -key leaf.key -subj /CN=other -set_serial 0x%1 -out other.crt")
                    .arg(kLongSerial));
    const CertificateId other(certificate("other.crt"));
    EXPECT_EQ(other.serial, id.serial);
    EXPECT_FALSE(other == id);

    // Serial number 0 makes the identity null even though the issuer is known.
    EXPECT_TRUE(CertificateId(issue("-set_serial 0")).isNull());
    EXPECT_TRUE(CertificateId(QSslCertificate()).isNull());
}

// The tool that makes the list may write the CA's name in another string type or letter case.
TEST_F(Certificates, RevocationListEntryHasTheIdentityOfItsCertificate)
{
    const CertificateId id(issue(QString("-set_serial 0x%1").arg(kLongSerial)));
    // The same key under another spelling of the name. This certificate signs the list, so the
    // list's issuer differs in case and spacing from the issuer in leaf.crt.
    openssl.run("req -x509 -key ca.key -subj '/CN=the ca/O=LÄNDER Ltd' -utf8 -out again.crt");
    // "openssl ca" needs its database file to exist; an empty one will do.
    openssl.write("index.txt", "");
    openssl.write("ca.cnf", "[ca]\ndefault_ca=x\n[x]\ndatabase=index.txt\ndefault_md=sha256\n"
                            "default_crl_days=1\n");
    openssl.run("ca -config ca.cnf -keyfile ca.key -cert again.crt -revoke leaf.crt");
    openssl.run("ca -config ca.cnf -keyfile ca.key -cert again.crt -gencrl -out ca.crl");

    const QByteArray pem = openssl.read("ca.crl");
    const BioPtr bio = makeBio(pem);
    const X509CrlPtr crl(PEM_read_bio_X509_CRL(bio.get(), nullptr, nullptr, nullptr));
    ASSERT_TRUE(crl);
    // The entry belongs to crl and must not be freed. For an empty list the result is null, which
    // the assertion catches.
    const X509_REVOKED* entry = sk_X509_REVOKED_value(X509_CRL_get_REVOKED(crl.get()), 0);
    ASSERT_TRUE(entry);
    EXPECT_EQ(CertificateId(X509_CRL_get_issuer(crl.get()), X509_REVOKED_get0_serialNumber(entry)),
              id);
}

TEST_F(Certificates, KnowsCertificateAuthorities)
{
    EXPECT_TRUE(isCaCertificate(ca));
    EXPECT_FALSE(isCaCertificate(issue("")));
    EXPECT_FALSE(isCaCertificate(QSslCertificate()));
}

TEST_F(Certificates, NamesTheServiceExactlyOrNoHostAtAll)
{
    // A certificate with only an IP address names no host and passes. Once there are DNS names,
    // one of them must match, letter case included.
    const struct {
        QString names;
        bool expected;
    } cases[] = {{"IP:127.0.0.1", true},
                 {"DNS:other.example,DNS:client.nats.zephtor", true},
                 {"DNS:Client.nats.zephtor", false},
                 {"DNS:other.example", false}};
    for (const auto& c : cases)
        EXPECT_EQ(certificateNamesServiceHost(issue("-addext subjectAltName=" + c.names)),
                  c.expected)
            << c.names.toStdString();
    // Without alternative names the certificate passes too, although its common name is "leaf".
    EXPECT_TRUE(certificateNamesServiceHost(issue("")));
}

TEST_F(Certificates, KnowsWhoSigned)
{
    const QByteArray leaf = issue("").toPem();
    // An RSA key, while the leaf was signed with an EC key: a key of the wrong type must give a
    // plain no.
    openssl.run("req -x509 -newkey rsa:2048 -nodes -keyout x.key -subj '/CN=The CA' -out x.crt");
    EXPECT_TRUE(isCertificateSignedBy(leaf, ca));
    EXPECT_FALSE(isCertificateSignedBy(leaf, certificate("x.crt")));
    EXPECT_FALSE(isCertificateSignedBy("no certificate", ca));
    EXPECT_FALSE(isCertificateSignedBy(leaf, QSslCertificate()));

    EXPECT_TRUE(isUsableCertificatePem(leaf));
    // Half of the text lacks the END line.
    EXPECT_FALSE(isUsableCertificatePem(leaf.left(leaf.size() / 2)));
}

TEST_F(Certificates, SigningRequestCarriesNameAndKey)
{
    QBuffer key;
    key.open(QIODevice::WriteOnly);
    openssl.write("csr.pem", generateKeyAndCsr("Gerät 1", key));
    openssl.write("device.key", key.data());
    // Checks the request's signature against the public key inside it. The comparison further down
    // shows that the private key written to the device belongs to that public key.
    EXPECT_TRUE(openssl.succeeds("req -in csr.pem -verify -noout"));
    EXPECT_EQ(openssl.run("req -in csr.pem -noout -subject -nameopt utf8"), "subject=CN=Gerät 1\n");
    EXPECT_EQ(openssl.run("req -in csr.pem -noout -pubkey"),
              openssl.run("pkey -in device.key -pubout"));

    EXPECT_TRUE(createCsrPem("device", "no key").isEmpty());
    // /dev/full opens normally but fails each write for lack of space. A request whose key
    // couldn't be stored must not be returned.
    QFile full("/dev/full");
    ASSERT_TRUE(full.open(QIODevice::WriteOnly));
    EXPECT_TRUE(generateKeyAndCsr("device", full).isEmpty());
}
