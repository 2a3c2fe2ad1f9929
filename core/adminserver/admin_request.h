// One request of a console, or one that the process makes for itself, with its answer.
//
// A request code is answered by a handler. To add one, write it in a file of handlers/, declare it
// in that file's header and name it in the code's row of request_table.cpp:
//
//     void getThings(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
//     {
//         gpb_server::Things things;
//         ...
//         request.setReplyMessage(things);
//     }
//
// It runs on a pool thread, after all checks, in a transaction that its caller commits: a handler
// never commits. One that returns is committed, whatever its result. It refuses a request by
// throwing RequestFailure, which undoes the transaction; the few that return with a refusal, since
// its answer has data or what else was done stays, say so there. Other exceptions undo it as well
// and become results of their own (-200, -199).
//
// A change request is announced and audited without the handler's doing, whatever its result:
//
//     handler → commit → further packets and records → deferred actions → own packet and record
//
// When the transaction is undone, only the own packet and its record remain, with the keys of the
// code's row, `user_data` and the result.
#pragma once

#include "admindb/access/permissions.h"
#include "admindb/refusal.h"
#include "adminserver/audit/audit_file.h"
#include "adminserver/change_packets.h"
#include "adminserver/result_codes.h"
#include "adminserver/sessions.h"
#include "runtime/budget.h"
#include "runtime/db/connection.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <functional>

class RestrictionManager;
struct AdminRequestKind;

// Where the requests see who holds the model. Once, before the first request.
void setModelLocks(const RestrictionManager* locks);

namespace ZT {

class SslSocket;

// Ends a handler: its transaction is undone, and the console gets this result without data.
using RequestFailure = Refusal;

class AdminRequestData {
public:
    // Without a socket the request is the process's own: it needs no session and no permission.
    explicit AdminRequestData(SslSocket* socket = nullptr) : m_socket(socket) {}
    AdminRequestData(const AdminRequestData&) = delete;
    AdminRequestData& operator=(const AdminRequestData&) = delete;

    gpb_server::AdminRequest request;
    QByteArray additionalData; // what the console sent after the request's frame
    AdminRecord session;       // whose request it is; empty for a session that isn't known
    AuditContext audit;        // for lines of the audit file: audit_file.h

    gpb_server::AdminAnswer reply; // `result` and the data fields are the handler's; 0 is success

    gpb_server::AdminRequestType code() const { return request.requesttype(); }
    QString codeName() const;   // "ZTS_ADMIN_REQUEST_LOGON"
    QString adminLabel() const; // who asks, for the log; never the session's key

    // False when the additional data is no such message; the answer is then usually
    // kIllegalRequest.
    [[nodiscard]] bool parseRequestMessage(google::protobuf::Message& message);
    // For a handler that makes more than that of what a console has sent: takes this much memory
    // for the rest of the request, or refuses it when all of them together would hold too much.
    void takeMemory(qint64 bytes);

    // What follows the answer's frame. A message that lacks a required field is left out, with a
    // line in the log.
    void setReplyMessage(const google::protobuf::MessageLite& message);
    void setReplyData(const QByteArray& data);
    const QByteArray& replyData() const { return m_replyData; }

    // They run in order after the commit and before the answer, whose result they may still set.
    // One that throws sets the result, and the rest still run.
    void addDeferredAction(std::function<void()> action);
    // These run in their place when the transaction is undone, for what lies outside the database.
    void addRollbackAction(std::function<void()> action);

    // Refuses the whole request (RequestFailure, -4) unless the administrator has `level` or a
    // lower one on all of the items. dbHighestAdminLevel tells the rule, and which keys there are.
    void requireLevel(const DatabaseConnectionPtr& connection, const std::vector<ObjectKey>& items,
                      int level);

    // The request's own packet. It has the keys of the code's row when the handler starts, which
    // adds the contents: name, payloads, lists. Type, owner and result are filled in at the end.
    gpb_server::ChangePacket changePacket;
    // The parent's key gets the type of a fileset group, whatever it is; -1 leaves a key as it is.
    void setChangedObjects(quint32 type, quint64 id, qint64 parent = -1, qint64 fileset = -1);
    void setChangedFileset(quint64 id);
    void setChangeUserData(qint32 value);
    // A whole copy of the own packet as it is now, with the present result; to make further ones.
    gpb_server::ChangePacket makeChangePacket() const;
    gpb_server::ChangePacket makeChangePacket(gpb_server::AdminRequestType type) const;

    // Further packets and audit records. They wait here until the commit; those of a deferred
    // action until it has ended. A packet is not audited by itself.
    void addChangePacket(gpb_server::ChangePacket packet);
    void addAuditRecord(gpb_server::ChangePacket packet);
    // A copy of the own packet for each of the objects.
    void queueObjectChangePackets(const std::vector<NamedObject>& objects,
                                  const ObjectKey& filesetKey, qint32 userData);
    // The further packets and records say it all: the own ones go out only after a rollback.
    void suppressOwnPacket() { m_isOwnPacketSuppressed = true; }

    // For handlers that write their own answers to the socket.
    void suppressAnswer() { m_isAnswerSuppressed = true; }
    SslSocket* socket() const { return m_socket; }
    // For answers that take long to send: `write` takes the place of the usual answer, and runs
    // when the request has given its database connection back.
    void answerBy(std::function<void()> write) { m_writeAnswer = std::move(write); }
    // For handlers that can't tell where the next request begins.
    void closeAfterAnswer() { m_closesAfterAnswer = true; }

    // The steps of a request, in their order; whoever has made it takes them.

    // Waits at most 30 s for a request, and as long for its end. On failure the connection is
    // closed.
    [[nodiscard]] bool readRequest();
    // Finds the session of the request's key.
    void prepareForScheduling();
    // Checks, handles and answers the request, with the thread's database connection.
    void performRequestProcessingOnThread();
    // The middle of that: model lock, handler, commit, deferred actions, packets and records. The
    // packets are left in the ChangeDataManager. Never throws.
    void handle(const AdminRequestKind& kind, AuditFileWriter& auditFile);

    // The checks, in request_checks.cpp.
    bool isRequestPermitted() const;
    bool hasValidSession() const;
    // Takes part in the model's lock until the transaction ends. False while the model is being
    // updated or reverted.
    [[nodiscard]] bool checkModelLock(const DatabaseConnectionPtr& connection) const;

private:
    bool readAdditionalBytes();
    template <typename Step>
    bool runStep(Step step);
    void runActions(std::vector<std::function<void()>>& actions,
                    const std::function<void()>& afterEach);
    bool isAnnounced(const AdminRequestKind& kind) const;
    void announceChanges(const DatabaseConnectionPtr& connection, AuditFileWriter& auditFile);
    void answer();
    void refuse(int result);
    void closeAfterFarewell();
    void closeConnection();

    SslSocket* const m_socket;
    std::vector<Budget::Share> m_memory;
    QByteArray m_replyData;
    std::vector<std::function<void()>> m_deferredActions;
    std::vector<std::function<void()>> m_rollbackActions;
    std::function<void()> m_writeAnswer;
    std::vector<gpb_server::ChangePacket> m_packets;
    std::vector<gpb_server::ChangePacket> m_auditRecords;
    bool m_isOwnPacketSuppressed = false;
    bool m_closesAfterAnswer = false;
    bool m_isAnswerSuppressed = false;
};

} // namespace ZT
