// Who is in which smart group as devices are told: the table admin.smart_group_membership, and its
// copy in memory. Any thread may look; one thread reads and writes the database.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/snapshot.h"
#include "smartgroups/evaluation/results.h"
#include "smartgroups/match_list.h"

#include <unordered_map>

class SmartGroupCache {
public:
    using Clients = std::unordered_set<ucgid_t>;
    // The smart groups of each client that is in any.
    using MemberSnapshot = std::unordered_map<ucgid_t, std::vector<ucgid_t>>;

    QList<SmartFilterMatch> fetchSmartFilterMatchesByUCGID(ucgid_t client) const;
    MemberSnapshot memberSnapshot(const Clients& clients) const;
    // Whether the members of this filter were found by this definition, as far as we know. Those of
    // a new one haven't been looked for.
    bool isFoundBy(quint32 filter, const QByteArray& definition) const;

    void load(const ZT::DatabaseConnectionPtr& connection);
    // Follows the published groups: new ones have no members yet.
    void readSmartFilterCopyUcgIds(const ZT::DatabaseConnectionPtr& connection);

    // Writes how the results differ from what is stored, and gives the clients that this concerns.
    // Groups that aren't known, or whose filter is gone or held by somebody else, are skipped. The
    // cache stays as it is until `committed` is called; a write that never is does no harm, even if
    // the database has kept it.
    Clients processSmartFilterMatches(const ZT::DatabaseConnectionPtr& connection,
                                      const EvaluationResults& results);
    void committed();

private:
    struct Members {
        std::vector<ucgid_t> ids;       // ascending
        std::vector<qint64> matchTimes; // since when each is one
    };
    struct Group {
        ucgid_t smartGroupUcgId = 0;
        std::shared_ptr<const Members> members = std::make_shared<const Members>();
        QByteArray definition = {}; // by which they were found; empty when that isn't known
    };
    using Groups = std::map<quint32, Group>; // by filter

    static Groups publishedGroups(const ZT::DatabaseConnectionPtr& connection, const Groups& known);
    void restoreMembers(const ZT::DatabaseConnectionPtr& connection) const;
    static std::vector<EvaluationResult> supersededFilters(const Groups& groups,
                                                           const EvaluationResults& results);
    void writeGroup(const ZT::DatabaseConnectionPtr& connection, const EvaluationResult& result,
                    const Group& group, qint64 now);

    Snapshot<Groups> m_groups;
    // Of a write that hasn't been committed, as far as we know.
    std::map<quint32, std::shared_ptr<const Members>> m_written;
    std::map<quint32, QByteArray> m_definitions; // that have found other members, or the same
    Clients m_changed;
};
