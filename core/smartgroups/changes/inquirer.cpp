/*
 * Keeps one report per query, with its executor, its running state and the clients it last found.
 * Requests arrive as signals or from the timer; each round is announced with populatingJsonQueries
 * and then executed. Results and errors of the executors come back as clientsReceived, an error
 * with the stored clients. The table of reports has no lock, so everything that touches it has to
 * run on this object's thread.
 */
#include "smartgroups/changes/inquirer.h"

#include "admindb/clients/client_lookups.h"
#include "filesets/formats/variant_maps.h"
#include "rest/json.h"
#include "rest/query_executor.h"
#include "runtime/log.h"
#include "runtime/singleton.h"

#include <QDateTime>

#include <algorithm>

std::chrono::minutes refreshPeriod(int minutes)
{
    // With a 32-bit int this gives 35791 minutes, which are 2147460000 ms and still fit the int
    // that setRefreshPeriod emits; one minute more would overflow. Zero and negative periods
    // become 1.
    constexpr int kLongest = std::numeric_limits<int>::max() / 60'000; // what a timer can count
    return std::chrono::minutes(std::clamp(minutes, 1, kLongest));
}

IntegratedInventoryInquirer& IntegratedInventoryInquirer::instance()
{
    return mainThreadSingleton<IntegratedInventoryInquirer>();
}

IntegratedInventoryInquirer::IntegratedInventoryInquirer(const InventoryClient* client)
    : m_client(client)
{
    using Self = IntegratedInventoryInquirer;
    qRegisterMetaType<UcgIDVector>("UcgIDVector");
    // These signals lead back to this object, so one that is emitted on another thread is queued
    // and handled on the object's own.
    connect(this, &Self::_populateNewJsonQueries, this, &Self::onPopulateNewJsonQueries);
    connect(this, &Self::_refreshSpecificQueries, this, &Self::refresh);
    connect(this, &Self::_refreshAllQueries, this, [this] {
        restartTimer();
        refresh(currentQueries());
    });
    // Asking again for the same period doesn't put off the next run: 15 minutes are 900000 ms, and
    // a timer already running with that interval is left alone.
    connect(this, &Self::_updateInterval, this, [this](int interval) {
        if (!m_timer.isActive() || m_timer.interval() != interval)
            setInterval(std::chrono::milliseconds(interval), false);
    });
    connect(&m_timer, &QTimer::timeout, this,
            [this] { onRefreshSpecificQueries(currentQueries()); });
}

IntegratedInventoryInquirer::~IntegratedInventoryInquirer() = default;

void IntegratedInventoryInquirer::setRefreshPeriod(int minutes)
{
    emit _updateInterval(int(std::chrono::milliseconds(refreshPeriod(minutes)).count()));
}

void IntegratedInventoryInquirer::setInterval(std::chrono::milliseconds interval, bool isSingleShot)
{
    m_timer.setSingleShot(isSingleShot);
    m_timer.start(interval);
}

void IntegratedInventoryInquirer::scheduleInventoryInquirerAtMidnight()
{
    const QDateTime now = QDateTime::currentDateTime();
    // At 22:30 on a day without a clock change this is 5400000 ms. After it has fired, the
    // single-shot timer is inactive, and restartTimer leaves it so until an interval is set again.
    setInterval(std::chrono::milliseconds(now.msecsTo(now.date().addDays(1).startOfDay())), true);
}

UniqueJsonQueries IntegratedInventoryInquirer::currentQueries() const
{
    UniqueJsonQueries queries;
    for (const auto& [query, report] : m_reports)
        queries.insert(query);
    return queries;
}

void IntegratedInventoryInquirer::restartTimer()
{
    // An inactive timer stays inactive, so populating or refreshing doesn't begin a schedule that
    // nobody has set.
    if (m_timer.isActive())
        m_timer.start();
}

void IntegratedInventoryInquirer::addReport(const HashTaggedJsonQuery& query)
{
    Report& report = m_reports[query];
    report.executor = std::make_unique<QueryExecutor>(m_client);
    const QueryExecutor* const executor = report.executor.get();
    // The reference into the map holds: an unordered_map doesn't move its elements when it grows,
    // and erasing the entry destroys the executor and with it this connection.
    connect(executor, &QueryExecutor::runningStatusChanged, this,
            [&report](bool isRunning) { report.isRunning = isRunning; });
    connect(executor, &QueryExecutor::dataReceived, this,
            [this, query](const PagedQueryResult& page) { onNewClientsReceived(query, page); });
    connect(executor, &QueryExecutor::error, this, [this, query](const QString&, bool isAnswer) {
        m_hasBeenAnswered = m_hasBeenAnswered || isAnswer;
        answerFromCache(query);
    });
}

