// An inventory query as a smart group's rule stores it, with a hash that makes it a cheap key.
#pragma once

#include <QVariantMap>

#include <unordered_set>

struct HashTaggedJsonQuery {
    // Takes the hash as readHash does.
    explicit HashTaggedJsonQuery(const QVariantMap& query = {});

    // The number under "hash" where the query has one, else as updateHash.
    quint64 readHash();
    // Of the query's JSON text. Stored queries carry the result: it must never change.
    quint64 updateHash();

    bool operator==(const HashTaggedJsonQuery& other) const { return jsonQuery == other.jsonQuery; }

    QVariantMap jsonQuery;
    quint64 hash = 0;
};

inline size_t qHash(const HashTaggedJsonQuery& query, size_t seed = 0) noexcept
{
    return query.hash ^ seed;
}

template <>
struct std::hash<HashTaggedJsonQuery> {
    size_t operator()(const HashTaggedJsonQuery& query) const noexcept { return query.hash; }
};

using UniqueJsonQueries = std::unordered_set<HashTaggedJsonQuery>;

Q_DECLARE_METATYPE(HashTaggedJsonQuery)
Q_DECLARE_METATYPE(UniqueJsonQueries)
