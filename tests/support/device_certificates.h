// Certificates of as many devices as a test wants, in a moment: copies of one that tools/test-ca
// has issued, each with a name and a serial number of its own. They share its key.
#pragma once

#include "runtime/host/files.h"
#include "transport/crypto/openssl.h"

#include <QSslCertificate>

#include <openssl/pem.h>

class DeviceCertificates {
    template <auto Read>
    static auto read(const QString& file)
    {
        const QByteArray pem = readFileContents(file);
        const BioPtr bio(BIO_new_mem_buf(pem.constData(), int(pem.size())));
        return Read(bio.get(), nullptr, nullptr, nullptr);
    }

public:
    // `folder` has the certificate, and ca_for_clients, which issues the others.
    DeviceCertificates(const QString& folder, const QString& name)
        : m_model(read<PEM_read_bio_X509>(folder + "/" + name + ".crt")),
          m_issuerKey(read<PEM_read_bio_PrivateKey>(folder + "/ca_for_clients.key"))
    {}

    X509Ptr issue(const QByteArray& machineId, quint64 serialNumber) const
    {
        X509Ptr certificate(X509_dup(m_model.get()));
        X509_NAME* const subject = X509_get_subject_name(certificate.get());
        while (X509_NAME_entry_count(subject) > 0)
            X509_NAME_ENTRY_free(X509_NAME_delete_entry(subject, 0));
        X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_UTF8,
                                   reinterpret_cast<const uchar*>(machineId.constData()), -1, -1,
                                   0);
        ASN1_INTEGER_set_uint64(X509_get_serialNumber(certificate.get()), serialNumber);
        X509_sign(certificate.get(), m_issuerKey.get(), EVP_sha256());
        return certificate;
    }

private:
    const X509Ptr m_model;
    const EvpKeyPtr m_issuerKey;
};

inline QSslCertificate toQt(const X509Ptr& certificate)
{
    uchar* der = nullptr;
    const int size = i2d_X509(certificate.get(), &der);
    const QByteArray bytes(reinterpret_cast<char*>(der), size);
    OPENSSL_free(der);
    return QSslCertificate(bytes, QSsl::Der);
}
