/*
 * Reads an identity from PEM, DER or PKCS#12 bytes and answers questions about it. OpenSSL opens
 * the bundles and the extension with the revocation addresses; certificates go back to Qt as DER.
 * lastCertificate() gives the current upper end of the chain: caIssuersUrl() reads an address
 * there and addIssuerCertificate() checks a candidate against it, so a caller can alternate the
 * two to climb towards the root. Input that can't be parsed gives an empty pair.
 */
#include "transport/trust/cert_and_pkey.h"

#include "runtime/log.h"
#include "transport/crypto/keys.h"
#include "transport/trust/certificates.h"

#include <QDateTime>
#include <QFile>
#include <QMap>
#include <QSslCertificateExtension>

#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/pkcs12.h>
#include <openssl/x509v3.h>

namespace {

using Pkcs12Ptr = std::unique_ptr<PKCS12, OpenSslDelete<PKCS12_free>>;
using DistributionPointsPtr = std::unique_ptr<CRL_DIST_POINTS, OpenSslDelete<CRL_DIST_POINTS_free>>;

// Frees the elements together with the stack, because PKCS12_parse() hands over a reference to
// each certificate. sk_X509_pop_free() wants a second argument, so a deleter can't name it
// directly.
void freeCertificates(STACK_OF(X509) * certificates)
{
    sk_X509_pop_free(certificates, X509_free);
}
using CertificateStackPtr = std::unique_ptr<STACK_OF(X509), OpenSslDelete<freeCertificates>>;

constexpr char kExpectedCurve[] = "prime256v1";

using Name = QList<std::pair<QByteArray, QStringList>>;

// Keeps all values of an attribute, so a name with two organizational units differs from one with
// only the first. Comparing the result with issuerName() of another certificate tells whether this
// one can be its issuer.
Name subjectName(const QSslCertificate& certificate)
{
    Name name;
    for (const QByteArray& attribute : certificate.subjectInfoAttributes())
        name.append({attribute, certificate.subjectInfo(attribute)});
    return name;
}

Name issuerName(const QSslCertificate& certificate)
{
    Name name;
    for (const QByteArray& attribute : certificate.issuerInfoAttributes())
        name.append({attribute, certificate.issuerInfo(attribute)});
    return name;
}

QSslCertificate toQSslCertificate(const X509* certificate)
{
    // Given a null pointer, i2d_X509() allocates the buffer itself, and OPENSSL_free() has to
    // release it. On failure there is no buffer, so the early return leaks nothing.
    unsigned char* bytes = nullptr;
    const int size = certificate ? i2d_X509(certificate, &bytes) : 0;
    if (size <= 0)
        return QSslCertificate();
    const QSslCertificate result(QByteArray(reinterpret_cast<const char*>(bytes), size), QSsl::Der);
    OPENSSL_free(bytes);
    return result;
}

QUrl firstHttpAddress(const GENERAL_NAMES* names)
{
    for (int i = 0; i < sk_GENERAL_NAME_num(names); ++i) {
        int type = 0;
        const void* value = GENERAL_NAME_get0_value(sk_GENERAL_NAME_value(names, i), &type);
        if (type != GEN_URI)
            continue;
        // The value still belongs to `names`. Its length is passed on because an ASN.1 string need
        // not end at a null byte.
        const auto* text = static_cast<const ASN1_IA5STRING*>(value);
        const QString address =
            QString::fromUtf8(reinterpret_cast<const char*>(ASN1_STRING_get0_data(text)),
                              ASN1_STRING_length(text))
                .trimmed();
        // The prefix also lets "https" through, while an "ldap" address, common in such lists, is
        // passed over.
        if (address.startsWith(QLatin1String("http"), Qt::CaseInsensitive))
            return QUrl(address);
    }
    return {};
}

} // namespace

// The load state stays 0 here, so a pair put together from parts never counts as fully loaded.
CertAndPKey::CertAndPKey(QSslCertificate certificate, QList<QSslCertificate> chain, QSslKey key)
    : m_certificate(std::move(certificate)), m_chain(std::move(chain)), m_key(std::move(key))
{}

