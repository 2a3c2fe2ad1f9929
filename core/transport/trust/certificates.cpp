/*
 * Answers questions about certificates by letting OpenSSL work on the objects that Qt already
 * holds, and creates keys with their signing requests. evpCertificate() is the bridge: it adds a
 * reference instead of decoding again, and the chain functions rely on the pointers staying the
 * same. CertificateId reduces issuer and serial number to bytes that compare equal whether they
 * come from a certificate or a revocation list. The host names and the pinned certificate are
 * state shared by the whole process.
 */
#include "transport/trust/certificates.h"

#include "runtime/settings.h"
#include "runtime/snapshot.h"
#include "transport/crypto/keys.h"

#include <QFileDevice>
#include <QSslCertificateExtension>
#include <QSslKey>

#include <openssl/pem.h>
#include <openssl/x509v3.h>

namespace {

using X509RequestPtr = std::unique_ptr<X509_REQ, OpenSslDelete<X509_REQ_free>>;
using X509ListPtr = std::unique_ptr<STACK_OF(X509), OpenSslDelete<OSSL_STACK_OF_X509_free>>;

QString textOf(const X509_NAME_ENTRY* entry)
{
    // If the conversion fails, the size is negative and no buffer is allocated. The lower bound of
    // 0 turns that into an empty text.
    unsigned char* bytes = nullptr;
    const int size = ASN1_STRING_to_UTF8(&bytes, X509_NAME_ENTRY_get_data(entry));
    const QString text = QString::fromUtf8(reinterpret_cast<const char*>(bytes), qMax(size, 0));
    OPENSSL_free(bytes);
    return text;
}

// The issuer in a certificate and in a revocation list of the same CA can differ in string type,
// letter case and spacing and still be the same name.
QByteArray comparableName(const X509_NAME* name)
{
    QByteArray result;
    for (int i = 0; i < X509_NAME_entry_count(name); ++i) {
        const X509_NAME_ENTRY* entry = X509_NAME_get_entry(name, i);
        char type[80];
        OBJ_obj2txt(type, sizeof type, X509_NAME_ENTRY_get_object(entry), 1);
        result += type;
        result += '=';
        result += textOf(entry).simplified().toCaseFolded().toUtf8();
        result += '\0';
    }
    return result;
}

QByteArray serialDigits(const ASN1_INTEGER* serial)
{
    // Wraps the bytes without a copy, which is enough because toHex() makes its own. Bytes 0a 3f
    // give "0a3f" and then "a3f"; a serial number of 0 loses all its digits and ends up empty.
    const QByteArray bytes = QByteArray::fromRawData(
        reinterpret_cast<const char*>(ASN1_STRING_get0_data(serial)), ASN1_STRING_length(serial));
    QByteArray digits = bytes.toHex();
    while (digits.startsWith('0'))
        digits.remove(0, 1);
    // OpenSSL stores the magnitude and keeps the sign in the type, so without the prefix -5 and 5
    // would be the same serial number.
    if (!digits.isEmpty() && ASN1_STRING_type(serial) == V_ASN1_NEG_INTEGER)
        digits.prepend('-');
    return digits;
}

X509ListPtr toX509List(const QList<QSslCertificate>& certificates)
{
    X509ListPtr list(sk_X509_new_null());
    for (const QSslCertificate& certificate : certificates) {
        // The list takes over the reference only if the push succeeds; otherwise `x509` still owns
        // it and drops it. Certificates without a handle are left out.
        if (X509Ptr x509 = evpCertificate(certificate);
            x509 && sk_X509_push(list.get(), x509.get()) > 0)
            (void)x509.release();
    }
    return list;
}

Snapshot<QSslCertificate>& pinnedCertificate()
{
    static Snapshot<QSslCertificate> certificate;
    return certificate;
}

} // namespace

CertificateId::CertificateId(const X509_NAME* issuerName, const ASN1_INTEGER* serialNumber)
{
    const OpenSslCall call;
    issuer = comparableName(issuerName);
    serial = serialDigits(serialNumber);
}

CertificateId::CertificateId(const QSslCertificate& certificate)
{
    // If the certificate can't be read, both members stay empty and isNull() is true.
    if (const X509Ptr x509 = evpCertificate(certificate))
        *this = CertificateId(X509_get_issuer_name(x509.get()), X509_get0_serialNumber(x509.get()));
}

