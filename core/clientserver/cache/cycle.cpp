/*
 * Runs the noted actions of a cycle: a commit empties the rollback list first, so that the
 * destructor, which runs that list, finds nothing to undo.
 */
#include "clientserver/cache/cycle.h"

#include "runtime/log.h"

namespace {

void runAll(const std::vector<Cycle::Action>& actions)
{
    for (const Cycle::Action& action : actions) {
        try {
            action();
        } catch (const std::exception& exception) {
            logMessage(kLogFatal, "What follows a cycle has failed: %1", exception.what());
        }
    }
}

} // namespace

Cycle::~Cycle()
{
    runAll(m_onRollback);
}

void Cycle::committed()
{
    m_onRollback.clear();
    runAll(std::exchange(m_onCommit, {}));
}
