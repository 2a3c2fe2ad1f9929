// The two forms that most statements about content have. For the sources of this folder.
#pragma once

#include "runtime/db/query.h"
#include "runtime/ids.h"

#include <vector>

// Runs the statement with these values and gives the first column of its rows.
template <typename Ids = std::vector<quint32>, typename... Values>
Ids selectIds(const ZT::DatabaseConnectionPtr& connection, const QString& statement,
              const Values&... values)
{
    ZT::DatabaseQuery query(connection, statement);
    query.bindValues(values...);
    Ids ids;
    while (query.next())
        ids.insert(ids.end(), query.valueUInt(0));
    return ids;
}

// Runs the statement with these values and gives the number of rows that it has changed.
template <typename... Values>
int changeRows(const ZT::DatabaseConnectionPtr& connection, const QString& statement,
               const Values&... values)
{
    ZT::DatabaseQuery query(connection, statement);
    query.bindValues(values...);
    query.exec();
    return query.numRowsAffected();
}