CertAndPKey CertAndPKey::fromData(const QByteArray& bytes)
{
    QList<QSslCertificate> certificates = QSslCertificate::fromData(bytes, QSsl::Pem);
    if (certificates.isEmpty())
        certificates = QSslCertificate::fromData(bytes, QSsl::Der);
    if (certificates.isEmpty())
        return {};
    // Taking the first one out keeps the certificate from appearing in its own chain. The rest
    // stay in the order of the data, which is not checked here.
    const QSslCertificate certificate = certificates.takeFirst();
    return {certificate, certificates, QSslKey()};
}

CertAndPKey CertAndPKey::fromPkcs12(const QByteArray& bundle, const QString& password,
                                    bool* badPassword)
{
    const OpenSslCall call;
    if (badPassword)
        *badPassword = false;
    const unsigned char* bytes = bytesOf(bundle);
    const Pkcs12Ptr pkcs12(d2i_PKCS12(nullptr, &bytes, bundle.size()));
    if (!pkcs12)
        return {};

    EVP_PKEY* rawKey = nullptr;
    X509* rawCertificate = nullptr;
    STACK_OF(X509)* rawOthers = nullptr;
    // The raw results get owners right after the call, before the first return. Without further
    // certificates the stack stays null; its count is then -1 and the loop below doesn't run.
    const bool opened = PKCS12_parse(pkcs12.get(), password.toLocal8Bit().constData(), &rawKey,
                                     &rawCertificate, &rawOthers);
    const EvpKeyPtr key(rawKey);
    const X509Ptr certificate(rawCertificate);
    const CertificateStackPtr others(rawOthers);
    if (!opened) {
        // A failed MAC check is how a wrong password shows. Only this case sets `badPassword`;
        // other failures are logged, so that a caller doesn't ask for the password again in vain.
        const unsigned long error = ERR_peek_error();
        if (ERR_GET_REASON(error) != PKCS12_R_MAC_VERIFY_FAILURE)
            logMessage(kLogDebug, "Could not parse PKCS12 data, reason: %1",
                       ERR_reason_error_string(error));
        else if (badPassword)
            *badPassword = true;
        return {};
    }

    CertAndPKey pair(toQSslCertificate(certificate.get()), {}, toQSslKey(key.get()));
    pair.m_loadState = kLoadedFromBundle;

    // A bundle may hold several issues of the same certificate: the one that lasts longest counts.
    QMap<QStringList, QSslCertificate> issuers; // by their common names
    for (int i = 0; i < sk_X509_num(others.get()); ++i) {
        const QSslCertificate other = toQSslCertificate(sk_X509_value(others.get(), i));
        // Equal subject and issuer mean another issue of the same certificate. It replaces the
        // current one if it expires later and is dropped otherwise; in neither case does it enter
        // the chain.
        if (subjectName(other) != subjectName(pair.m_certificate) ||
            issuerName(other) != issuerName(pair.m_certificate))
            issuers.insert(other.subjectInfo(QSslCertificate::CommonName), other);
        else if (other.expiryDate() > pair.m_certificate.expiryDate())
            pair.m_certificate = other;
    }
    // Climbs from the certificate by issuer name. With "Sub CA" and "Root" in the map, a
    // certificate issued by "Sub CA" gets the chain "Sub CA", "Root". Root names itself as its
    // issuer, but each match is erased once used, so the next search fails and the loop ends.
    for (;;) {
        const auto issuer =
            issuers.find(pair.lastCertificate().issuerInfo(QSslCertificate::CommonName));
        if (issuer == issuers.end())
            break;
        pair.m_chain.append(*issuer);
        issuers.erase(issuer);
    }
    // What is left over did not link to the chain. It is reported, but the pair is still returned.
    if (!issuers.isEmpty()) {
        QStringList names;
        for (const QStringList& commonNames : issuers.keys())
            names.append(commonNames.join(QLatin1String(", ")));
        logMessage(
            kLogFatal,
            "READING A PKCS12 file, the following certificates %1 were not part of the chain",
            names.join(QLatin1String(", ")));
    }
    return pair;
}

