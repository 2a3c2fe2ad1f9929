// What a pass has found.
#pragma once

#include "runtime/ids.h"

#include <QByteArray>

#include <map>
#include <vector>

struct EvaluationResult {
    quint32 filterId = 0;
    std::vector<ucgid_t> members; // ascending
    QByteArray definition = {};   // by which they were found
};

// By smart group. One that isn't here keeps the members that it has.
using EvaluationResults = std::map<ucgid_t, EvaluationResult>;
