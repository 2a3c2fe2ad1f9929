// Requests of an administrator, handled inside the test: real handlers, database, packets and audit
// records, without server, socket and the check of the session's keys. An upload has no bytes.
//
//     TestDatabase database;
//     AdminRequests admin;
//     const Handled done = admin.ask(ZTS_SERVER_LOCK_UNLOCK_CLIENT, {}, clients);
//     EXPECT_EQ(done.result, 0);
//     EXPECT_EQ(done.types(), QList<int>{112});
//     EXPECT_TRUE(done.records.at(0).endsWith("\n\tid: 1004, name: 'lab-7', locked: 1"));
//
// What needs the real server has AdminServer (admin_server.h) and ChangeFeed (change_feed.h).
#pragma once

#include "adminserver/request_table.h"

#include <QTemporaryDir>

// All that has come of a request.
struct Handled {
    int result = 0;
    gpb_server::AdminAnswer reply;
    QByteArray data;
    std::vector<gpb_server::ChangePacket> packets; // as they are published
    QStringList records;                           // each from "Request id: " to its end

    QList<int> types() const; // of the packets
    template <typename Message>
    Message message() const
    {
        Message read;
        if (!read.ParseFromArray(data.constData(), int(data.size())))
            throw std::runtime_error("the answer is no " + read.GetTypeName());
        return read;
    }
};

// The records of changes in the text of an audit file, each from "Request id: " to its end.
QStringList changeRecordsIn(const QByteArray& trail);

class AdminRequests {
public:
    AdminRequests();

    // "anna", with the hash "3f0c" and the levels of administrator 1. Empty for the server itself.
    AdminRecord session;

    Handled ask(gpb_server::AdminRequestType code, const QList<quint64>& fields = {},
                const QByteArray& data = {});
    Handled ask(gpb_server::AdminRequestType code, const QList<quint64>& fields,
                const google::protobuf::MessageLite& message);
    // With a row of the test's own.
    Handled ask(const AdminRequestKind& kind, const QList<quint64>& fields = {},
                const QByteArray& data = {});

private:
    QTemporaryDir m_folder;
    ZT::AuditFileWriter m_auditFile{m_folder.path()};
    qsizetype m_recordsSeen = 0;
};
