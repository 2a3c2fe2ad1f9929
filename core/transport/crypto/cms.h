// Files that arrive wrapped in a signature, such as configuration profiles.
#pragma once

#include <QByteArray>

namespace ZT {

// The content of a DER CMS (PKCS#7) signature, or `data` unchanged. The signature isn't checked:
// whoever needs to know the signer must do that first. `wasSigned` tells whether `data` is CMS.
QByteArray removeCMSIfSigned(const QByteArray& data, bool* wasSigned = nullptr);

} // namespace ZT
