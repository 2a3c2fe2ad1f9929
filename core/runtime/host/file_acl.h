// A file's access control list as the database, devices and consoles carry it.
//
// An entry travels as 31 integers and a byte string. Lists that other systems captured use the same
// form with other words; they are carried unchanged and never written onto a Linux file.
#pragma once

#include <QByteArray>
#include <QDataStream>
#include <QList>

#include <array>

constexpr quint32 kAclCapturedOnLinux = 1;

struct FileAclEntry {
    // The words that an entry captured on Linux uses. Stored lists rely on their order.
    enum Word {
        SourcePlatform, // kAclCapturedOnLinux
        UserId,         // of a named user
        GroupId,        // of a named group
        IsUser,         // the name is a user's, not a group's
        IsFile,         // the list was captured from a file, not from a folder
        NameLength,
        Length, // of the whole entry
        Read,
        Write,
        Execute,
        FileInherit, // these three are set together, for entries of a folder's default list
        DirectoryInherit,
        InheritOnly,
        TagType, // as libacl numbers them; 0 is none
        WordCount = 31
    };

    std::array<qint32, WordCount> words{};
    QByteArray name; // of the user or group; the raw id where it has no name

    qint32& operator[](Word word) { return words[word]; }
    qint32 operator[](Word word) const { return words[word]; }

    // The name doesn't count: it repeats the id.
    bool operator==(const FileAclEntry& other) const { return words == other.words; }
};

struct FileAcl {
    quint32 sourcePlatform = 0; // 0: nothing captured
    QByteArray owner;           // user id, 4 bytes in host order
    QByteArray group;           // group id, likewise
    QList<FileAclEntry> entries;

    bool isEmpty() const
    {
        return sourcePlatform == 0 && owner.isEmpty() && group.isEmpty() && entries.isEmpty();
    }
};

QDataStream& operator<<(QDataStream& stream, const FileAclEntry& entry);
QDataStream& operator>>(QDataStream& stream, FileAclEntry& entry);