void IntegratedInventoryInquirer::onPopulateNewJsonQueries(const UniqueJsonQueries& queries)
{
    // Queries that stay in the set keep their executor and their last clients; for the others the
    // executor goes too, so no late answer comes from them.
    std::erase_if(m_reports, [&](const auto& entry) { return !queries.contains(entry.first); });
    for (const HashTaggedJsonQuery& query : queries) {
        if (!m_reports.contains(query))
            addReport(query);
    }
    restartTimer();
    // Has to come before the execution, which may answer at once from the cache: a receiver that
    // fills its set of awaited queries now would otherwise wait for an answer already given.
    emit populatingJsonQueries(queries, false);
    executeQueries(queries);
}

// Not for the timer: a report that takes longer than its period would run for ever.
void IntegratedInventoryInquirer::refresh(const UniqueJsonQueries& queries)
{
    // Running reports are only marked, since the call below skips them; repeatIfOutdated runs them
    // again when they end. Several requests during one run lead to a single repetition.
    for (const HashTaggedJsonQuery& query : queries) {
        if (const auto report = m_reports.find(query);
            report != m_reports.end() && report->second.isRunning)
            report->second.isOutdated = true;
    }
    onRefreshSpecificQueries(queries);
}

void IntegratedInventoryInquirer::repeatIfOutdated(const HashTaggedJsonQuery& query)
{
    // Queued, so that the answer now being handled is emitted before the query is announced anew.
    // The query may have left the set by then, which onRefreshSpecificQueries checks.
    if (std::exchange(m_reports.at(query).isOutdated, false))
        QMetaObject::invokeMethod(
            this, [this, query] { onRefreshSpecificQueries({query}); }, Qt::QueuedConnection);
}

void IntegratedInventoryInquirer::onRefreshSpecificQueries(const UniqueJsonQueries& queries)
{
    // Running queries are left out of the announcement too, because their one answer is still due
    // from the earlier one.
    UniqueJsonQueries idle;
    for (const HashTaggedJsonQuery& query : queries) {
        const auto report = m_reports.find(query);
        if (report != m_reports.end() && !report->second.isRunning)
            idle.insert(query);
    }
    if (idle.empty())
        return;
    emit populatingJsonQueries(idle, true);
    executeQueries(idle);
}

void IntegratedInventoryInquirer::executeQueries(const UniqueJsonQueries& queries)
{
    logMessage(kLogDebug, "going to execute %1/%2 reports (refreshing cache: %3) ...",
               queries.size(), m_reports.size(), 1);
    const ZTIFieldMeta id =
        findPropertyMeta(QStringLiteral("Client"), QStringLiteral("zephtor_id"));
    if (id.column.isEmpty())
        logMessage(kLogWarn,
                   "inventory components not yet available, not going to execute any new reports");

    for (const HashTaggedJsonQuery& stored : queries) {
        const auto report = m_reports.find(stored);
        // One that runs is answered when it ends.
        if (report == m_reports.end() || report->second.isRunning)
            continue;
        // Even without a run each idle query gets its answer, or those who wait for it would wait
        // on.
        if (id.column.isEmpty()) {
            answerFromCache(stored);
            continue;
        }
        Query query = Query::fromVariantMap(stored.jsonQuery);
        // Only the id of the client is read from the rows, so the report's own columns aren't
        // asked for.
        query.columns.clear();
        if (clientClassNames(query.mainComponent))
            query.columns.append({id.component, id.column, id.displayName});
        else // without a column the executor answers with an error
            logMessage(kLogDebug,
                       "Report's main component isn't a device, not executing (query: %1)",
                       toJsonBody(stored.jsonQuery));
        report->second.executor->executeReport(
            query, -1, fillText("%1.%2", id.component, id.column), true, true);
    }
}

void IntegratedInventoryInquirer::onNewClientsReceived(const HashTaggedJsonQuery& query,
                                                       const PagedQueryResult& page)
{
    UcgIDVector clients;
    clients.reserve(page.rows.size());
    for (const QVariant& row : page.rows) {
        // A first element that is missing or no number converts to 0, and such a row is left out.
        if (const ucgid_t id = elementsOf(row).value(0).toULongLong())
            clients.append(id);
    }
    // Rules search the list, and changes are found by comparing two.
    std::sort(clients.begin(), clients.end());
    // Needs the sorted list, as unique removes only neighbours: 7, 3, 7 is sorted to 3, 7, 7 and
    // becomes 3, 7.
    clients.resize(std::unique(clients.begin(), clients.end()) - clients.begin());
    // An empty list is stored as well, and counts as an answer if a later run fails.
    m_reports.at(query).clients = clients;
    m_hasBeenAnswered = true;
    repeatIfOutdated(query);
    emit clientsReceived(query, clients, true);
}

void IntegratedInventoryInquirer::answerFromCache(const HashTaggedJsonQuery& query)
{
    repeatIfOutdated(query);
    // A report that once found no clients gives an empty list and true; one that has never
    // succeeded gives an empty list and false.
    const std::optional<UcgIDVector> cached = m_reports.at(query).clients;
    emit clientsReceived(query, cached.value_or(UcgIDVector()), cached.has_value());
}
