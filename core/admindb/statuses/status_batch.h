// Changes to the fileset statuses of many clients, made with a few statements. Each row is named
// once.
#pragma once

#include "runtime/db/fast_copy.h"
#include "runtime/ids.h"

namespace gpb_client {
class FilesetStatus;
}

class StatusBatch {
public:
    // The row becomes what the client has reported, with `status` as the status that counts. Its
    // scripts take the place of the stored ones; of one that is listed twice the last stays. A
    // report that names no association keeps the stored one.
    void write(ucgid_t client, const gpb_client::FilesetStatus& report, int status,
               std::optional<bool> isSelectedByDefault);
    // The status and its date, and nothing else.
    void changeStatus(ucgid_t client, quint32 revision, int status);
    void remove(ucgid_t client, quint32 revision);

    // Inside the caller's transaction. A failure throws.
    void execute(const ZT::DatabaseConnectionPtr& connection) const;

private:
    struct Rows {
        std::vector<ucgid_t> clients;
        std::vector<quint32> revisions;
    };

    void upsert(const ZT::DatabaseConnectionPtr& connection, const QDateTime& now) const;

    ZT::CopyRows m_statuses;
    ZT::CopyRows m_scripts;
    bool m_namesAssociations = false;
    Rows m_changed;
    std::vector<int> m_newStatuses; // of `m_changed`
    Rows m_removed;
};
