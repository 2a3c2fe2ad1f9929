/*
 * Handles admin requests in the test's own process and gathers what comes of each. The ask()
 * overloads lead to the last one, which fills a request, runs it while listening for change
 * packets, and then reads the audit trail back. The count of records seen lasts from call to call,
 * so each result holds just the new ones.
 */
#include "support/admin_requests.h"

#include "messaging/change_data_manager.h"
#include "proto/messages.h"
#include "transport/ssl_socket.h"

QList<int> Handled::types() const
{
    QList<int> types;
    for (const gpb_server::ChangePacket& packet : packets)
        types.append(packet.change_type());
    return types;
}

QStringList changeRecordsIn(const QByteArray& trail)
{
    QStringList records;
    // Line breaks inside a record are a bare "\n", so splitting at "\r\n" keeps it whole.
    for (const QString& record : QString::fromUtf8(trail).split("\r\n")) {
        if (const qsizetype start = record.indexOf("Request id: "); start >= 0)
            records.append(record.mid(start));
    }
    return records;
}

AdminRequests::AdminRequests()
{
    session.sessionKeyHash = "3f0c";
    session.userName = "anna";
    session.userIds = {1};
}

Handled AdminRequests::ask(gpb_server::AdminRequestType code, const QList<quint64>& fields,
                           const QByteArray& data)
{
    return ask(adminRequestKind(code), fields, data);
}

Handled AdminRequests::ask(gpb_server::AdminRequestType code, const QList<quint64>& fields,
                           const google::protobuf::MessageLite& message)
{
    return ask(code, fields, serializeToByteArray(message));
}

Handled AdminRequests::ask(const AdminRequestKind& kind, const QList<quint64>& fields,
                           const QByteArray& data)
{
    ZT::SslSocket nobody(ZT::SslSocketMode::Usual, false, true);
    ZT::AdminRequestData request(kind.isUpload() ? &nobody : nullptr);
    request.request.set_requesttype(kind.code);
    for (int i = 0; i < fields.size(); ++i) {
        // Values go to consecutive field numbers: {7, 9} puts 7 into datafield1 and 9 into the
        // field numbered one higher. Each of these numbers must exist and be a uint64 field.
        const auto* field = gpb_server::AdminRequest::descriptor()->FindFieldByNumber(
            gpb_server::AdminRequest::kDatafield1FieldNumber + i);
        request.request.GetReflection()->SetUInt64(&request.request, field, fields[i]);
    }
    request.additionalData = data;
    request.session = session;
    request.audit = {session.userName, QHostAddress(QHostAddress::LocalHost),
                     session.sessionKeyHash};

    Handled handled;
    // Declared after handled and so destroyed before it: the connection ends on return, and the
    // lambda's reference can't dangle.
    const QObject listener;
    ChangeDataManager& changes = ChangeDataManager::instance();
    QObject::connect(&changes, &ChangeDataManager::publishChangePackets, &listener,
                     [&](const gpb_server::ChangeVectorResponse& published) {
                         handled.packets.insert(handled.packets.end(), published.change().begin(),
                                                published.change().end());
                     });
    request.handle(kind, m_auditFile);
    // Has to come while the listener is still connected, as packets published later would be
    // missed.
    changes.flush();

    handled.result = request.reply.result();
    handled.reply = request.reply;
    handled.data = request.replyData();
    QByteArray trail;
    for (const QDate& day : m_auditFile.auditFileDates())
        trail += m_auditFile.readAuditFile(day);
    // The whole trail is read each time: with 2 records seen and 3 in it, just the third is
    // returned. Older files must therefore come first.
    handled.records = changeRecordsIn(trail).mid(m_recordsSeen);
    m_recordsSeen += handled.records.size();
    return handled;
}
