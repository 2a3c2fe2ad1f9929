// Changes to the fileset statuses of many clients, made with a few statements. Each row is named
// once.
#pragma once

#include "runtime/db/fast_copy.h"
#include "runtime/ids.h"

#include <optional>
#include <span>
#include <vector>

namespace gpb_client {
class FilesetStatus;
}

class StatusBatch {
public:
    // The row becomes what the client has reported, with `status` as the status that counts. Its
    // scripts take the place of the stored ones; of one that is listed twice the last stays. A
    // report that names no association keeps the stored one. `isNew` tells that the caller has
    // found no such row; that spares the server much, and is no harm when one has appeared since.
    // `report` must last until the batch has been executed.
    void write(ucgid_t client, const gpb_client::FilesetStatus& report, int status,
               std::optional<bool> isSelectedByDefault, bool isNew);
    // The status and its date, and nothing else.
    void changeStatus(ucgid_t client, quint32 revision, int status);
    void remove(ucgid_t client, quint32 revision);

    // Inside the caller's transaction. A failure throws.
    void execute(const ZT::DatabaseConnectionPtr& connection) const;

private:
    struct Row {
        ucgid_t client;
        const gpb_client::FilesetStatus* report;
        int status;
        std::optional<bool> isSelectedByDefault;
    };
    struct Rows {
        std::vector<ucgid_t> clients;
        std::vector<quint32> revisions;
    };

    [[nodiscard]] bool insert(const ZT::DatabaseConnectionPtr& connection,
                              const QDateTime& now) const;
    void upsert(const ZT::DatabaseConnectionPtr& connection, const QDateTime& now,
                std::span<const Row> rows) const;

    std::vector<Row> m_new;
    std::vector<Row> m_upserts;
    ZT::CopyRows m_scripts; // of `m_upserts`
    Rows m_changed;
    std::vector<int> m_newStatuses; // of `m_changed`
    Rows m_removed;
};
