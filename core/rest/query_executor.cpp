/*
 * Fetches the result of a report page by page and emits the rows as they come. `executeReport`
 * counts the report as running and asks for the first page; `onPage` checks each answer, emits it
 * and asks for the next until the last page or a failure. The progress travels in a `Report`
 * copied into each callback, so several reports can run at once and share only the counter
 * `m_running`.
 */
#include "rest/query_executor.h"

#include "rest/inventory_client.h"
#include "rest/lasting_calls.h"
#include "runtime/log.h"
#include "runtime/names/rest_keys.h"

#include <QPointer>

namespace {

// Taken at its word, an answer of another form would say that no device fits, and smart groups
// would lose all their members.
bool isWhole(const QVariantMap& answer, int offset)
{
    // No rows at offset 0 although the service counts, say, 120 hits is refused as well. On a
    // later page an empty list is accepted, and ends the report.
    const QVariant values = answer.value(rest_keys::kValues);
    const QVariantList rows = values.toList();
    if (values.typeId() != QMetaType::QVariantList ||
        (rows.isEmpty() && offset == 0 && answer.value(rest_keys::kFilterResults).toInt() > 0))
        return false;
    return std::ranges::all_of(
        rows, [](const QVariant& row) { return row.typeId() == QMetaType::QVariantList; });
}

} // namespace

QueryExecutor::QueryExecutor(const InventoryClient* client, QObject* parent)
    : QObject(parent), m_client(client ? *client : InventoryClient::instance())
{
    qRegisterMetaType<PagedQueryResult>();
    qRegisterMetaType<QueryReturnFieldList>("QueryReturnFieldList");
}

void QueryExecutor::executeReport(const Query& query, int pageSize, const QString& sortColumn,
                                  bool isAscending, bool force)
{
    if (!query.isValid()) {
        const QString text =
            fillText("Error while executing report: invalid report %1", query.name);
        logMessage(kLogFatal, text);
        emit error(text, false);
        return;
    }
    changeRunning(+1);
    requestPage({query, pageSize, isAscending ? sortColumn : '-' + sortColumn, force});
}

void QueryExecutor::requestPage(const Report& report)
{
    RestCall call{.verb = "POST",
                  .path = fillText("query/execute/?limit=%1&offset=%2&sort=%3", report.pageSize,
                                   report.offset, encodeForUrl(report.sort)),
                  .body = toJsonBody(report.query.toVariantMap())};
    if (report.force)
        call.headers = {{"Cache-Control", "no-cache"}};
    m_client.callLater(call, this,
                       [this, report](const NetworkReply& reply) { onPage(report, reply); });
}

void QueryExecutor::onPage(Report report, const NetworkReply& reply)
{
    // Checked after each signal before a member is used again; `report` is a copy of our own and
    // outlives us.
    const QPointer<QueryExecutor> self(this); // a receiver may delete us
    const QVariantMap answer = reply.json().toMap();
    if (reply.failed() || !isWhole(answer, report.offset)) {
        changeRunning(-1);
        if (self)
            emit error(reply.failed() ? reply.toString()
                                      : QStringLiteral("The answer holds no values"),
                       !reply.failed() || !isServiceAway(reply));
        return;
    }

    const QVariantList rows = answer.value(rest_keys::kValues).toList();
    const PagedQueryResult page{int(rows.size()), rows};
    // Advances by the rows received, not by the page size, so a short page leaves no gap: 250 hits
    // in pages of 100 give 100, 200, then 250, which is the last.
    report.offset += page.rowCount;
    const bool isLast = report.pageSize < 0 || rows.isEmpty() ||
                        report.offset >= answer.value(rest_keys::kFilterResults).toInt();
    // The report stops counting as running before its last rows are emitted, so receivers mustn't
    // take the end of running as the end of data.
    if (isLast)
        changeRunning(-1);
    if (self)
        emit dataReceived(page, queryReturnFields(report.query));
    if (self && !isLast)
        requestPage(report);
}

void QueryExecutor::changeRunning(int difference)
{
    // Only a change between none and some is told: 0 to 1 emits true, 1 to 2 nothing, 1 to 0
    // false.
    const bool wasRunning = m_running > 0;
    m_running += difference;
    if (wasRunning != (m_running > 0))
        emit runningStatusChanged(!wasRunning);
}