qint64 serialNumberToInt64(const QSslCertificate& certificate)
{
    // Qt writes the serial number as hexadecimal bytes with colons: "01:a3" becomes "01a3", which
    // is 419. A number that is too large makes toLongLong() return 0.
    return certificate.serialNumber().replace(":", "").toLongLong(nullptr, 16);
}

qint64 serialNumberToInt64(const X509* certificate)
{
    const OpenSslCall call;
    int64_t serial = 0;
    const bool fits = ASN1_INTEGER_get_int64(&serial, X509_get0_serialNumber(certificate)) == 1;
    return fits ? serial : 0;
}

QString firstCommonName(const X509* certificate)
{
    const OpenSslCall call;
    const X509_NAME* subject = X509_get_subject_name(certificate);
    // The search begins after the given index, so -1 includes the first entry. A negative result
    // means that there is no common name.
    const int index = X509_NAME_get_index_by_NID(subject, NID_commonName, -1);
    return index < 0 ? QString() : textOf(X509_NAME_get_entry(subject, index));
}

X509Ptr certificateFromPem(const QByteArray& pem)
{
    const OpenSslCall call;
    const BioPtr bio = makeBio(pem);
    // Reads the first certificate in the text. Without a callback of its own, OpenSSL would ask
    // for the pass phrase of an encrypted block on the terminal.
    return X509Ptr(bio ? PEM_read_bio_X509(bio.get(), nullptr, noPassPhrase, nullptr) : nullptr);
}

X509Ptr evpCertificate(const QSslCertificate& certificate)
{
    // Qt uses the same library. Decoding the certificate again would slow every new connection.
    auto* const x509 = static_cast<X509*>(certificate.handle());
    // The additional reference belongs to the returned pointer. Without it, the deleter would
    // release the one that Qt holds, and the QSslCertificate would be left with a dangling handle.
    return X509Ptr(x509 && X509_up_ref(x509) == 1 ? x509 : nullptr);
}

QList<QSslCertificate> chainWithIssuers(const QSslCertificate& certificate,
                                        const QList<QSslCertificate>& authorities)
{
    const OpenSslCall call;
    const X509ListPtr known = toX509List(authorities);
    const X509Ptr leaf = evpCertificate(certificate);
    // Without a store, OpenSSL links the certificates as far as it can and doesn't insist on
    // reaching a root.
    const X509ListPtr found(
        leaf ? X509_build_chain(leaf.get(), known.get(), nullptr, 1, nullptr, nullptr) : nullptr);
    QList<QSslCertificate> chain{certificate};
    for (int i = 1; i < sk_X509_num(found.get()); ++i) {
        // `known` shares its objects with `authorities`, so an issuer is recognized by its
        // address. Index 0 is the certificate itself, which already opens the result. If nothing
        // was found, the count is -1 and that certificate remains alone.
        const auto issuer = std::ranges::find(
            authorities, Qt::HANDLE{sk_X509_value(found.get(), i)}, &QSslCertificate::handle);
        if (issuer != authorities.end())
            chain << *issuer;
    }
    return chain;
}

bool isServerChainTrustedBy(const QList<QSslCertificate>& chain,
                            const QList<QSslCertificate>& authorities)
{
    const OpenSslCall call;
    // Both lists are declared before the context and so destroyed after it. The context only
    // borrows them.
    const X509ListPtr sent = toX509List(chain);
    const X509ListPtr trusted = toX509List(authorities);
    const std::unique_ptr<X509_STORE_CTX, OpenSslDelete<X509_STORE_CTX_free>> context(
        X509_STORE_CTX_new());
    X509* const leaf = sk_X509_value(sent.get(), 0);
    if (!leaf || !trusted || !context ||
        X509_STORE_CTX_init(context.get(), nullptr, leaf, sent.get()) != 1)
        return false;
    // The trusted list takes the place of a store, so the system's root certificates play no part.
    // The purpose makes verification refuse a certificate whose extended key usage permits clients
    // only. Host names are not compared here.
    X509_STORE_CTX_set0_trusted_stack(context.get(), trusted.get());
    return X509_STORE_CTX_set_purpose(context.get(), X509_PURPOSE_SSL_SERVER) == 1 &&
           X509_verify_cert(context.get()) == 1;
}

bool isCaCertificate(const QSslCertificate& certificate)
{
    const auto extensions = certificate.extensions();
    // A certificate without basic constraints is not taken for a CA.
    return std::any_of(extensions.begin(), extensions.end(), [](const auto& extension) {
        return extension.name() == QLatin1String("basicConstraints") &&
               extension.value().toMap().value(QStringLiteral("ca")).toBool();
    });
}

