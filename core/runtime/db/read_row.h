// A row whose columns are read in the order of the SELECT list, so that nobody has to count them:
//
//     ZT::readRow(query, folder.id, folder.parent_id, folder.name);
//
// NULL and whatever else isn't there reads as by the functions of the query, or is std::nullopt for
// an optional field.
#pragma once

#include "runtime/db/query.h"

#include <type_traits>

namespace ZT {

template <typename Field>
void readColumn(const AbstractDatabaseQuery& row, int column, Field& field)
{
    if constexpr (std::is_same_v<Field, bool>)
        field = row.valueBool(column);
    else if constexpr (std::is_same_v<Field, quint64>)
        field = row.valueULongLong(column);
    else if constexpr (std::is_integral_v<Field>)
        field = Field(row.valueLongLong(column));
    else if constexpr (std::is_same_v<Field, QString>)
        field = row.valueString(column);
    else if constexpr (std::is_same_v<Field, QByteArray>)
        field = row.valueByteArray(column);
    else
        field = row.valueDateTime(column);
}

template <typename Field>
void readColumn(const AbstractDatabaseQuery& row, int column, std::optional<Field>& field)
{
    if (row.isNull(column))
        field.reset();
    else
        readColumn(row, column, field.emplace());
}

template <typename... Fields>
void readRow(const AbstractDatabaseQuery& row, Fields&... fields)
{
    int column = 0;
    (readColumn(row, column++, fields), ...);
}

} // namespace ZT
