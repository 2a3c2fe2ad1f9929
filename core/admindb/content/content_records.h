// The files and folders that revisions are made of.
//
// A file belongs to one revision. A folder belongs to none: the folders of a revision are those
// that hold its files and all above them, and revisions usually share theirs.
#pragma once

#include "runtime/host/file_acl.h"

#include <QByteArray>
#include <QString>

// The root of every revision, which stands for all of it.
constexpr quint32 kRootFolder = 99;
constexpr quint32 kWindowsDriversFolder = 141;
// Folders below this id are predefined: they are never created or deleted. Those from 100 on lie in
// the root; most of them have no row, and may hold files and folders all the same.
constexpr quint32 kFirstOrdinaryFolder = 200;

struct DB_Folder {
    quint32 id = 0;
    quint32 parent_id = 0;
    QString name;
    QString comment;
    qint32 unix_owner_id = 0;
    qint32 unix_group_id = 0;
    quint32 unix_mode = 0;
    quint32 date_created = 0;
    quint32 date_modified = 0;
    quint32 folder_flags = 0;
    QByteArray sd; // the access-control list; empty without one
};

struct DB_File {
    quint32 id = 0;
    quint32 parent_id = 0;
    quint32 fileset_id = 0; // of the revision
    quint32 fileset_revision_id = 0;
    QString name;
    QString comment;
    quint32 zephtor_bits = 0; // how devices verify and overwrite it
    quint64 creation_date = 0;
    quint64 modification_date = 0;
    QByteArray sd;
    qint64 data_fork_size = 0; // sizes and CRCs are 0 until the fork is uploaded
    qint64 resource_fork_size = 0;
    quint32 mac_file_type = 0;
    quint32 mac_creator = 0;
    quint32 crc_data_fork = 0;
    quint32 crc_resource_fork = 0;
    qint32 unix_owner_id = 0;
    qint32 unix_group_id = 0;
    quint32 unix_mode = 0;
    quint32 file_flags = 0;
};

// The form of `sd`. An empty list has no bytes; of bytes that end early, the whole entries count.
QByteArray aclToByteArray(const FileAcl& acl);
FileAcl fileAttributesFromBytes(const QByteArray& bytes);
