/*
 * Tags a query with the number it carries under "hash" or, where that is missing or no number,
 * with a hash of its compact JSON text.
 */
#include "rest/hash_tagged_json_query.h"

#include "rest/json.h"

namespace {

quint64 hashOf(const QVariantMap& query)
{
    return qHash(QByteArrayView(toJsonBody(query)), 0);
}

} // namespace

HashTaggedJsonQuery::HashTaggedJsonQuery(const QVariantMap& query) : jsonQuery(query)
{
    readHash();
}

quint64 HashTaggedJsonQuery::readHash()
{
    bool isNumber = false;
    hash = jsonQuery.value(QStringLiteral("hash")).toULongLong(&isNumber);
    return isNumber ? hash : updateHash();
}

quint64 HashTaggedJsonQuery::updateHash()
{
    // Computed once, so that default-constructed queries don't serialize an empty map each time.
    static const quint64 ofEmptyQuery = hashOf({});
    return hash = jsonQuery.isEmpty() ? ofEmptyQuery : hashOf(jsonQuery);
}
