// One request of a console, or one that the process makes for itself, with its answer.
//
// A request code is answered by a handler. To add one, write it in handlers/ and name it in the
// code's row of request_table.cpp:
//
//     void getThings(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
//     {
//         gpb_server::Things things;
//         ...
//         request.setReplyMessage(things);
//     }
//
// It runs on a pool thread, after all checks, in a transaction that its caller commits: a handler
// never commits. What it throws becomes a result of its own (-200, -199) and undoes the
// transaction.
#pragma once

#include "adminserver/audit/audit_file.h"
#include "adminserver/result_codes.h"
#include "adminserver/sessions.h"
#include "runtime/db/connection.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <functional>

class RestrictionManager;

// Where the requests see who holds the model. Once, before the first request.
void setModelLocks(const RestrictionManager* locks);

namespace ZT {

class SslSocket;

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
    [[nodiscard]] bool parseRequestMessage(google::protobuf::MessageLite& message) const;

    // What follows the answer's frame. A message that lacks a required field is left out, with a
    // line in the log.
    void setReplyMessage(const google::protobuf::MessageLite& message);
    void setReplyData(const QByteArray& data);
    const QByteArray& replyData() const { return m_replyData; }

    // Runs after the commit and before the answer, whose result it may still set.
    void setDeferredAction(std::function<void()> action) { m_deferredAction = std::move(action); }

    // For handlers that write their own answers to the socket.
    void suppressAnswer() { m_isAnswerSuppressed = true; }
    SslSocket* socket() const { return m_socket; }

    // The steps of a request, in their order; whoever has made it takes them.

    // Waits at most 30 s for a request, and as long for its end. On failure the connection is
    // closed.
    [[nodiscard]] bool readRequest();
    // Finds the session of the request's key.
    void prepareForScheduling();
    // Checks, handles and answers the request, with the thread's database connection.
    void performRequestProcessingOnThread();

    // The checks, in request_checks.cpp.
    bool isRequestPermitted() const;
    bool hasValidSession() const;
    bool needsModelLock() const;
    // Takes part in the model's lock until the transaction ends. False while the model is being
    // updated or reverted.
    [[nodiscard]] bool checkModelLock(const DatabaseConnectionPtr& connection) const;

private:
    bool readAdditionalBytes();
    void handle();
    template <typename Step>
    bool runStep(Step step);
    void announceChange();
    void answer();
    void refuse(int result);
    void closeConnection();

    SslSocket* const m_socket;
    QByteArray m_replyData;
    std::function<void()> m_deferredAction;
    bool m_isAnswerSuppressed = false;
};

} // namespace ZT
