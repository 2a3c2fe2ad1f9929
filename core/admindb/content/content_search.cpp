/*
 * Matches files in one SQL statement and folders in memory, then puts both into one list of keys.
 * Folders aren't tied to a revision themselves, so they are found through the parents of its
 * files.
 */
#include "admindb/content/content_search.h"

#include "admindb/content/content_tree.h"
#include "admindb/content/filesets.h"
#include "runtime/db/query.h"

std::vector<ObjectKey> searchRevision(const ZT::DatabaseConnectionPtr& connection,
                                      quint32 revisionId, const QString& text, quint32 places)
{
    const bool inNames = places & SearchNames;
    const bool inComments = places & SearchComments;
    // A place that isn't asked for makes its condition true. With `places` 6 a file needs the text
    // in its name and in its comment.
    ZT::DatabaseQuery files(connection,
                            "SELECT id FROM admin.file WHERE fileset_revision_id = :revision "
                            "AND (NOT :names OR upper(name) LIKE upper(:pattern)) "
                            "AND (NOT :comments OR upper(comment) LIKE upper(:pattern)) "
                            "AND (NOT :ids OR id::text LIKE :pattern) ORDER BY id");
    files.bindValue(":revision", revisionId);
    files.bindValue(":names", inNames);
    files.bindValue(":comments", inComments);
    files.bindValue(":ids", bool(places & SearchIds));
    files.bindValue(":pattern", fillText("%%1%", escapeLikePattern(text)));
    std::vector<ObjectKey> found;
    while (files.next())
        found.push_back({KeyType::File, files.valueULongLong(0)});

    // One match is enough for a folder, and its id isn't compared: SearchIds alone finds no
    // folders.
    for (const auto& [id, folder] : dbFilesGetAllFoldersOfFileset(connection, revisionId, false)) {
        if ((inNames && folder.name.contains(text, Qt::CaseInsensitive)) ||
            (inComments && folder.comment.contains(text, Qt::CaseInsensitive)))
            found.push_back({KeyType::Folder, id});
    }
    return found;
}
