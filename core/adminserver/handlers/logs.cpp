/*
 * Sends the end of a server log, the audit records of one day, or the list of days that have any.
 * The log is streamed from its file behind a hand-made message head, whereas audit records are
 * read whole and put into an ordinary message.
 */
#include "adminserver/handlers/logs.h"

#include "adminserver/file_excerpt.h"
#include "adminserver/handlers/toolkit.h"
#include "proto/field_head.h"
#include "proto/messages.h"
#include "runtime/paths.h"

using namespace admin_result;

namespace {

constexpr quint64 kLargestExcerpt = 1 << 30; // an answer has room for twice as much

// Clamps where a plain cast would wrap: as an int, 4294967301 would become 5, a believable day,
// but here it becomes 2147483647, which no date accepts.
template <typename Number>
Number atMostLargest(quint64 field)
{
    return Number(std::min<quint64>(field, std::numeric_limits<Number>::max()));
}

void setDate(gpb_server::AuditFileData& file, int year, int month, int day)
{
    file.set_year(year);
    file.set_month(month);
    file.set_day(day);
}

} // namespace

void getLogFile(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr&)
{
    const auto [wanted, process] = fieldsOf<quint64, quint64>(request); // 0: the whole file
    const QString path = process == 1 ? serverPaths().adminLog : serverPaths().serverLog;
    // The wish is capped as well: 0 and 5 GiB both ask for 1 GiB at most.
    const FileExcerpt tail = openFileTail(
        path, qint64(std::min(wanted == 0 ? kLargestExcerpt : wanted, kLargestExcerpt)));
    // A log that is empty is refused like one that can't be read.
    if (tail.size == 0)
        throw ZT::RequestFailure(kIllegalRequest);
    gpb_server::PartialFileData head; // its data comes last
    head.set_hash(tail.hash.toStdString());
    // The field head announces the length of the data, and the file's bytes follow directly.
    // Together they parse as one PartialFileData, so nothing may be sent between them.
    const QByteArray start =
        serializeToByteArray(head) +
        fieldHead(gpb_server::PartialFileData::kDataFieldNumber, quint64(tail.size));
    request.reply.set_datasize(qint32(start.size() + tail.size));
    answerWithFile(request, tail.file, tail.size, start);
}

void getAuditLogFile(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr&)
{
    const auto [year, month, day] = fieldsOf<quint64, quint64, quint64>(request);
    gpb_server::AuditFileData file;
    setDate(file, atMostLargest<int>(year), atMostLargest<int>(month), atMostLargest<int>(day));
    bool exists = false;
    const QByteArray records = ZT::AuditFileWriter::instance().readAuditFile(
        QDate(file.year(), file.month(), file.day()), &exists);
    file.set_byte_size(records.size());
    file.set_log_data(records.toStdString());
    // A day without a file still gets its message, with the date and no data; only the result
    // differs.
    request.reply.set_result(exists ? kDone : kIllegalRequest);
    request.setReplyMessage(file);
}

void getAuditLogFileDates(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr&)
{
    gpb_server::AuditFiles files;
    for (const QDate& day : ZT::AuditFileWriter::instance().auditFileDates())
        setDate(*files.add_audit_files(), day.year(), day.month(), day.day());
    request.reply.set_result(kDone);
    request.reply.set_datafield1(files.audit_files_size());
    request.setReplyMessage(files);
}
