// Reads a large result row by row while the server is still making it, with flat memory.
//
//     ZT::DatabaseRowStream rows(connection, "SELECT id, name FROM admin.file");
//     while (rows.next())
//         ...
//
// Unlike a cursor (cursor.h), whose two ends wait for each other at every chunk, it has the
// connection to itself until the last row or its own end. A statement that fails throws
// DatabaseSQLException, possibly after some rows.
#pragma once

#include "runtime/db/query.h"

namespace ZT {

class DatabaseRowStream : public AbstractDatabaseQuery {
public:
    DatabaseRowStream(const DatabaseConnectionPtr& connection, const QString& select);
    ~DatabaseRowStream() override; // reads what is left

    bool next();

private:
    void finish();
    DatabaseSQLException failure(const pg_result* result) const;

    bool m_isFinished = false;
};

} // namespace ZT
