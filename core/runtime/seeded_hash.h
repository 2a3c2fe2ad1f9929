// For tables of std with numbers that a peer may choose. The usual hash of a number is itself:
// those that were made for it fall into one place of the table, and each look-up walks through all
// of them. Nobody can make any without knowing the seed.
//
//     std::unordered_set<ucgid_t, SeededHash> items;
#pragma once

#include <QHashFunctions>

struct SeededHash {
    size_t operator()(quint64 number) const noexcept
    {
        return qHash(number, QHashSeed::globalSeed());
    }
};
