/*
 * Runs numberPlaceholders over statements in which question marks and colons also occur as
 * operators, casts, array slices, or inside quotes and comments. Just the real placeholders may
 * become $1, $2 and so on, with one entry in names for each.
 */
#include "runtime/db/placeholders.h"

#include <gtest/gtest.h>

TEST(Placeholders, AreFoundAmongEverythingThatLooksLikeThem)
{
    // In "data ? ?" the first mark is the jsonb operator and the second its operand, so only the
    // latter gets a number. Quotes and comments left open run to the end of the statement.
    const struct {
        const char* statement;
        const char* sql;
        size_t count;
    } cases[] = {
        {"SELECT ? + ?", "SELECT $1 + $2", 2},
        {"WHERE id = ANY(?::bigint[]) AND a[1:2] = :: b",
         "WHERE id = ANY($1::bigint[]) AND a[1:2] = :: b", 1},
        {"id = ANY(:ids::bigint[]) OR id = :id OR :id_2", "id = ANY($1::bigint[]) OR id = $2 OR $3",
         3},
        {"'?' || 'it''s ?' || E'\\'?' || \"a?\" || ?",
         "'?' || 'it''s ?' || E'\\'?' || \"a?\" || $1", 1},
        {"'\\' || ?", "'\\' || $1", 1},
        {"date'?' || ?", "date'?' || $1", 1},
        {"? -- why?\n/* ? /* ? */ ? */ ?", "$1 -- why?\n/* ? /* ? */ ? */ $2", 2},
        {"$$ ? $$ || $a$ $$ ? $a$ || ? || a$b$ || ?", "$$ ? $$ || $a$ $$ ? $a$ || $1 || a$b$ || $2",
         2},
        {"data ? 'key' AND data ?| ? AND data ?& ? AND data ? ? AND ?||'x' = ?",
         "data ? 'key' AND data ?| $1 AND data ?& $2 AND data ? $3 AND $4||'x' = $5", 5},
        {"data ? key AND id = :id", "data ? key AND id = $1", 1},
        {"path ~ ?::lquery AND 'unfinished ?", "path ~ $1::lquery AND 'unfinished ?", 1},
        {"$", "$", 0},
        {"/* unfinished ?", "/* unfinished ?", 0},
    };
    for (const auto& given : cases) {
        const auto result = ZT::numberPlaceholders(given.statement);
        EXPECT_EQ(result.sql.toStdString(), given.sql);
        EXPECT_EQ(result.names.size(), given.count) << given.statement;
    }
}
