// Calls that a companion's service has to get, because nobody would ever make up for them: what an
// administrator was told is done, and what a device reports once.
//
//     callUntilAnswered({.service = &AuthRestClient::instance(), .call = …, .about = {id}});
//
// What fails in a way that can pass is made again until the service has answered: no answer, or
// that of a service which is starting, unwell or waits for our new token. Calls to one service
// about the same client keep their order. No service holds up the calls to another one, and one
// that is away is asked by a single call at a time.
//
// Any thread may call, and nothing waits for the database. When the process ends, the log names
// what hasn't arrived.
#pragma once

#include "rest/rest_client.h"
#include "runtime/ids.h"

#include <optional>
#include <vector>

struct LastingCall {
    const RestClient* service; // lives as long as the process
    RestCall call;
    std::vector<ucgid_t> about = {}; // the clients that it concerns
    // Tells how something is now: it takes the place of an earlier one with its verb and path that
    // hasn't arrived.
    bool isState = false;
    QString failure = {}; // for the log, before the reason; without it the path is named
    // Once it is answered, refused or withdrawn. On the network's thread, which mustn't wait.
    std::function<void()> ended = {};
    // So long `callUntilAnswered` waits for a service that is slow, or silent. The call goes on.
    std::chrono::seconds longestWait{60};
};

// Waits for the first try, and gives its result: after a failure that can pass, the call is made
// again all the same.
NetworkReply callUntilAnswered(LastingCall call);
// Doesn't wait.
void callUntilAnsweredLater(LastingCall call);
// Has the calls about this client, or all without one, not made again. One that is under way goes
// on, and is the last.
void withdrawLastingCalls(const RestClient& service, std::optional<ucgid_t> client = {});

// Whether a call that has failed like this can succeed later.
bool canPass(const NetworkReply& failure);
// Whether nobody has answered, or not to the end, or only who stands in front of the service or
// doesn't know us. Any other failure may be the fault of what was sent.
bool isServiceAway(const NetworkReply& failure);

// Tells the log what is still to arrive. By itself when the application object goes.
void logUnansweredCalls();
