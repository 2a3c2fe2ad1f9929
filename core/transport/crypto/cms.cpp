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
    const BioPtr content = makeBio();
    if (!cms || !content ||
        CMS_verify(cms.get(), nullptr, nullptr, nullptr, content.get(),
                   CMS_NO_SIGNER_CERT_VERIFY | CMS_NO_ATTR_VERIFY | CMS_NO_CONTENT_VERIFY) != 1)
        return data;
    return bioToByteArray(content.get());
}
