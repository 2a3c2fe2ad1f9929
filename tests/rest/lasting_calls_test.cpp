/*
 * Makes calls with callUntilAnswered() to a companion server that fails in chosen ways, and checks
 * which of them are repeated in the background, in what order and for how long. The usual course
 * of a test is to set a bad answer with companion.change(), make the call and look at its
 * immediate result, then set a good answer and wait until the companion's record of requests shows
 * the repetition. Order and waiting are a matter of the service and of the clients that a call is
 * about.
 */
#include "rest/lasting_calls.h"

#include "rest/token_renewal.h"
#include "support/captured_log.h"
#include "support/companion.h"
#include "support/test_ca.h"
#include "support/wait_for.h"

#include <gtest/gtest.h>

namespace {

struct LastingCalls : testing::Test {
    LastingCalls()
    {
        QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
        tls.setCaCertificates({ca.certificate("ca_for_clients")});
        QSslConfiguration::setDefaultConfiguration(tls);
        // The answer to every request for which a test sets no other.
        companion.change("* *", {{"json", QJsonObject()}});
    }

    // They live as long as the process.
    RestClient& service(const char* path) const
    {
        // A LastingCall holds just a pointer to its service, and a call may still be repeated
        // after the body of a test has ended.
        return *new RestClient("localhost", companion.port(), path);
    }
    static LastingCall post(const RestClient& service, const char* path,
                            std::vector<ucgid_t> about = {})
    {
        return {.service = &service,
                .call = {.verb = "POST", .path = path, .body = "[]"},
                .about = std::move(about)};
    }
    // The last parts of the paths that were answered with 200, in the order of the requests:
    // "/sick/first" gives "first". Refused attempts are left out, so the list shows what has
    // arrived and how often.
    QStringList taken(const QString& request) const
    {
        QStringList paths;
        for (const QJsonObject& one : companion.requests(request)) {
            if (one["status"].toInt() == 200)
                paths += one["path"].toString().section('/', -1);
        }
        return paths;
    }

