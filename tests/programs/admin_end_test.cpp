// The admin server ends in time, whatever its consoles wait for.

#include "proto/messages.h"
#include "runtime/db/transaction.h"
#include "runtime/process/process_end.h"
#include "support/administrator.h"
#include "support/message_text.h"

#include <thread>

#include "zephtor/zt_gpb/KioskProtocol.pb.h"

using namespace gpb_server;

namespace {

// A console that adds a computer, and waits for the answer.
std::thread addComputer(Administrator& admin)
{
    // The computer has to be known as a newcomer before a console can add it. Its platform 'L' is
    // the 76 in the request below.
    admin.run("INSERT INTO admin.user (name, unique_machine_id, platform, new_user_flag) "
              "VALUES ('pc-1', 'machine-1', 'L', 1)");
    // The thread uses admin by reference, so it has to be joined before admin goes out of scope.
    return std::thread([&] {
        const auto console = admin.server.connect(admin.key);
        console->ask(ZTS_NEW_USERS, {},
                     bytesOf<UserClientGroupCloneDataList>(
                         "userData { id: 0 type: 13 name: 'pc-1' platform: 76 }"));
    });
}

} // namespace

TEST(EndOfTheAdminServer, WaitsForNoSlowConsoleAndNoSlowService)
{
    if (!inOwnFolders(Network::Own))
        return;
    Administrator admin;
    gpb_kiosk::KioskCategoryResponse large;
    // 2000 names of 10,000 bytes make an answer of about 20 MB, far more than the console below
    // takes in.
    for (int id = 1; id <= 2000; ++id) {
        auto& category = *large.add_categories();
        category.set_id(id);
        category.set_parent_id(0);
        category.set_name(std::string(10'000, 'x'));
    }
    ASSERT_EQ(
        resultOf(admin.console->ask(ZTS_SET_KIOSK_CATEGORIES, {}, serializeToByteArray(large))),
        admin_result::kDone);
    // With a read buffer of 20 bytes and nobody reading, the console soon stops taking data, and
    // the rest of the answer is left waiting in the server. The first bytes show that sending has
    // begun.
    admin.console->socket().setReadBufferSize(20);
    ASSERT_TRUE(admin.console->send(ZTS_LIST_ALL_KIOSK_CATEGORIES, {}));
    ASSERT_TRUE(admin.console->socket().waitForReadyRead());

    const char* const kAccept = "POST auth/api/v1/client/accept_certificate_signing_request";
    // Both services are slowed down before the computer is added, so that the server gets stuck in
    // the middle of that request.
    for (const char* slow : {kAccept, "* inv/*"})
        admin.server.system.companion->change(slow, {{"delay", 100}});
    std::thread adding = addComputer(admin);
    // The signal may come only once the slow request has been sent; earlier, the server would have
    // nothing to wait for.
    EXPECT_TRUE(waitFor([&] { return !admin.sent(kAccept).isEmpty(); }));
    admin.server.process.signal(SIGTERM);
    // Exit code 0 means an orderly end, despite the unread answer and the slow service.
    EXPECT_EQ(admin.server.process.waitForEnd(), 0);
    adding.join();
}

TEST(EndOfTheAdminServer, NamesWhatALockedTableHasKeptItFrom)
{
    if (!inOwnFolders(Network::Own))
        return;
    Administrator admin;
    // The lock has to be held by a database session other than the server's, or it would not block
    // the server.
    const auto other = ZT::DatabaseMgr::createConnection("other", false);
    std::optional<std::thread> adding;
    {
        // The lock lasts as long as this transaction, which ends with the block. By then the
        // server has ended with the table still locked.
        ZT::DatabaseTransaction stuck("stuck", other);
        other->execute("LOCK TABLE admin.user_clone_group");
        adding = addComputer(admin);
        // A lock that isn't granted shows that the server's request has really arrived at the
        // table and waits there.
        EXPECT_TRUE(waitFor(
            [&] { return admin.read("SELECT count(*) FROM pg_locks WHERE NOT granted") != "0"; }));
        admin.server.process.signal(SIGTERM);
        // The server gives up by itself and says so with an exit code of its own. The log then
        // names the request that was left.
        EXPECT_EQ(admin.server.process.waitForEnd(40'000), kGaveUpExitCode);
    }
    EXPECT_TRUE(admin.server.process.log().contains("Not finished: ZTS_NEW_USERS"));
    adding->join();
}
