// The secret with which this process opens the companion's services is a token that administrators
// can renew. The notice of it may get lost; a service that refuses us tells as much.
#pragma once

#include <functional>

// What reads the token anew. Set once, at the start.
void setTokenRenewal(std::function<void()> renewal);
// On a thread of the global pool, one at a time. Any thread may call.
void renewTokenSoon();

inline bool isRefusalOfToken(int status)
{
    return status == 401 || status == 403;
}
