// The configuration profile that a revision delivers to Apple devices.
#pragma once

#include "runtime/db/connection.h"

// What is larger is no profile, and isn't read.
constexpr qint64 kLargestProfile = 16 << 20;

struct MobileProfile {
    QString identifier;
    QByteArray data; // the file as it is, signed or not
    quint32 fileId = 0;
};

// False, with a line in the log, when the revision has no profile with an identifier.
[[nodiscard]] bool
dbFilesetRevisionsGetMobileProfileIDAndData(const ZT::DatabaseConnectionPtr& connection,
                                            quint32 revisionId, MobileProfile& profile);
