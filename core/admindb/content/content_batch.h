// Creating many folders and files with a few statements, in the caller's transaction (see
// lockFilesetContent).
#pragma once

#include "filesets/store/container.h"
#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <QHashFunctions>

// What becomes of a file whose name the revision has in that folder already, be it from an earlier
// record of the same batch. What replaces a script is run in its place.
enum class ExistingFiles { AddBeside, Skip, Replace };

// From the id that a record has in the batch to that of its row; 0: it has got none.
using IdPairs = std::vector<std::pair<quint32, quint32>>;

// Adds the records to the revision, as empty files, and marks it modified. A folder that exists
// under its name is used as it is, and a parent that the batch doesn't hold is taken for the id of
// a row. The pairs are those of the folders, parents first, and then those of the files. Nothing,
// and no change, when folders form a cycle; a parent that has no row ends the request (-105).
[[nodiscard]] std::optional<IdPairs>
batchCreateFilesFolders(const ZT::DatabaseConnectionPtr& connection, ContainerRecords records,
                        quint32 revisionId, ExistingFiles existing);

struct WantedFolder {
    DB_Folder row; // its id doesn't count
    // The place of an earlier one in the list, in which this one lies; else `row.parent_id` counts.
    std::optional<size_t> parent;
};
// The id of each: of the folder that has its name in its parent, or of a new one. Takes one
// statement for each level of folders that exist.
std::vector<quint32> dbFoldersFindOrCreate(const ZT::DatabaseConnectionPtr& connection,
                                           const std::vector<WantedFolder>& folders);

struct FilePlace {
    quint32 parentId = 0;
    QByteArray name; // as stored

    bool operator==(const FilePlace&) const = default;
    friend size_t qHash(const FilePlace& place, size_t seed = 0)
    {
        return qHashMulti(seed, place.parentId, place.name);
    }
};
struct PlacedFile {
    quint32 id = 0;
    FilePlace place;
};
// The revision's files that lie right in these folders.
std::vector<PlacedFile> dbFilesInFolders(const ZT::DatabaseConnectionPtr& connection,
                                         quint32 revisionId, const IDSet& folderIds);
