// The answers of the inventory to the queries of one pass, as they come.
#pragma once

#include "rest/hash_tagged_json_query.h"
#include "smartgroups/rules/operators.h"

#include <QObject>

#include <memory>
#include <stop_token>
#include <unordered_map>

class IntegratedInventoryInquirer;

class IntegratedReports {
public:
    using Results = std::unordered_map<HashTaggedJsonQuery, UcgIDVector>;
    struct Answers {
        Results results; // without the queries that have failed
        UniqueJsonQueries awaited;
    };

    // Asks the inquirer. It lives on another thread than the one that waits for it here.
    IntegratedReports(IntegratedInventoryInquirer& inquirer, UniqueJsonQueries queries);
    ~IntegratedReports();
    IntegratedReports(const IntegratedReports&) = delete;
    IntegratedReports& operator=(const IntegratedReports&) = delete;

    // Waits for more answers than there were the last time. False when that was broken off.
    [[nodiscard]] bool waitForMore(const std::stop_token& stop);
    const Answers& answers() const { return m_answers; }
    // It was asked, and has never answered anything. A refusal is an answer: the only report of all
    // groups may be one that somebody has broken.
    bool isServiceSilent() const;

private:
    class Listener;

    const IntegratedInventoryInquirer& m_inquirer;
    const UniqueJsonQueries m_queries;
    Answers m_answers;
    const std::shared_ptr<Listener> m_listener;
    const QMetaObject::Connection m_announced;
    const QMetaObject::Connection m_answered;
};