CertAndPKey CertAndPKey::fromPkcs12File(const QString& path, const QString& password,
                                        bool* badPassword)
{
    QFile file(path);
    // A file that can't be opened is parsed as empty data, which gives an empty pair and leaves
    // `badPassword` false.
    return fromPkcs12(file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray(), password,
                      badPassword);
}

QList<QSslCertificate> CertAndPKey::fullChain() const
{
    QList<QSslCertificate> chain = m_chain;
    if (!m_certificate.isNull())
        chain.prepend(m_certificate);
    return chain;
}

QByteArray CertAndPKey::certificateChainPem() const
{
    QByteArray pem;
    for (const QSslCertificate& certificate : fullChain())
        pem += certificate.toPem();
    return pem;
}

QSslCertificate CertAndPKey::lastCertificate() const
{
    // With no chain yet, the certificate itself is the end from which the search for issuers
    // starts.
    return m_chain.isEmpty() ? m_certificate : m_chain.last();
}

bool CertAndPKey::addIssuerCertificate(const QByteArray& bytes)
{
    QSslCertificate issuer(bytes, QSsl::Pem);
    if (issuer.isNull())
        issuer = QSslCertificate(bytes, QSsl::Der);
    // Compared with the end of the chain, so issuers have to be added from the bottom up; one that
    // skips a level is refused.
    if (issuer.isNull() || subjectName(issuer) != issuerName(lastCertificate()))
        return false;
    m_chain.append(issuer);
    return true;
}

bool CertAndPKey::keyMatchesCertificate() const
{
    // The null test matters for a pair without key and certificate: two null public keys would
    // otherwise compare equal.
    const QSslKey publicKey = publicKeyOf(m_key);
    return !publicKey.isNull() && publicKey == m_certificate.publicKey();
}

bool CertAndPKey::isKeyOnExpectedCurve() const
{
    // Other kinds of keys are refused without a message; the one below concerns EC keys.
    if (m_key.algorithm() != QSsl::Ec)
        return false;
    const OpenSslCall call;
    const EvpKeyPtr key = evpPrivateKey(m_key);
    char curve[64] = "";
    if (key)
        EVP_PKEY_get_utf8_string_param(key.get(), OSSL_PKEY_PARAM_GROUP_NAME, curve, sizeof curve,
                                       nullptr);
    if (strcmp(curve, kExpectedCurve) == 0)
        return true;
    logMessage(kLogFatal, "Expected curve %1, got %2. Regenerating the private key.",
               kExpectedCurve, curve);
    return false;
}

QUrl CertAndPKey::caIssuersUrl() const
{
    for (const QSslCertificateExtension& extension : lastCertificate().extensions()) {
        // This is the authority information access extension. Qt parses it into a map, in which
        // "caIssuers" holds the download address.
        if (extension.oid() == QLatin1String("1.3.6.1.5.5.7.1.1"))
            return extension.value().toMap().value(QStringLiteral("caIssuers")).toUrl();
    }
    return {};
}

QUrl CertAndPKey::crlDistributionPointUrl() const
{
    const OpenSslCall call;
    const X509Ptr certificate = evpCertificate(m_certificate);
    if (!certificate)
        return {};
    // Decoding yields a new structure that has to be freed, or null if the extension is missing;
    // the loop then has nothing to visit.
    const DistributionPointsPtr points(static_cast<CRL_DIST_POINTS*>(
        X509_get_ext_d2i(certificate.get(), NID_crl_distribution_points, nullptr, nullptr)));
    for (int i = 0; i < sk_DIST_POINT_num(points.get()); ++i) {
        const DIST_POINT_NAME* name = sk_DIST_POINT_value(points.get(), i)->distpoint;
        // Type 0 is a full name, a list of addresses. The other type is relative to the issuer's
        // name and holds no URL, so the search goes on with the next point.
        const QUrl address =
            name && name->type == 0 ? firstHttpAddress(name->name.fullname) : QUrl();
        if (!address.isEmpty())
            return address;
    }
    return {};
}
