// Variants, and numbers that travel packed.
#pragma once

#include "runtime/ids.h"

#include <QVariant>

#include <utility>
#include <vector>

// Null as a database means it: an empty text that isn't null is a value.
bool isNullOrEmpty(const QVariant& value);

// The id as it is bound to a statement; id 0 becomes SQL's NULL.
inline QVariant nullableIdVariant(ucgid_t id)
{
    return id ? QVariant(qulonglong(id)) : QVariant();
}

// 0 for an element that is no number.
std::vector<quint64> variantListToUInt64Vector(const QVariantList& values);

// Values are compared in order only within one kind.
enum class VariantKind { DateTime, Date, Time, Number, Bool, Text, Other };
VariantKind variantKind(const QVariant& value);

// A number that property lists show with exactly two decimals.
struct TwoDecimalDouble {
    double value = 0;
    bool operator==(const TwoDecimalDouble&) const = default;
};
Q_DECLARE_METATYPE(TwoDecimalDouble)
int registerTwoDecimalDoubleType(); // its id
// 0 for a variant that doesn't convert to that type.
double toTwoDecimalDouble(const QVariant& value);

constexpr qint64 packInt32Pair(qint32 low, qint32 high)
{
    return qint64(quint64(quint32(high)) << 32 | quint32(low));
}
constexpr std::pair<qint32, qint32> unpackInt32Pair(qint64 pair) // low, high
{
    return {qint32(quint32(pair)), qint32(quint32(quint64(pair) >> 32))};
}
