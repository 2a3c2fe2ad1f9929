// What happens in the moment of a commit: it fails, loses its connection, or takes long.
#pragma once

#include "runtime/text.h"
#include "support/database.h"

// Each commit that has written files does this first, in place of the statement before.
inline void atCommit(TestDatabase& database, const char* statement)
{
    database.run(
        fillText("CREATE OR REPLACE FUNCTION at_commit() RETURNS trigger LANGUAGE plpgsql AS "
                 "'BEGIN %1; RETURN NULL; END'; DROP TRIGGER IF EXISTS at_commit ON admin.file; "
                 "CREATE CONSTRAINT TRIGGER at_commit AFTER INSERT OR UPDATE ON admin.file "
                 "INITIALLY DEFERRED FOR EACH ROW EXECUTE FUNCTION at_commit()",
                 statement));
}
