#include "transport/crypto/cms.h"

#include "transport/crypto/openssl.h"

#include <openssl/cms.h>

using CmsPtr = std::unique_ptr<CMS_ContentInfo, OpenSslDelete<CMS_ContentInfo_free>>;

QByteArray ZT::removeCMSIfSigned(const QByteArray& data, bool* wasSigned)
{
    const OpenSslCall call;
    const BioPtr input = makeBio(data);
    const CmsPtr cms(input ? d2i_CMS_bio(input.get(), nullptr) : nullptr);
    if (wasSigned)
        *wasSigned = cms != nullptr;
    // Not CMS_verify, which looks through all certificates for each signer, whether it checks them
    // or not: a profile made for it would take a quarter of an hour.
    ASN1_OCTET_STRING** const content =
        cms && OBJ_obj2nid(CMS_get0_type(cms.get())) == NID_pkcs7_signed
            ? CMS_get0_content(cms.get())
            : nullptr;
    if (!content || !*content)
        return data;
    return QByteArray(reinterpret_cast<const char*>(ASN1_STRING_get0_data(*content)),
                      ASN1_STRING_length(*content));
}
