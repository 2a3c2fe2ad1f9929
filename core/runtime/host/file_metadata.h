// What the system knows of one file: its status and its access control list.
//
//     ZTFileMetadata file(path);
//     file.readStat();
//     if (file.exists && !file.isSymlink) ...
//
// Both are read once an object; who needs fresh values makes a new one. A symbolic link is
// described and changed itself, never what it points to. Not for use by several threads at once.
#pragma once

#include "runtime/host/file_acl.h"

#include <QString>

class ZTFileMetadata {
public:
    explicit ZTFileMetadata(const QString& filePath) : path(filePath) {}

    // Leaves everything as it is when there is nothing at the path.
    void readStat();

    // Empty when the permission bits say all there is to say.
    const FileAcl& captureAcl();

    // Replaces the lists of the file by a captured one; an empty one leaves the permission bits
    // alone. Named users and groups are looked up on this machine first. True when all of it is on
    // the file. A list from another system is refused before anything is touched.
    [[nodiscard]] bool applyAcl(const FileAcl& list);

    QString path;
    bool exists = false;
    bool isDirectory = false;
    bool isSymlink = false;
    qint64 size = 0;       // 0 for a folder
    qint64 changeTime = 0; // seconds since the epoch
    qint64 modificationTime = 0;
    quint32 ownerId = 0;
    quint32 groupId = 0;
    quint32 mode = 0; // type and permission bits
    FileAcl acl;

private:
    bool m_statLoaded = false;
    bool m_aclLoaded = false;
};
