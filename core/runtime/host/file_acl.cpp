#include "runtime/host/file_acl.h"

QDataStream& operator<<(QDataStream& stream, const FileAclEntry& entry)
{
    for (const qint32 word : entry.words)
        stream << word;
    return stream << entry.name;
}

QDataStream& operator>>(QDataStream& stream, FileAclEntry& entry)
{
    for (qint32& word : entry.words)
        stream >> word;
    return stream >> entry.name;
}
