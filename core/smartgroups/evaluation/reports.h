// The answers of the inventory that one pass needs.
#pragma once

#include "smartgroups/evaluation/snapshot.h"

#include <optional>
#include <stop_token>

class IntegratedInventoryInquirer;

struct IntegratedReports {
    std::unordered_map<HashTaggedJsonQuery, UcgIDVector> results;
    bool anyFailed = false;
    bool isServiceSilent = false; // it was asked, and answered nothing at all
};

// Asks the inquirer and waits for it, on another thread than its own. Groups whose query about
// clients has no answer are taken out of `data`. Nothing when the wait was broken off.
std::optional<IntegratedReports> collectIntegratedReports(ZT::SmartFilterMembershipData& data,
                                                          IntegratedInventoryInquirer& inquirer,
                                                          std::stop_token stop);
