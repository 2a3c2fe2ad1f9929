/*
 * Plays the web application to a RestrictionManager: a companion server answers its reads of the
 * lock list and a NATS server carries the notices of changes. The test changes the list, causes a
 * read by a notice or with refresh(), and waits until isLocked() and its relatives agree.
 * DjangoService is configured before the manager is made, because the manager reads the list
 * without being asked.
 */
#include "rest/restriction_manager.h"

#include "rest/django_service.h"
#include "runtime/names/nats_subjects.h"
#include "support/companion.h"
#include "support/nats_server.h"
#include "support/wait_for.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QJsonArray>

#include <gtest/gtest.h>

namespace {

const char* const kLocks = "GET restrictions/operations/user_operations/";

// A user id may come as a number or as a string; "7" and 7 both make a lock. An empty session with
// user 0 is a lock that nobody owns.
QJsonObject lockOf(const char* resource, const QString& session, const QJsonValue& userId)
{
    return {{"resource", resource},
            {"owner", QJsonObject{{"session_key_hash", session}, {"user_id", userId}}}};
}

} // namespace

TEST(RestrictionManager, FollowsTheLocksOfTheWebApplication)
{
    NatsServer bus;
    Companion companion(bus.ca().folder());
    QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
    tls.setCaCertificates({bus.ca().certificate("ca_for_clients")});
    QSslConfiguration::setDefaultConfiguration(tls);
    ZT::DjangoService::instance().configure("localhost", companion.port(), "secret", false);

    const auto controller = bus.connect();
    const auto announce = [&](const char* subject, const QJsonArray& locks) {
        // The list has to be in place before the notice goes out, or the manager could read the
        // old one. The notice itself carries no locks, only "{}".
        companion.change(kLocks, {{"json", locks}});
        controller->publish({subject, "{}", nullptr, 0});
    };
    RestrictionManager locks(nullptr, controller.get());
    ASSERT_TRUE(waitFor([&] { return !companion.requests(kLocks).isEmpty(); }));
    EXPECT_FALSE(locks.isLocked(kModelRevertKey));

    // The periodic read would be too late for these.
    announce(nats_subjects::kRestrictionsOperationStarted,
             {lockOf("model_revert", "kim", "7"), lockOf("fileset:42", "", 0)});
    ASSERT_TRUE(waitFor([&] { return locks.isLocked(kModelRevertKey); }));
    EXPECT_FALSE(locks.isLocked({7, 42})) << "nobody owns it";
    // The record of a lock without an owner can still be read, although it locks nothing.
    EXPECT_EQ(locks.lockRecordOf({7, 42})["resource"], "fileset:42");
    EXPECT_TRUE(locks.isLockedByOtherSession("alex"));
    // The ownerless lock must not count here: its empty session differs from "kim" as well.
    EXPECT_FALSE(locks.isLockedByOtherSession("kim"));

    announce(nats_subjects::kRestrictionsOperationStopped, {});
    ASSERT_TRUE(waitFor([&] { return !locks.isLocked(kModelRevertKey); }));

    // Without a notice, and then without an answer.
    companion.change(kLocks, {{"json", QJsonArray{lockOf("model_revert", "kim", 7)}}});
    locks.refresh();
    ASSERT_TRUE(waitFor([&] { return locks.isLocked(kModelRevertKey); }));
    companion.change(kLocks, {{"status", 503}});
    const qsizetype reads = companion.requests(kLocks).size();
    locks.refresh();
    // More than reads + 1 means the read of refresh() and at least one repetition, both answered
    // with 503. A failed read isn't an empty list, so the known lock stays.
    ASSERT_TRUE(waitFor([&] { return companion.requests(kLocks).size() > reads + 1; }))
        << "repeated";
    EXPECT_TRUE(locks.isLocked(kModelRevertKey));
}
