/*
 * Keeps one callback and runs it on the global thread pool when asked.
 */
#include "rest/token_renewal.h"

#include "runtime/snapshot.h"

#include <QThreadPool>

#include <atomic>

namespace {

// Never destroyed: threads of the pool may outlive the end of main().
Snapshot<std::function<void()>>& tokenRenewal()
{
    static auto* const renewal = new Snapshot<std::function<void()>>;
    return *renewal;
}

} // namespace

void setTokenRenewal(std::function<void()> renewal)
{
    tokenRenewal().set(std::move(renewal));
}

void renewTokenSoon()
{
    static std::atomic<bool> isUnderWay{false};
    const auto renewal = tokenRenewal().get();
    // The order matters: without a callback the flag stays clear. A call during a renewal is
    // dropped, not queued.
    if (!*renewal || isUnderWay.exchange(true))
        return;
    QThreadPool::globalInstance()->start([renewal] {
        (*renewal)();
        isUnderWay = false;
    });
}
