/*
 * Checks how CertAndPKey reads PEM, DER and PKCS#12 data, puts a chain in order, matches a key to
 * its certificate and finds addresses in extensions. The fixture has the openssl program make
 * root, middle and leaf, and tests call issue() again to vary one of them. The files in the
 * program's folder are the shared state: certificate() and bundle() use whatever leaf.crt holds at
 * that moment, so the order of issuing and reading matters.
 */
#include "transport/trust/cert_and_pkey.h"

#include "support/openssl_program.h"
#include "transport/crypto/keys.h"

#include <QDateTime>

#include <gtest/gtest.h>

namespace {

// A root, an intermediate CA and a certificate, each issued by the one before.
class Pair : public testing::Test {
protected:
    // The order is fixed: issue() signs with the certificate and key files of the issuer, which
    // must exist by then.
    void SetUp() override
    {
        issue("root", "root", "-addext basicConstraints=critical,CA:TRUE");
        issue("middle", "root", "-addext basicConstraints=critical,CA:TRUE");
        issue("leaf", "middle", "");
    }

    void issue(const QString& name, const QString& issuer, const QString& options)
    {
        // An existing key is kept, so issuing a name again gives a second certificate for the same
        // key. The test with two issues in one bundle depends on that.
        if (!QFile::exists(openssl.path(name + ".key")))
            openssl.run(
                QString("genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-256 -out %1.key")
                    .arg(name));
        // Without -CA the certificate signs itself, which is how a root is made. For "leaf" and
        // "middle" this becomes "-CA middle.crt -CAkey middle.key".
        const QString signer =
            issuer == name ? QString() : QString("-CA %1.crt -CAkey %1.key").arg(issuer);
        openssl.run(QString("req -x509 -key %1.key -subj /CN=%1 %2 %3 -out %1.crt")
                        .arg(name, signer, options));
    }

    QSslCertificate certificate(const QString& name)
    {
        return QSslCertificate(openssl.read(name + ".crt"));
    }

    // Packs the current leaf.crt and leaf.key with the other certificates under the password
    // "secret". Each call overwrites others.pem and bundle.p12.
    QByteArray bundle(const QByteArray& others, const QString& options = "")
    {
        openssl.write("others.pem", others);
        openssl.run("pkcs12 -export -inkey leaf.key -in leaf.crt -certfile others.pem "
                    "-passout pass:secret -out bundle.p12 " +
                    options);
        return openssl.read("bundle.p12");
    }

    OpenSslProgram openssl;
};

} // namespace

TEST_F(Pair, ReadsPemWithChainAndDer)
{
    const QByteArray pem =
        openssl.read("leaf.crt") + openssl.read("middle.crt") + openssl.read("root.crt");
    const CertAndPKey pair = CertAndPKey::fromData(pem);
    // chain() leaves out the certificate itself, fullChain() starts with it.
    EXPECT_EQ(pair.certificate(), certificate("leaf"));
    EXPECT_EQ(pair.chain(), QList({certificate("middle"), certificate("root")}));
    EXPECT_EQ(pair.fullChain().first(), certificate("leaf"));
    EXPECT_EQ(QSslCertificate::fromData(pair.certificateChainPem()), pair.fullChain());

    const CertAndPKey der = CertAndPKey::fromData(certificate("leaf").toDer());
    EXPECT_EQ(der.fullChain(), QList({certificate("leaf")}));
    EXPECT_TRUE(CertAndPKey::fromData("nothing").fullChain().isEmpty());
}

TEST_F(Pair, BundleGivesTheChainFromTheIssuerUpwards)
{
    // An unrelated certificate, and the others in the wrong order: the result has to follow the
    // issuers from leaf to middle to root and drop the stranger.
    issue("stranger", "stranger", "");
    const QByteArray others =
        openssl.read("root.crt") + openssl.read("stranger.crt") + openssl.read("middle.crt");
    // With -legacy openssl encrypts the bundle with old algorithms, which OpenSSL 3 keeps in a
    // separate provider.
    for (const char* options : {"", "-legacy"}) {
        const CertAndPKey pair = CertAndPKey::fromPkcs12(bundle(others, options), "secret");
        EXPECT_TRUE(pair.isFullyLoaded()) << options;
        EXPECT_TRUE(pair.keyMatchesCertificate());
        EXPECT_EQ(pair.fullChain(),
                  QList({certificate("leaf"), certificate("middle"), certificate("root")}));
    }
}

