// What consoles without any right can make the admin server process hold.
#include "support/admin_server.h"
#include "transport/frame.h"

using namespace admin_result;
using namespace gpb_server;

TEST(GreedyConsoles, ShareOneBudgetAndCannotKeepItByTrickling)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const QString key = server.openSession("nobody");
    AdminRequest request;
    request.set_requesttype(ZTS_ADMIN_SERVER_STATUS);
    request.set_adminkeyvalue(key.toStdString());
    request.set_additionalbytes(256 << 20);
    const auto honest = server.logOn(key);

    std::vector<std::unique_ptr<ConsoleClient>> greedy;
    for (int i = 0; i < 4; ++i) {
        greedy.push_back(server.connect());
        ASSERT_TRUE(writeProtobufMessage(request, greedy.back()->socket()));
    }
    const auto dropRefused = [&] {
        std::erase_if(greedy, [](const auto& console) {
            AdminAnswer answer;
            if (readFramedProtobufMessage(console->socket(), answer, kDontWait) !=
                FrameResult::Complete)
                return false;
            EXPECT_EQ(answer.result(), kIllegalRequest);
            return true;
        });
        return greedy.size();
    };
    ASSERT_TRUE(waitFor([&] { return dropRefused() == 2; }));
    EXPECT_EQ(resultOf(honest->ask(ZTS_ADMIN_SERVER_STATUS, {}, QByteArray(64 << 10, 'x'))), kDone);

    EXPECT_TRUE(waitFor(
        [&] {
            for (const auto& console : greedy)
                console->socket().write("x");
            QThread::msleep(200);
            return dropRefused() == 0;
        },
        60'000));
    EXPECT_TRUE(waitFor([&] {
        const auto answer =
            server.logOn(key)->ask(ZTS_ADMIN_SERVER_STATUS, {}, QByteArray(1 << 20, 'x'));
        return answer && answer->result() == kDone;
    }));
}
