// Runs inventory queries at the inventory service, on behalf of smart groups and reports.
//
// Every call of executeReport() ends in one answer or one error, also when the service never
// replies; a deleted executor stays silent. The query no longer counts as running when its answer
// arrives, so the receiver can ask again at once.
#pragma once

#include "inventory/query.h"

#include <QObject>

class InventoryClient;
struct NetworkReply;

struct PagedQueryResult {
    int rowCount = 0;
    QVariantList rows; // each holds the list of its column values
};
Q_DECLARE_METATYPE(PagedQueryResult)

class QueryExecutor : public QObject {
    Q_OBJECT
public:
    // Null stands for the process-wide client.
    explicit QueryExecutor(const InventoryClient* client = nullptr, QObject* parent = nullptr);

    // A page size of -1 returns all rows in one page; otherwise the pages come one after the other.
    // The sort column is "component.column". `force` asks for a result that no cache has answered.
    void executeReport(const Query& query, int pageSize, const QString& sortColumn,
                       bool isAscending, bool force);

signals:
    void dataReceived(const PagedQueryResult& page, const QueryReturnFieldList& fields);
    // `isAnswer`: the service has refused the query.
    void error(const QString& text, bool isAnswer);
    void runningStatusChanged(bool isRunning);

private:
    struct Report {
        Query query;
        int pageSize;
        QString sort;
        bool force;
        int offset = 0;
    };
    void requestPage(const Report& report);
    void onPage(Report report, const NetworkReply& reply);
    void changeRunning(int difference);

    const InventoryClient& m_client;
    int m_running = 0; // reports without an answer so far
};
