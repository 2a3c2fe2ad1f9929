// The binary form of property lists, which is only read. Callers use plist.h.
#pragma once

#include <QByteArrayView>
#include <QVariantMap>

#include <optional>

inline constexpr QByteArrayView kBinaryPlistMagic("bplist00");

inline bool isBinaryPlist(QByteArrayView bytes)
{
    return bytes.startsWith(kBinaryPlistMagic);
}

// Nothing when the list is damaged, or its top object no dictionary.
std::optional<QVariantMap> readBinaryPlist(QByteArrayView bytes);