bool isCertificateSignedBy(const QByteArray& certificatePem, const QSslCertificate& issuer)
{
    const OpenSslCall call;
    const X509Ptr certificate = certificateFromPem(certificatePem);
    const X509Ptr ca = evpCertificate(issuer);
    // Borrowed from `ca`, which has to live until the verification is done. Only the signature is
    // checked, not the validity period or whether the issuer is a CA.
    EVP_PKEY* caKey = ca ? X509_get0_pubkey(ca.get()) : nullptr;
    return certificate && caKey && X509_verify(certificate.get(), caKey) == 1;
}

bool isUsableCertificatePem(const QByteArray& bytes)
{
    const OpenSslCall call;
    const X509Ptr certificate = certificateFromPem(bytes);
    // A certificate can be parsed although its public key can't be decoded; such a one is refused
    // too.
    return certificate && X509_get0_pubkey(certificate.get());
}

bool hasSubjectAlternativeNames(const QSslCertificate& certificate)
{
    // Qt leaves out the kinds of names that it doesn't know, such as URIs.
    const OpenSslCall call;
    const X509Ptr x509 = evpCertificate(certificate);
    const std::unique_ptr<GENERAL_NAMES, OpenSslDelete<GENERAL_NAMES_free>> names(
        static_cast<GENERAL_NAMES*>(
            x509 ? X509_get_ext_d2i(x509.get(), NID_subject_alt_name, nullptr, nullptr) : nullptr));
    return sk_GENERAL_NAME_num(names.get()) > 0;
}

const QStringList& natsCertificateHostNames()
{
    static const QStringList names = [] {
        const auto settings = createSettings(QSettings::SystemScope, "zephtor", "ztxserver");
        settings->beginGroup("NATS");
        // The order counts: boosterHostName() relies on the booster's name being first.
        return QStringList{settings->value("booster_hostname", "booster.nats.zephtor").toString(),
                           settings->value("client_hostname", "client.nats.zephtor").toString()};
    }();
    return names;
}

const QString& boosterHostName()
{
    return natsCertificateHostNames().first();
}

bool certificateNamesServiceHost(const QSslCertificate& certificate)
{
    // Names are compared as plain text, so a wildcard entry such as "*.example.org" matches no
    // host below it.
    const QStringList names = certificate.subjectAlternativeNames().values(QSsl::DnsEntry);
    return names.isEmpty() || std::any_of(names.begin(), names.end(), [](const QString& name) {
               return natsCertificateHostNames().contains(name);
           });
}

QByteArray createCsrPem(const QString& commonName, const QByteArray& privateKeyPem)
{
    const OpenSslCall call;
    const EvpKeyPtr key = privateKeyFromPem(privateKeyPem);
    const X509RequestPtr request(X509_REQ_new());
    const BioPtr bio = makeBio();
    if (!key || !request || !bio)
        return {};
    const QByteArray name = commonName.toUtf8();
    // The first step that fails ends the sequence. Signing comes after version, key and name
    // because the signature covers them; it returns the signature's length, hence the comparison
    // with 0.
    const bool made =
        X509_REQ_set_version(request.get(), X509_REQ_VERSION_1) &&
        X509_REQ_set_pubkey(request.get(), key.get()) &&
        X509_NAME_add_entry_by_txt(X509_REQ_get_subject_name(request.get()), "CN", MBSTRING_UTF8,
                                   bytesOf(name), static_cast<int>(name.size()), -1, 0) &&
        X509_REQ_sign(request.get(), key.get(), CryptoContext::instance().sha256()) > 0 &&
        PEM_write_bio_X509_REQ(bio.get(), request.get());
    return made ? bioToByteArray(bio.get()) : QByteArray();
}

QByteArray generateKeyAndCsr(const QString& commonName, QIODevice& keyOutput)
{
    const QByteArray keyPem = generateEcKey().toPem();
    const QByteArray request = createCsrPem(commonName, keyPem);
    // A certificate for a key that was lost is of no use.
    auto* file = qobject_cast<QFileDevice*>(&keyOutput);
    // A file buffers what is written, so a full disk may show only on flushing. Other devices are
    // judged by the number of bytes they accept.
    const bool written = keyOutput.write(keyPem) == keyPem.size() && (!file || file->flush());
    return written ? request : QByteArray();
}

QSslCertificate pinnedRestCertificate()
{
    return *pinnedCertificate().get();
}

void setPinnedRestCertificate(const QSslCertificate& certificate)
{
    pinnedCertificate().set(certificate);
}
