// What hangs on the outcome of one transaction of the client server. Whoever works in it notes here
// what may only happen once the work is kept (telling others, showing devices what was read), and
// what has to be taken back otherwise.
//
//     ZT::DatabaseTransaction transaction("Admin DB: periodic checks", connection);
//     Cycle cycle = ServerDBCache::instance().syncData();
//     transaction.commit();
//     cycle.committed();
//
// One that is destroyed without having been told of the commit counts as rolled back.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/snapshot.h"

#include <functional>
#include <vector>

class Cycle {
public:
    using Action = std::function<void()>;

    Cycle() = default;
    Cycle(Cycle&&) = default;
    Cycle& operator=(Cycle&&) = delete;
    ~Cycle();

    // Actions run in the order in which they were noted, on the thread that ends the cycle. One
    // that throws is logged and holds up no other.
    void onCommit(Action action) { m_onCommit.push_back(std::move(action)); }
    void onRollback(Action action) { m_onRollback.push_back(std::move(action)); }

    // Readers of `snapshot` get `value` once the cycle is committed.
    template <typename Value>
    void publish(Snapshot<Value>& snapshot, Value value)
    {
        onCommit([&snapshot, kept = std::make_shared<Value>(std::move(value))] {
            snapshot.set(std::move(*kept));
        });
    }

    void committed();

private:
    std::vector<Action> m_onCommit;
    std::vector<Action> m_onRollback;
};

// A subject with data of its own that takes part in the cache's cycles: see
// `ServerDBCache::addStep`. It is called on the cycle's thread, inside its transaction, while the
// model can't change. An exception ends the cycle.
class CycleStep {
public:
    virtual ~CycleStep() = default;

    // In the first cycle and after each change of the model. What devices get of it is published
    // with the cycle: they see the old model or the new one. False: this model can't be served.
    // Devices are then told the previous model number, and the next regular cycle asks again.
    virtual bool readModel(const ZT::DatabaseConnectionPtr&, Cycle&) { return true; }

    // In every cycle, after the logons have been written.
    virtual void exchange(const ZT::DatabaseConnectionPtr&, Cycle&) {}
};
