// Looking into the tables of operators, fields and data types, whose rows have a number and a key.
#pragma once

#include <QString>

template <typename Row, size_t Size>
const Row* rowOfType(const Row (&table)[Size], int type)
{
    for (const Row& row : table) {
        if (int(row.type) == type)
            return &row;
    }
    return nullptr;
}

template <typename Row, size_t Size>
const Row* rowOfKey(const Row (&table)[Size], const QString& key)
{
    for (const Row& row : table) {
        if (key == QLatin1String(row.key))
            return &row;
    }
    return nullptr;
}