    TestCa ca;
    Companion companion{ca.folder()};
};

TEST_F(LastingCalls, ArriveWhateverTheServiceAnswersAtFirst)
{
    // None of these counts as an answer. The last two look harmless but are a detour to a login
    // page and a page of HTML with a status in the 200s; taking either for success would lose the
    // call.
    const QJsonObject answers[] = {
        {{"status", 503}},
        {{"status", 500}},
        {{"status", 401}},
        {{"status", 403}},
        {{"drop", true}},
        {{"cut", true}},
        {{"status", 302}, {"headers", QJsonObject{{"Location", "/login"}}}},
        {{"status", 203}, {"text", "\n<!DOCTYPE html><title>Under maintenance</title>"}},
    };
    for (const QJsonObject& answer : answers) {
        // The index in the array gives "call0" to "call7". With a service for each answer, a call
        // that is still waiting can't hold up the next case.
        const auto name = "call" + QByteArray::number(&answer - answers);
        const RestClient& one = service(name);
        companion.change("POST *", answer);
        // The first attempt fails within the call and is reported to the caller. The test doesn't
        // make the call again, so what arrives later is the repetition.
        EXPECT_TRUE(callUntilAnswered(post(one, "x")).failed()) << name.constData();
        companion.change("POST *", {});
        EXPECT_TRUE(waitFor([&] { return taken("POST " + name + "/x").size() == 1; }))
            << name.constData();
    }
    companion.stop();
    const RestClient& absent = service("absent");
    EXPECT_TRUE(callUntilAnswered(post(absent, "x")).failed());
    companion.start();
    EXPECT_TRUE(waitFor([&] { return taken("POST absent/x").size() == 1; }));
}

TEST_F(LastingCalls, KeepNobodyWaitingForASilentService)
{
    const RestClient& silent = service("silent");
    companion.change("POST *", {{"delay", 5}});
    // Atomic because the end may be reported from another thread than the one that waits here.
    std::atomic<bool> hasEnded{false};
    LastingCall call = post(silent, "x");
    // The companion takes 5 seconds, but the caller gets a failure after 1. The request itself
    // goes on, so the end is reported later, and a single accepted request shows that it wasn't
    // sent a second time.
    call.longestWait = std::chrono::seconds(1);
    call.ended = [&] { hasEnded = true; };
    EXPECT_TRUE(callUntilAnswered(call).failed());
    EXPECT_FALSE(hasEnded);
    EXPECT_TRUE(waitFor([&] { return hasEnded.load(); }));
    EXPECT_EQ(taken("POST silent/x").size(), 1);
}

TEST_F(LastingCalls, EndWithARefusal)
{
    const RestClient& one = service("one");
    companion.change("POST one/bad", {{"status", 400}});
    // Status 400 is an answer, if a bad one: the call is over and isn't kept. That is why the next
    // call about the same client 7 gets through at once and "bad" is requested just once.
    EXPECT_EQ(callUntilAnswered(post(one, "bad", {7})).status, 400);
    EXPECT_FALSE(callUntilAnswered(post(one, "good", {7})).failed()); // it isn't in the way
    EXPECT_EQ(companion.requests("POST one/bad").size(), 1);
}

TEST_F(LastingCalls, KeepTheirOrderForEachClientAndHoldUpNobodyElse)
{
    const RestClient& sick = service("sick");
    companion.change("POST sick/*", {{"status", 500}});
    // "second" shares client 1 with "first" and has to wait behind it. The same client at another
    // service isn't held up, and neither is client 3 at this one.
    callUntilAnswered(post(sick, "first", {1}));
    EXPECT_TRUE(callUntilAnswered(post(sick, "second", {1, 2})).failed());
    EXPECT_FALSE(callUntilAnswered(post(service("well"), "x", {1})).failed());
    companion.change("POST sick/other", {{"status", 200}}); // the rest is still unwell
    EXPECT_FALSE(callUntilAnswered(post(sick, "other", {3})).failed());
    companion.change("POST sick/*", {});
    ASSERT_TRUE(waitFor([&] { return taken("POST sick/*").size() == 3; }));
    // "other" went past the two waiting calls; these follow in the order in which they were made.
    EXPECT_EQ(taken("POST sick/*"), QStringList({"other", "first", "second"}));
}

TEST_F(LastingCalls, ThatNeverArriveKeepNoOtherFromItsTurn)
{
    const RestClient& sick = service("sick");
    companion.change("POST sick/never", {{"status", 504}});
    companion.change("POST sick/later", {{"status", 500}});
    // Neither call names a client, so there is no order to keep between them: "later" arrives
    // while "never" is still being refused.
    callUntilAnswered(post(sick, "never"));
    callUntilAnswered(post(sick, "later"));
    companion.change("POST sick/later", {{"status", 200}});
    EXPECT_TRUE(waitFor([&] { return taken("POST sick/later").size() == 1; }));
}

TEST_F(LastingCalls, TellOnlyTheLatestState)
{
    const RestClient& one = service("one");
    companion.change("PUT *", {{"status", 503}});
    // Both states go to the same path of the same service, so "new" takes the place of "old",
    // which is still waiting.
    for (const char* state : {"old", "new"})
        callUntilAnswered({.service = &one,
                           .call = {.verb = "PUT", .path = "s", .body = state},
                           .isState = true});
    // The refused attempts are counted first, so that the next request is known to be one made
    // after the service recovered. It must carry the newer body.
    const qsizetype refused = companion.requests("PUT one/s").size();
    companion.change("PUT *", {});
    ASSERT_TRUE(waitFor([&] { return companion.requests("PUT one/s").size() > refused; }));
    EXPECT_EQ(companion.requests("PUT one/s").constLast()["body"], "new");
    callUntilAnswered(post(one, "later"));
    // After a further call there is still only one accepted PUT, so the old state was dropped and
    // not merely put behind the new one.
    EXPECT_EQ(taken("PUT one/s").size(), 1);
}

TEST_F(LastingCalls, RenewTheTokenThatAServiceRefuses)
{
    RestClient& one = service("one");
    one.setSharedSecret("old");
    // The refusal with 401 has to set off this renewal. The repetition then carries the new token,
    // so the header is made from the secret at the time of each attempt and not kept with the
    // call.
    setTokenRenewal([&] { one.setSharedSecret("new"); });
    companion.change("POST *", {{"status", 401}});
    callUntilAnswered(post(one, "x"));
    companion.change("POST *", {});
    ASSERT_TRUE(waitFor([&] { return taken("POST one/x").size() == 1; }));
    EXPECT_EQ(companion.requests("POST one/x").constLast()["headers"]["Authorization"],
              "Bearer new");
    // The renewal is kept outside the test and would otherwise still be there for the tests that
    // follow.
    setTokenRenewal({});
}

TEST_F(LastingCalls, AreForgottenWhenWithdrawnAndNamedWhenTheyAreLeft)
{
    const RestClient& one = service("one");
    companion.change("POST *", {{"status", 503}});
    int ended = 0;
    LastingCall call = post(one, "withdrawn", {4});
    call.ended = [&] { ++ended; };
    callUntilAnswered(call);
    callUntilAnswered(post(one, "left", {5}));
    // Withdrawing goes by service and client: the call about client 4 is dropped, the one about
    // client 5 stays and is named in the log. A withdrawn call is reported as ended too, so
    // whoever waits for that isn't left waiting.
    withdrawLastingCalls(one, 4);
    CapturedLog log;
    logUnansweredCalls();
    EXPECT_EQ(ended, 1);
    EXPECT_TRUE(log.text().contains("POST /one/left of client 5"));
    EXPECT_FALSE(log.text().contains("withdrawn"));
}

// A service that is silent has a call under way most of the time.
TEST_F(LastingCalls, AreNotMadeAgainWhenTheyWereWithdrawnWhileUnderWay)
{
    const RestClient& one = service("one");
    companion.change("POST one/withdrawn", {{"status", 503}, {"delay", 2}});
    std::atomic<int> ended{0};
    LastingCall call = post(one, "withdrawn", {4});
    // The answer takes 2 seconds and the caller waits for 1, so the request is still under way
    // when it is withdrawn. Its 503 would normally lead to a repetition; the count of 1 shows that
    // none was made, and the next call about client 4 isn't blocked.
    call.longestWait = std::chrono::seconds(1);
    call.ended = [&] { ++ended; };
    EXPECT_TRUE(callUntilAnswered(call).failed());
    withdrawLastingCalls(one, 4);
    EXPECT_FALSE(callUntilAnswered(post(one, "next", {4})).failed());
    EXPECT_EQ(companion.requests("POST one/withdrawn").size(), 1);
    EXPECT_EQ(ended, 1);
}

} // namespace
