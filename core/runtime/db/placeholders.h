// Turns the placeholders "?" and ":name" of a statement into the $1, $2 … that PostgreSQL knows,
// past quoted texts, comments and casts. query.h tells when a "?" is an operator.
#pragma once

#include <QByteArray>
#include <QString>

#include <vector>

namespace ZT {

struct PlaceholderText {
    QByteArray sql;
    std::vector<QByteArray> names; // one for each $n, with its colon; empty for a "?"
};

PlaceholderText numberPlaceholders(const QString& statement);

} // namespace ZT
