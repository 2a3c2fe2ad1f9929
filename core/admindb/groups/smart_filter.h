// The stored rules of smart groups. Here a definition is bytes; smartgroups/rules/ understands it.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <vector>

struct DB_SmartFilter {
    // The copy is what has been published with the model, and what devices are judged by.
    explicit DB_SmartFilter(bool useCopyTable = false) : useCopyTable(useCopyTable) {}

    quint32 id = 0; // 0: not stored yet
    ucgid_t ucg_id = 0;
    QByteArray filter_data;
    bool fast_evaluation = false; // only read: the web application sets it
    bool useCopyTable;

    // In the order of their ids.
    static std::vector<DB_SmartFilter> getAll(const ZT::DatabaseConnectionPtr& connection,
                                              bool useCopyTable);
    // 0, or -1 when the group has none: then the filter is a new one, without group and data.
    int getFilterByUcgID(const ZT::DatabaseConnectionPtr& connection, ucgid_t group);
    // Throws DatabaseTextException when there is no such group.
    void upsert(const ZT::DatabaseConnectionPtr& connection);

    // 0, or -1 for the copy, from which only the model update deletes.
    int deleteFromDB(const ZT::DatabaseConnectionPtr& connection) const
    {
        return deleteFromDBByFilterID(connection, id);
    }
    int deleteFromDBByFilterID(const ZT::DatabaseConnectionPtr& connection, quint32 filterId) const;
};

const char* smartFilterTableName(const DB_SmartFilter& filter);
