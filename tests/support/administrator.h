// anna at the console of a running admin server, with all permission keys and the levels of
// administrator 2. To be made where a test has the folders and the network to itself.
#pragma once

#include "runtime/text.h"
#include "support/admin_server.h"
#include "support/change_feed.h"

#include <gmock/gmock.h>

struct Administrator {
    void run(const QString& sql) { server.system.database.run(sql); }
    std::string read(const QString& sql) { return server.system.database.read(sql).toStdString(); }
    // The columns of all rows: "a b;c d".
    std::string rows(const QString& columns, const QString& from)
    {
        return read(fillText("SELECT string_agg(concat_ws(' ', %1), ';' ORDER BY %1) FROM %2",
                             columns, from));
    }
    QList<QJsonObject> sent(const char* request) const
    {
        return server.system.companion->requests(request);
    }

    // A change request. Leaves its answer, its packet and its audit record in the members.
    int change(gpb_server::AdminRequestType code, const QList<quint64>& fields,
               const QByteArray& data = {})
    {
        answer = console->ask(code, fields, data).value();
        packet = feed.packets(1).at(0);
        record = feed.records().join('\n').toStdString();
        EXPECT_EQ(packet.change_type(), code);
        EXPECT_EQ(int(packet.request_result()), answer.result());
        EXPECT_THAT(record, testing::HasSubstr("result: " + std::to_string(answer.result())));
        return answer.result();
    }

    AdminServer server;
    const QString key = server.openSessionWithAllKeys("anna", {"--user-ids", "2"});
    std::unique_ptr<ConsoleClient> console = server.logOn(key);
    ChangeFeed feed{server};

    ConsoleAnswer answer;
    gpb_server::ChangePacket packet;
    std::string record;
};
