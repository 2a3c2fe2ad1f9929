#include "rest/token_renewal.h"

#include <QThreadPool>

#include <atomic>

namespace {

std::function<void()>& tokenRenewal()
{
    static auto* const renewal = new std::function<void()>;
    return *renewal;
}

} // namespace

void setTokenRenewal(std::function<void()> renewal)
{
    tokenRenewal() = std::move(renewal);
}

void renewTokenSoon()
{
    static std::atomic<bool> isUnderWay{false};
    if (!tokenRenewal() || isUnderWay.exchange(true))
        return;
    QThreadPool::globalInstance()->start([] {
        tokenRenewal()();
        isUnderWay = false;
    });
}