TEST_F(Pair, BundleWithTwoIssuesGivesTheOneThatLastsLonger)
{
    // Both issues belong to leaf.key, so the key can't decide between them. The old one has the
    // default lifetime of 30 days, the renewed one 400.
    const QByteArray old = openssl.read("leaf.crt");
    issue("leaf", "middle", "-days 400");
    const QSslCertificate renewed = certificate("leaf");
    // Starts with the renewed certificate in leaf.crt and the old one among the others; the second
    // round swaps them. The result is the same both times, and the old issue doesn't turn up in
    // the chain.
    for (const bool renewedFirst : {true, false}) {
        if (!renewedFirst)
            openssl.write("leaf.crt", old);
        const CertAndPKey pair =
            CertAndPKey::fromPkcs12(bundle(renewedFirst ? old : renewed.toPem()), "secret");
        EXPECT_EQ(pair.fullChain(), QList({renewed}));
    }
}

TEST_F(Pair, TellsAWrongPasswordFromABrokenBundle)
{
    const QByteArray bytes = bundle(openssl.read("middle.crt"));
    bool badPassword = false;
    EXPECT_TRUE(CertAndPKey::fromPkcs12(bytes, "guess", &badPassword).certificate().isNull());
    EXPECT_TRUE(badPassword);
    // The first 200 bytes can't be parsed whatever the password, so the flag that the wrong
    // password has set must go back to false.
    EXPECT_TRUE(CertAndPKey::fromPkcs12(bytes.left(200), "secret", &badPassword).key().isNull());
    EXPECT_FALSE(badPassword);
}

TEST_F(Pair, ChainGrowsOnlyByTheIssuer)
{
    // A candidate must have issued the last certificate so far. Root is refused while leaf stands
    // alone and accepted once middle is there; PEM and DER both do.
    CertAndPKey pair(certificate("leaf"), {}, {});
    EXPECT_FALSE(pair.addIssuerCertificate(openssl.read("root.crt")));
    EXPECT_TRUE(pair.addIssuerCertificate(openssl.read("middle.crt")));
    EXPECT_TRUE(pair.addIssuerCertificate(certificate("root").toDer()));
    EXPECT_FALSE(pair.addIssuerCertificate("nothing"));
    EXPECT_EQ(pair.chain(), QList({certificate("middle"), certificate("root")}));
}

TEST_F(Pair, KnowsItsKey)
{
    // The key that privateKeyFromPem() returns lives until the end of the statement, long enough
    // for toQSslKey() to use the raw pointer.
    const QSslKey key = toQSslKey(privateKeyFromPem(openssl.read("leaf.key")).get());
    EXPECT_TRUE(CertAndPKey(certificate("leaf"), {}, key).keyMatchesCertificate());
    EXPECT_FALSE(CertAndPKey(certificate("root"), {}, key).keyMatchesCertificate());
    // Nothing at all doesn't count as a match.
    EXPECT_FALSE(CertAndPKey().keyMatchesCertificate());

    const auto isExpected = [](const QByteArray& pem) {
        return CertAndPKey(QSslCertificate(), {}, toQSslKey(privateKeyFromPem(pem).get()))
            .isKeyOnExpectedCurve();
    };
    EXPECT_TRUE(isExpected(openssl.read("leaf.key")));
    // Without -out the new key is printed, and run() returns it as PEM. P-256 passes above;
    // another curve and another algorithm don't.
    EXPECT_FALSE(isExpected(openssl.run("genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-384")));
    EXPECT_FALSE(isExpected(openssl.run("genpkey -algorithm RSA")));
}

TEST_F(Pair, FindsWhereToAskAboutTheIssuer)
{
    // The first http or https address wins. The second case has "http" inside an ldap address, so
    // a search for that text alone would pick the wrong one; with ldap only, the result is empty.
    const struct {
        const char* points;
        const char* expected;
    } cases[] = {
        {"URI:http://one.example/a.crl,URI:http://two.example/b.crl", "http://one.example/a.crl"},
        {"URI:ldap://x.example/cn=http,URI:https://two.example/b.crl", "https://two.example/b.crl"},
        {"URI:ldap://x.example/y", ""}};
    for (const auto& c : cases) {
        issue("leaf", "middle", QString("-addext 'crlDistributionPoints=%1'").arg(c.points));
        EXPECT_EQ(CertAndPKey(certificate("leaf"), {}, {}).crlDistributionPointUrl(),
                  QUrl(c.expected))
            << c.points;
    }
    EXPECT_TRUE(CertAndPKey(certificate("root"), {}, {}).crlDistributionPointUrl().isEmpty());

    issue("leaf", "middle",
          "-addext 'authorityInfoAccess=caIssuers;URI:http://ca.example/middle.crt'");
    CertAndPKey pair(certificate("leaf"), {}, {});
    EXPECT_EQ(pair.caIssuersUrl(), QUrl("http://ca.example/middle.crt"));
    ASSERT_TRUE(pair.addIssuerCertificate(openssl.read("middle.crt")));
    // Middle is now the top of the chain, and it was issued without such an address.
    EXPECT_TRUE(pair.caIssuersUrl().isEmpty());
}
