/*
 * Turns an access-control list into the bytes of `sd` and back, where both directions must keep
 * the same field order and stream version.
 */
#include "admindb/content/content_records.h"

#include <QIODevice>

namespace {

constexpr int kStreamVersion = 10;

} // namespace

QByteArray aclToByteArray(const FileAcl& acl)
{
    QByteArray bytes;
    if (acl.isEmpty())
        return bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream.setVersion(kStreamVersion);
    stream << quint32(acl.owner.size()) << quint32(acl.group.size()) << quint32(acl.entries.size())
           << acl.sourcePlatform << acl.owner << acl.group;
    for (const FileAclEntry& entry : acl.entries)
        stream << entry;
    return bytes;
}

FileAcl fileAttributesFromBytes(const QByteArray& bytes)
{
    FileAcl acl;
    QDataStream stream(bytes);
    stream.setVersion(kStreamVersion);
    // The two lengths are read only to get past them.
    quint32 repeatedLength = 0;
    quint32 count = 0;
    stream >> repeatedLength >> repeatedLength >> count >> acl.sourcePlatform >> acl.owner >>
        acl.group;
    // Ends at the count or at the first entry that can't be read whole, whichever comes first.
    for (FileAclEntry entry; count > 0 && (stream >> entry).status() == QDataStream::Ok; --count)
        acl.entries.append(entry);
    return acl;
}
