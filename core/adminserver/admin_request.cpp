// A request's way: from the socket, through its checks to its handler, and back.
#include "adminserver/admin_request.h"

#include "adminserver/audit/audit_file.h"
#include "adminserver/request_table.h"
#include "messaging/change_data_manager.h"
#include "proto/message_weight.h"
#include "proto/messages.h"
#include "runtime/db/database_mgr.h"
#include "runtime/log_throttle.h"
#include "runtime/process/process_end.h"
#include "server/application.h"
#include "transport/frame.h"
#include "transport/ssl_socket.h"

#include <QDeadlineTimer>
#include <QElapsedTimer>

using namespace admin_result;

namespace {

// Limits the request's frame alone. The bytes that follow it are announced in `additionalbytes`
// and have limits of their own.
constexpr quint32 kMaxRequestSize = 1000;
constexpr qint32 kMaxUnwantedBytes = 256 << 20;
// Also the most memory that unwanted bytes take, since each piece overwrites the one before.
constexpr qint32 kPieceSize = 1 << 20;
// Each brings a payload more time: a slow line needs minutes for a megabyte. But nobody keeps the
// memory for a large one by a byte now and then.
constexpr qint32 kSmallestProgress = 64 << 10;
constexpr qint32 kMostProgresses = 256;
constexpr int kFarewellMs = 2000;

// Of all requests together: what consoles send, and what becomes of it, which can be seventy times
// as much.
constinit Budget additionalBytesKept(512 << 20, 64 << 10);
constexpr qint64 kMostMemory = 1 << 30;
// Turns the memory limit into a count for weighMessage(): 2^30 / 16 = 67108864.
constexpr qint64 kSmallestElement = 16;
constinit Budget memoryTaken(kMostMemory, 1 << 20);

// Whether the bytes that follow the request are read into memory.
bool wantsAdditionalBytes(const ZT::AdminRequestData& data)
{
    const AdminRequestKind& kind = adminRequestKind(data.code());
    // An upload's bytes are left in the socket for its handler. Those of an unknown session, or of
    // a code without a handler, are read and dropped.
    return !data.session.isEmpty() && kind.handler && !kind.isUpload();
}

} // namespace

