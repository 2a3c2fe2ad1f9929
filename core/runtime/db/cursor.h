// Reads a large result in pieces through a cursor of the server, with flat memory.
//
//     ZT::DatabaseChunkedSelect rows(connection, "SELECT id, name FROM admin.file", 1000);
//     while (rows.next())
//         ...
//
// The cursor lives in the transaction that is open on the connection; without one it begins its
// own, which it commits when it is destroyed.
#pragma once

#include "runtime/db/query.h"
#include "runtime/db/transaction.h"

#include <optional>

namespace ZT {

class DatabaseChunkedSelect : public AbstractDatabaseQuery {
public:
    DatabaseChunkedSelect(const DatabaseConnectionPtr& connection, const QString& select,
                          int chunkSize = 1000);
    ~DatabaseChunkedSelect() override;

    bool next();

private:
    QString cursorName() const;

    int m_chunkSize;
    std::optional<DatabaseTransaction> m_ownTransaction;
};

} // namespace ZT
