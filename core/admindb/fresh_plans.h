// For whoever adds many rows together with what they refer to.
#pragma once

#include "runtime/db/connection.h"

// The database checks foreign keys row by row, by plans that its process keeps, and behind the
// pooler that process has served others for up to an hour. One from the time when the table was
// small reads all of it for each of the new rows. To be called in the transaction, before the
// statement that writes these `rows`: their check is then planned anew, for the table as it is.
inline void checkByFreshPlans(const ZT::DatabaseConnectionPtr& connection, size_t rows)
{
    constexpr size_t kFewerCostLess = 100;
    if (rows >= kFewerCostLess)
        connection->execute("DISCARD PLANS");
}
