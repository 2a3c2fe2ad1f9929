// Pieces of SQL text that are built from ids.
#pragma once

#include "runtime/ids.h"

#include <QString>
#include <QStringList>

// "column IN (3,17)". Null for an empty set, which SQL can't write: callers test for it before they
// build their statement. New code binds its ids with `ZT::idArray` instead.
inline QString sqlInList(const QString& column, const IDSet& ids)
{
    if (ids.empty())
        return {};
    QStringList numbers;
    numbers.reserve(qsizetype(ids.size()));
    for (const quint32 id : ids)
        numbers.append(QString::number(id));
    return column + QLatin1String(" IN (") + numbers.join(QLatin1Char(',')) + QLatin1Char(')');
}
