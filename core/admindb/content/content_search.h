// Finding a text among the files and folders of a revision.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/names/object_key.h"

#include <vector>

enum SearchPlace : quint32 { SearchNames = 2, SearchComments = 4, SearchIds = 8 };

// The files that have the text in all of the `places`, then the folders that have it in their name
// or their comment, as far as these are asked for; each by id. Case doesn't count. For files "_"
// stands for any character.
std::vector<ObjectKey> searchRevision(const ZT::DatabaseConnectionPtr& connection,
                                      quint32 revisionId, const QString& text, quint32 places);
