// Runs the inventory queries of smart groups: all of them regularly, and some or all when asked.
//
// It lives on the main thread. Other threads ask by emitting the signals that begin with an
// underscore. Every query that `populatingJsonQueries` announces is answered once.
#pragma once

#include "rest/hash_tagged_json_query.h"
#include "smartgroups/rules/operators.h"

#include <QTimer>

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <unordered_map>

class InventoryClient;
class QueryExecutor;
struct PagedQueryResult;

// A period of the preferences. Less than a minute would ask the inventory without a pause.
std::chrono::minutes refreshPeriod(int minutes);

class IntegratedInventoryInquirer : public QObject {
    Q_OBJECT
public:
    static IntegratedInventoryInquirer& instance();
    // Null stands for the process-wide client.
    explicit IntegratedInventoryInquirer(const InventoryClient* client = nullptr);
    ~IntegratedInventoryInquirer() override;

    // From any thread. The timer starts anew unless it runs with this period already.
    void setRefreshPeriod(int minutes);

    // These two on the main thread. They start the timer anew.
    void setInterval(std::chrono::milliseconds interval, bool isSingleShot);
    void scheduleInventoryInquirerAtMidnight(); // once

    // Whether the service has ever answered a query, if only with a refusal. From any thread.
    bool hasBeenAnswered() const { return m_hasBeenAnswered; }

signals:
    // Replaces the set, and runs it.
    void _populateNewJsonQueries(const UniqueJsonQueries& queries);
    // These two run what is in the set; what is running already, once more afterwards.
    void _refreshSpecificQueries(const UniqueJsonQueries& queries);
    void _refreshAllQueries();
    void _updateInterval(int intervalInMSecs);

    void populatingJsonQueries(const UniqueJsonQueries& queries, bool isSubset);
    // A query that fails has its previous answer. Without one it has no clients, and false.
    void clientsReceived(const HashTaggedJsonQuery& jsonQuery, const UcgIDVector& clients,
                         bool executedOrCached);

private:
    struct Report {
        std::unique_ptr<QueryExecutor> executor;
        bool isRunning = false;
        bool isOutdated = false; // somebody has asked for it anew while it ran
        std::optional<UcgIDVector> clients;
    };

    void onPopulateNewJsonQueries(const UniqueJsonQueries& queries);
    void refresh(const UniqueJsonQueries& queries);
    void onRefreshSpecificQueries(const UniqueJsonQueries& queries);
    void onNewClientsReceived(const HashTaggedJsonQuery& query, const PagedQueryResult& page);
    void repeatIfOutdated(const HashTaggedJsonQuery& query);
    void answerFromCache(const HashTaggedJsonQuery& query);
    void addReport(const HashTaggedJsonQuery& query);
    void executeQueries(const UniqueJsonQueries& queries);
    UniqueJsonQueries currentQueries() const;
    void restartTimer();

    const InventoryClient* const m_client;
    QTimer m_timer{this};
    std::unordered_map<HashTaggedJsonQuery, Report> m_reports;
    std::atomic<bool> m_hasBeenAnswered{false};
};
