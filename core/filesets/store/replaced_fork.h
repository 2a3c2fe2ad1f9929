// An upload takes the place of its fork's work copy before its row is committed: afterwards an
// update of the model might come first. Until the commit is sure, what was there lies beside it,
// also for the next process. To be called under lockFilesetContent.
#pragma once

#include <QString>

// False, with a line in the log, when `path` can't become the work copy, or when nobody knows yet
// how the commit of an earlier upload went. The former one is still there then.
[[nodiscard]] bool replaceWorkCopy(const QString& path, quint32 fileId, char fork);

// One of them ends it.
void forgetFormerWorkCopy(quint32 fileId, char fork);
void restoreFormerWorkCopy(quint32 fileId, char fork);