namespace ZT {

QString AdminRequestData::codeName() const
{
    return QString::fromStdString(gpb_server::AdminRequestType_Name(code()));
}

QString AdminRequestData::adminLabel() const
{
    if (!m_socket)
        return QStringLiteral("the server");
    return session.isEmpty() ? QStringLiteral("unknown session") : session.userName;
}

bool AdminRequestData::parseRequestMessage(google::protobuf::Message& message)
{
    // The message is weighed and its memory taken before it is parsed, so one that would grow too
    // large is refused before it has grown. That refusal is an exception; only unreadable data
    // gives false.
    takeMemory(weighMessage(message, additionalData, kMostMemory / kSmallestElement).memory);
    return readProtobufFromByteArray(message, additionalData);
}

void AdminRequestData::takeMemory(qint64 bytes)
{
    // The share is stored because it has to last as long as the request. Several calls add up, and
    // nothing is given back in between.
    m_memory.push_back(memoryTaken.take(bytes));
    if (m_memory.back())
        return;
    static LogThrottle throttle;
    throttle.log(kLogFatal, "%1 of %2 refused: its %3 bytes would take %4 of memory", codeName(),
                 adminLabel(), additionalData.size(), bytes);
    throw RequestFailure(kIllegalRequest);
}

void AdminRequestData::setReplyMessage(const google::protobuf::MessageLite& message)
{
    if (message.IsInitialized())
        return setReplyData(serializeToByteArray(message));
    // Clears what an earlier call may have set, so the console doesn't get old data. The result
    // stays as it is.
    setReplyData({});
    logMessage(kLogFatal, "The answer to %1 lacks %2", codeName(),
               message.InitializationErrorString());
}

void AdminRequestData::setReplyData(const QByteArray& data)
{
    m_replyData = data;
    // The frame tells the console how many bytes follow it, so this number and m_replyData must
    // change together.
    reply.set_datasize(qint32(data.size()));
}

bool AdminRequestData::readRequest()
{
    FrameResult result = FrameResult::Incomplete;
    if (waitForAvailable(*m_socket, 1, kIoTimeoutMs)) {
        // Once it has begun it must come as a whole: a byte now and then would keep the thread.
        const QDeadlineTimer deadline(kIoTimeoutMs);
        // Each round takes only what has already arrived; the waiting is done in the condition,
        // with the time that is left. Any result but Incomplete ends the loop at once.
        do
            result = readFramedProtobufMessage(*m_socket, request, kDontWait, kMaxRequestSize);
        while (result == FrameResult::Incomplete && !deadline.hasExpired() &&
               m_socket->waitForReadyRead(int(deadline.remainingTime())));
    }
    // A request that ran out of time is still Incomplete here and is treated like an illegal one.
    if (result == FrameResult::Complete)
        return true;
    logMessage(
        kLogTrace,
        "ZT Admin Process: illegal packet received from %1, on socket %2. Closing connection",
        m_socket->peerAddress().toString(), m_socket->socketDescriptor());
    closeConnection();
    return false;
}

void AdminRequestData::prepareForScheduling()
{
    // Codes that are allowed before logon keep an empty session even when they bring a key.
    // Sessions are looked up by the SHA-256 of the key, never by the key itself.
    if (!adminRequestKind(code()).isBeforeLogon() && !request.adminkeyvalue().empty())
        session = getAdminRecord(
            QString::fromLatin1(sha256Hex(QString::fromStdString(request.adminkeyvalue()))));
}

void AdminRequestData::performRequestProcessingOnThread()
{
    const UnfinishedWork work(codeName());
    QElapsedTimer clock;
    clock.start();
    // Filled in before the checks, because a refusal for an unknown session is audited from it.
    audit.sessionKeyHash = session.sessionKeyHash;
    audit.userName = session.userName;
    if (m_socket)
        audit.address = m_socket->peerAddress();

    // This check goes first, so a request that would fail both is answered with kPermissionDenied
    // and isn't audited as an unknown session.
    if (!isRequestPermitted()) {
        static LogThrottle throttle;
        throttle.log(kLogFatal,
                     "request error; this request (type %1), is not permitted for the user %2 - "
                     "request rejected",
                     codeName(), adminLabel());
        return refuse(kPermissionDenied);
    }
    if (!hasValidSession()) {
        logMessage(kLogDebug, "unknown session/admin key - rejecting request");
        AuditFileWriter::instance().auditUnknownSession(audit);
        return refuse(kUnknownSession);
    }
    const AdminRequestKind& kind = adminRequestKind(code());
    // The share is held until this function returns, so it covers the handler and the answer too.
    // If a console announces 900 MB where the row allows 64, only 64 are taken, and
    // readAdditionalBytes() then refuses the request. Bytes that will be dropped take nothing.
    const Budget::Share room = additionalBytesKept.take(
        wantsAdditionalBytes(*this) ? std::min(request.additionalbytes(), kind.largestPayload) : 0);
    // Without room nothing is read. The unread bytes can't be mistaken for the next request, as
    // refuse() closes the connection.
    if (!room || (!kind.isUpload() && !readAdditionalBytes())) {
        static LogThrottle throttle;
        throttle.log(kLogFatal, "request error; the additional data for the request either could "
                                "not be allocated or read - request rejected");
        return refuse(kIllegalRequest);
    }
    handle(kind, AuditFileWriter::instance());
    if (kind.has(AdminRequestKind::CarriesPreferences))
        ZTServerApplication::instance()->publishMdmConfigChanged();
    if (reply.result() != kDone && !kind.has(AdminRequestKind::ResultNotLogged))
        logMessage(kLogDebug,
                   "[%1,%2] error with request type '%3', datafield1() is %4, result is %5",
                   codeName(), adminLabel(), codeName(), request.datafield1(), reply.result());
    // A console that takes its answer slowly, or rests, needs none.
    DatabaseMgr::releaseThreadConnection();
    answer();
    // The process's own requests have no socket to close.
    if (m_closesAfterAnswer && m_socket)
        closeAfterFarewell();
    logMessage(kLogTrace, "%1: done [%2] - req type = %3, admin = %4",
               "performRequestProcessingOnThreadImpl", clock.elapsed(), codeName(), adminLabel());
    // Sends on the packets that handle() has left behind, after the console has its answer.
    // Refused requests return earlier and have none.
    ChangeDataManager::instance().flush();
}

// Bytes that nobody wants are read all the same: the next request follows them.
bool AdminRequestData::readAdditionalBytes()
{
    qint32 left = request.additionalbytes();
    if (left == 0)
        return true;
    const bool isWanted = wantsAdditionalBytes(*this);
    const qint32 most = isWanted ? adminRequestKind(code()).largestPayload : kMaxUnwantedBytes;
    // Refused before a single byte is read. Without a socket there is nothing to read from, so a
    // request of the process itself must announce none.
    if (left < 0 || left > most || !m_socket)
        return false;
    // From here on closeAfterFarewell() no longer expects these bytes. A request refused earlier
    // keeps its count, and what it still sends is drained there.
    request.set_additionalbytes(0);
    // At most about 256 extensions for any size: 100 MiB must advance by 400 KiB for each, while
    // 10 MiB would need only 40 KiB and is raised to 64.
    const qint32 progress = std::max(left / kMostProgresses, kSmallestProgress);
    QByteArray piece(std::min(left, kPieceSize), Qt::Uninitialized);
    QDeadlineTimer deadline(kIoTimeoutMs);
    while (left > 0) {
        if (deadline.hasExpired() || !waitForAvailable(*m_socket, 1, int(deadline.remainingTime())))
            return false;
        // Never more than `left`, or the start of the next request would be swallowed.
        const auto count =
            qint32(std::min<qint64>({left, piece.size(), m_socket->bytesAvailable()}));
        if (m_socket->readRawData(piece.data(), count) != count)
            return false;
        left -= count;
        if (!isWanted)
            continue; // on the time that there was for all of it: perhaps nobody has logged on
        // Compares whole steps before and after this piece. With steps of 64 KiB, going from 60 to
        // 70 KiB passes from 0 to 1 and renews the time; going from 70 to 120 stays at 1 and
        // doesn't.
        if ((additionalData.size() + count) / progress > additionalData.size() / progress)
            deadline.setRemainingTime(kIoTimeoutMs);
        try {
            additionalData.reserve(additionalData.size() + count + left); // at once, without copies
            additionalData.append(piece.constData(), count);
        } catch (const std::bad_alloc&) {
            return false;
        }
    }
    return true;
}

void AdminRequestData::answer()
{
    // Suppression wins even over a writer set by answerBy().
    if (m_isAnswerSuppressed || !m_socket)
        return;
    // Such a writer has to send the frame as well as the data, as nothing below this line runs for
    // it.
    if (m_writeAnswer)
        return m_writeAnswer();
    reply.set_requesttype(code());
    reply.set_result(reply.result()); // also when nobody has set it
    static LogThrottle throttle;
    if (!writeProtobufMessage(reply, *m_socket, kIoTimeoutMs)) {
        if (adminRequestKind(code()).isUpload())
            throttle.log(kLogFatal,
                         "dbFileManager:dbSendFileForkReply could not write full answer packet: %1",
                         m_socket->errorString());
        else
            throttle.log(kLogFatal,
                         "writing answer packet - failed to write to the socket when replying.");
        // Part of the frame may already be out, and the console couldn't tell where another answer
        // begins.
        return closeConnection();
    }
    const qint64 size = m_replyData.size();
    // Goes out only after the frame that announces its size. If it is cut short the connection is
    // closed, since the console would take whatever came next for the rest.
    if (size > 0 && m_socket->writeRawData(m_replyData.constData(), size) != size) {
        throttle.log(kLogFatal,
                     "writing answer data - failed to write %1 bytes to the socket when replying "
                     "(and retried too)",
                     size);
        closeConnection();
    }
}

// Answers, and serves the connection no more.
void AdminRequestData::refuse(int result)
{
    reply.set_result(result);
    // Tells the console which request was refused, by its code.
    reply.set_datafield1(quint64(code()));
    answer();
    closeAfterFarewell();
}

// What the console still sends would make the system throw the answer away as soon as the socket
// is closed.
void AdminRequestData::closeAfterFarewell()
{
    QElapsedTimer clock;
    clock.start();
    // An upload always counts, since its bytes were left in the socket. When nothing more is
    // expected, the connection is closed without this wait.
    const bool maySendMore = request.additionalbytes() > 0 || adminRequestKind(code()).isUpload();
    // The clock is looked at only between waits. One begun just before the 2 s are over may last
    // another 2 s, so the loop can take nearly 4 s. The qualified call uses the wait of QSslSocket
    // even if SslSocket has its own.
    while (maySendMore && !clock.hasExpired(kFarewellMs) &&
           m_socket->state() == QAbstractSocket::ConnectedState &&
           m_socket->QSslSocket::waitForReadyRead(kFarewellMs))
        m_socket->readAll();
    closeConnection();
}

void AdminRequestData::closeConnection()
{
    m_socket->disconnectFromHost();
    // disconnectFromHost() first lets pending data go out, so the end of an answer gets up to 2 s
    // more before close() drops it.
    if (m_socket->state() != QAbstractSocket::UnconnectedState)
        m_socket->waitForDisconnected(kFarewellMs);
    m_socket->close();
}

} // namespace ZT
