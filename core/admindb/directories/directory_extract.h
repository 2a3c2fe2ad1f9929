// What has been read from the directory servers: a tree of entries for each.
#pragma once

#include "runtime/db/connection.h"

#include <vector>

namespace ZT {

struct LDAPExtractInformation {
    static constexpr quint32 kOrphan = 4; // a flag: it is in the directory no more

    quint32 id = 0;
    quint32 parent_id = 0;
    quint32 flags = 0;
    quint32 type = 0;        // gpb_server::LDAPExtractType
    quint32 original_id = 0; // of a clone: the entry that it copies
    QString dn;
    QString uid_part;
    QString pretty_name;
    bool isStale = false; // the last extraction from its server has failed
};

} // namespace ZT

class DB_LDAPExtract {
public:
    // For consoles: the bytes of an LDAPExtractResponse.
    static QByteArray getAll(const ZT::DatabaseConnectionPtr& connection);
    // For smart groups, in the order of the ids.
    static std::vector<ZT::LDAPExtractInformation>
    getAllInformation(const ZT::DatabaseConnectionPtr& connection);

    // From admin.ldap_extract, but only if a server that is kept has rows there; or else from the
    // working table. Does nothing when no server is kept.
    static void deleteRowsOfRemovedServers(const ZT::DatabaseConnectionPtr& connection,
                                           const QList<qint64>& keptServerIds, bool mainTable);
};

// Marks the orphans as seen by the import. The extraction removes only those.
void dbLdapExtractSetFlags(const ZT::DatabaseConnectionPtr& connection);
