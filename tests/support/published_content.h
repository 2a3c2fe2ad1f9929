// Content and associations for tests of what devices get: rows and work copies as consoles leave
// them, ready for updateModel(). Needs folders of its own, and initServerPaths.
#pragma once

#include "filesets/store/store_files.h"
#include "filesets/store/work_copies.h"
#include "runtime/text.h"
#include "support/database.h"
#include "support/filesets.h"
#include "support/model_update.h"

#include <QFile>

inline void uploadFork(TestDatabase& database, quint32 fileId, const QByteArray& content,
                       char fork = 'D')
{
    quint32 crc = 0;
    updateCrc32(crc, content);
    QFile::remove(workCopyPath(fileId, fork));
    writeFork(workCopyPath(fileId, fork), content);
    database.run(fillText("UPDATE admin.file SET %1_fork_size = %2, crc_%1_fork = %3 WHERE id = %4",
                          fork == 'D' ? "data" : "resource", content.size(), crc, fileId));
}

inline quint32 uploadFile(TestDatabase& database, quint32 revisionId, const QByteArray& content,
                          const QString& name = "file")
{
    const quint32 id = database
                           .read(fillText("INSERT INTO admin.file (parent_id, name, "
                                          "fileset_revision_id) VALUES (99, '%1', %2) RETURNING id",
                                          name, revisionId))
                           .toUInt();
    uploadFork(database, id, content);
    return id;
}

// With one payload for each bundle, which has `note` under the key "note".
inline QByteArray policyFile(const QStringList& bundles, const QString& note = "-")
{
    QVariantList payloads;
    for (const QString& bundle : bundles)
        payloads.append(QVariantMap{{"bundle_id", bundle}, {"note", note}});
    return variantToPlistXml({{{"payloads", payloads}}});
}

// `settings` are assignments to further columns: "is_kiosk = 1".
inline quint32 associate(TestDatabase& database, quint64 item, quint32 target,
                         const QString& settings = {})
{
    const QString id = database.read(fillText("INSERT INTO admin.association (user_group_id, "
                                              "fileset_or_group_id) VALUES (%1, %2) RETURNING id",
                                              item, target));
    if (!settings.isEmpty())
        database.run(fillText("UPDATE admin.association SET %1 WHERE id = %2", settings, id));
    return id.toUInt();
}
