// A transaction, or a savepoint when one is open on the connection already.
//
// Ends by commit or rollback, else at destruction: then it rolls back, or commits when made so.
// Inner transactions end before outer ones; only the outermost commit makes the work durable.
#pragma once

#include "runtime/db/connection.h"

namespace ZT {

class DatabaseTransaction {
public:
    enum OnDestroy : bool { RollbackOnDestroy = false, CommitOnDestroy = true };

    // `name` appears in the log only. With no transaction open a lost connection is opened again;
    // all other failures throw.
    DatabaseTransaction(const QString& name, const DatabaseConnectionPtr& connection,
                        bool commitOnDestroy = RollbackOnDestroy);
    ~DatabaseTransaction();
    DatabaseTransaction(const DatabaseTransaction&) = delete;
    DatabaseTransaction& operator=(const DatabaseTransaction&) = delete;

    // Returns only when the server has kept the work. When it throws, the transaction has ended and
    // nothing of it is kept (after a connection lost during the commit itself, nobody can know).
    void commit();
    // Whatever happens, nothing of the transaction can be committed any more.
    void rollback();

private:
    enum class State { Ended = 0, Outermost = 1, Savepoint = 2 };

    QString savepointName() const;
    void undo(State state);

    DatabaseConnectionPtr m_connection;
    State m_state = State::Ended;
    QString m_logName;
    bool m_commitOnDestroy;
};

} // namespace ZT
