/*
 * Typed access to loosely typed variant maps, and a recursive printer for logs. Each setter stores
 * a value under a fixed key and replaces an older one; the getters read through the same
 * constants. Lists are read through isList and elementsOf, which the fileset getter and the
 * printer share. No state is kept here: the map is the caller's.
 */
#include "filesets/formats/variant_maps.h"

#include "runtime/names/message_keys.h"
#include "runtime/text.h"

#include <QStringList>

namespace {

// With kPort renamed, directoryServerPort would answer 0 for a map that was filled under the old
// key.
constexpr QLatin1StringView kHostname("hostname");
constexpr QLatin1StringView kPort("port");
constexpr QLatin1StringView kBaseDn("base_dn");
constexpr QLatin1StringView kUsername("username");
constexpr QLatin1StringView kPassword("password");
constexpr QLatin1StringView kType("server_type");
constexpr QLatin1StringView kProtocol("protocol");
constexpr QLatin1StringView kCertCheck("server_cert_check");
constexpr QLatin1StringView kSafety("safety");
constexpr QLatin1StringView kKeepRemoved("keep_removed");

} // namespace

bool isList(const QVariant& value)
{
    return value.typeId() != QMetaType::QString && value.typeId() != QMetaType::QByteArray &&
           value.canConvert<QVariantList>();
}

QVariantList elementsOf(const QVariant& value)
{
    // Other list types, such as QStringList, are converted; the text "abc" gives no elements.
    return isList(value) ? value.value<QVariantList>() : QVariantList();
}

void setDirectoryServerHostname(QVariantMap& settings, const QString& hostname)
{
    settings.insert(kHostname, hostname);
}

void setDirectoryServerPort(QVariantMap& settings, quint16 port)
{
    // The cast fixes the stored type as uint, the one directoryServerPort answers with.
    settings.insert(kPort, uint(port));
}

void setDirectoryServerBaseDn(QVariantMap& settings, const QString& baseDn)
{
    settings.insert(kBaseDn, baseDn);
}

void setDirectoryServerUsername(QVariantMap& settings, const QString& username)
{
    settings.insert(kUsername, username);
}

void setDirectoryServerPassword(QVariantMap& settings, const QString& password)
{
    settings.insert(kPassword, password);
}

void setDirectoryServerType(QVariantMap& settings, int type)
{
    settings.insert(kType, type);
}

void setDirectoryServerProtocol(QVariantMap& settings, int protocol)
{
    settings.insert(kProtocol, protocol);
}

void setDirectoryServerCertCheck(QVariantMap& settings, int check)
{
    settings.insert(kCertCheck, check);
}

void setDirectoryServerSafety(QVariantMap& settings, uint safety)
{
    settings.insert(kSafety, safety);
}

void setDirectoryServerKeepRemoved(QVariantMap& settings, uint keepRemoved)
{
    settings.insert(kKeepRemoved, keepRemoved);
}

uint directoryServerPort(const QVariantMap& settings)
{
    // A value that is no number reads as 0 too. Nothing is cut to 16 bits: 70000 in the map comes
    // back as 70000.
    return settings.value(kPort).toUInt();
}

int directoryServerType(const QVariantMap& settings)
{
    return settings.value(kType).toInt();
}

int directoryServerProtocol(const QVariantMap& settings)
{
    return settings.value(kProtocol).toInt();
}

int directoryServerCertCheck(const QVariantMap& settings)
{
    return settings.value(kCertCheck).toInt();
}

QList<quint32> imagingFilesetIds(const QVariantMap& association)
{
    // Order and duplicates stay. An element that is no number becomes 0 instead of dropping out,
    // so the count matches the stored list.
    QList<quint32> ids;
    for (const QVariant& id : elementsOf(association.value(imaging_keys::kFilesetIds)))
        ids.append(id.toUInt());
    return ids;
}

void setImagingFilesetIds(QVariantMap& association, const QList<quint32>& ids)
{
    // Each id becomes a variant of its own, which elementsOf can take apart again. An empty list
    // still leaves the key in the map.
    association.insert(imaging_keys::kFilesetIds, QVariantList(ids.begin(), ids.end()));
}

QString variantLogText(const QVariant& value)
{
    if (value.canConvert<QVariantMap>())
        return variantMapLogText(value.toMap());
    if (!isList(value))
        return value.toString();
    // Inner lists get no brackets: a list of 1 and the list 2, 3 reads "1, 2, 3".
    QStringList elements;
    for (const QVariant& element : elementsOf(value))
        elements.append(variantLogText(element));
    return elements.join(QLatin1String(", "));
}

QString variantMapLogText(const QVariantMap& map)
{
    QStringList entries;
    // A QMap iterates in key order, so the entries come out sorted.
    for (auto entry = map.begin(); entry != map.end(); ++entry)
        entries.append(fillText("[%1]: %2", entry.key(), variantLogText(entry.value())));
    return fillText("{%1}", entries.join(QLatin1String(",\n ")));
}
