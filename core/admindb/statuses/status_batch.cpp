/*
 * Collects changes to the clients' fileset statuses in memory and sends them to the database in a
 * few statements for many rows. write, changeStatus and remove only fill lists; execute then
 * deletes, changes, inserts and upserts, in this order. New rows without scripts are copied
 * straight into the table and fall back to the upsert when one exists already; the others are
 * copied into temporary tables and merged from there. Those tables and the SET LOCAL last for one
 * transaction, so execute has to run inside one.
 */
#include "admindb/statuses/status_batch.h"

#include "admindb/statuses/user_status.h"
#include "runtime/db/transaction.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

namespace {

constexpr QLatin1String kUniqueViolation("23505");
constexpr char kCopyFailed[] = "Catastrophic error in syncData calls to databaseFastCopy: %1";

// An earlier batch of the transaction may have left them. Dropping them each time would use up the
// server's locks when there are many. The setting of the connection doesn't survive a pooler.
constexpr char kEmptyTables[] = R"(
    SET LOCAL client_min_messages = warning;
    CREATE TEMPORARY TABLE IF NOT EXISTS tt_user_status_bulk_upsert (
        user_id bigint NOT NULL, fileset_revision_id bigint NOT NULL,
        status_value integer NOT NULL, last_status integer NOT NULL,
        fileset_version integer NOT NULL, install_type integer NOT NULL,
        status_from_user integer NOT NULL, revision_selected_by_default boolean,
        trigger_assoc_id bigint) ON COMMIT DROP;
    CREATE TEMPORARY TABLE IF NOT EXISTS tt_user_status_scripts (
        user_id bigint NOT NULL, fileset_revision_id bigint NOT NULL, file_id bigint NOT NULL,
        execution_order integer NOT NULL, script_path text NOT NULL,
        activation_state integer NOT NULL, execution_date bigint NOT NULL,
        exit_code integer NOT NULL, script_type integer NOT NULL,
        PRIMARY KEY (user_id, fileset_revision_id, file_id)) ON COMMIT DROP;
    TRUNCATE tt_user_status_bulk_upsert, tt_user_status_scripts)";

// Afterwards the upsert can take NULL for "as stored".
constexpr char kForgetAssociations[] = R"(
    UPDATE admin.user_status us SET trigger_assoc_id = NULL FROM tt_user_status_bulk_upsert st
    WHERE us.user_id = st.user_id AND us.fileset_revision_id = st.fileset_revision_id
      AND us.trigger_assoc_id IS NOT NULL AND st.trigger_assoc_id IS NOT NULL
      AND NOT EXISTS (SELECT FROM admin.association a WHERE a.id = st.trigger_assoc_id))";

// One statement, because the scripts need the ids that `written` returns. The last part deletes
// stored scripts that the report no longer lists; it compares with the temporary table, as it
// can't see the rows `listed` has just added. status_date moves when the status changes or the
// value isn't 0: same status with 0 keeps the old date, with 40 it takes the new one. install_date
// keeps its first value until the status returns to associated, which clears it. A pair of user
// and revision may occur only once among the input rows, or PostgreSQL refuses the conflict
// update.
constexpr char kUpsert[] = R"(
    WITH written AS (
        INSERT INTO admin.user_status AS us
            (user_id, fileset_revision_id, status_value, status_date, last_status, fileset_version,
             install_type, status_from_user, revision_selected_by_default, trigger_assoc_id,
             deploy_date, install_date)
        SELECT st.user_id, st.fileset_revision_id, st.status_value, :seconds::bigint,
               st.last_status, st.fileset_version, st.install_type, st.status_from_user,
               st.revision_selected_by_default, a.id,
               CASE WHEN st.last_status = :associated::integer THEN :now::timestamptz END,
               CASE WHEN st.last_status = ANY(:installed::integer[]) THEN :now::timestamptz END
        FROM tt_user_status_bulk_upsert st
        LEFT JOIN admin.association a ON a.id = st.trigger_assoc_id
        ON CONFLICT (user_id, fileset_revision_id) DO UPDATE SET
            status_date = CASE WHEN us.last_status <> EXCLUDED.last_status
                                 OR EXCLUDED.status_value <> 0
                               THEN EXCLUDED.status_date ELSE us.status_date END,
            deploy_date = COALESCE(EXCLUDED.deploy_date, us.deploy_date),
            install_date = CASE WHEN EXCLUDED.last_status <> :associated::integer
                                THEN COALESCE(us.install_date, EXCLUDED.install_date) END,
            status_value = EXCLUDED.status_value,
            last_status = EXCLUDED.last_status,
            fileset_version = EXCLUDED.fileset_version,
            install_type = EXCLUDED.install_type,
            status_from_user = EXCLUDED.status_from_user,
            revision_selected_by_default = EXCLUDED.revision_selected_by_default,
            trigger_assoc_id = COALESCE(EXCLUDED.trigger_assoc_id, us.trigger_assoc_id)
        RETURNING id, user_id, fileset_revision_id
    ), listed AS (
        INSERT INTO admin.user_status_scripts
            (user_status_id, file_id, execution_order, script_path, activation_state,
             execution_date, exit_code, script_type)
        SELECT id, file_id, execution_order, script_path, activation_state, execution_date,
               exit_code, script_type
        FROM tt_user_status_scripts JOIN written USING (user_id, fileset_revision_id)
        ON CONFLICT (user_status_id, file_id) DO UPDATE SET
            execution_order = EXCLUDED.execution_order,
            script_path = EXCLUDED.script_path,
            activation_state = EXCLUDED.activation_state,
            execution_date = EXCLUDED.execution_date,
            exit_code = EXCLUDED.exit_code
    )
    DELETE FROM admin.user_status_scripts stored USING written
    WHERE stored.user_status_id = written.id AND NOT EXISTS (
        SELECT FROM tt_user_status_scripts s
        WHERE s.user_id = written.user_id AND s.fileset_revision_id = written.fileset_revision_id
          AND s.file_id = stored.file_id))";

// Invalid UTF-8 gets replacement characters.
QString storableText(const std::string& text)
{
    // PostgreSQL's text type can't hold a null character; a single one in a script path would make
    // the copy of the whole batch fail.
    return QString::fromStdString(text).remove(QChar::Null);
}

} // namespace

void StatusBatch::write(ucgid_t client, const gpb_client::FilesetStatus& report, int status,
                        std::optional<bool> isSelectedByDefault, bool isNew)
{
    // Keeps the address of the report, not a copy, so the report must stay alive and in place
    // until execute() is done.
    const Row row{client, &report, status, isSelectedByDefault};
    // Scripts need the row's id, which only the upsert gives.
    if (isNew && report.scripts_size() == 0) {
        // `isNew` needn't be certain: if the row turns out to exist, insert() returns false and
        // the row is upserted.
        m_new.push_back(row);
        return;
    }
    m_upserts.push_back(row);
    IDSet files;
    // Runs backwards so that the last entry of a file wins. For the files 7, 9, 7 it adds 7 with
    // order 2 and 9 with order 1, and skips the first 7, which would violate the primary key of
    // the temporary table.
    for (int order = report.scripts_size(); order-- > 0;) {
        const gpb_client::FilesetScriptStatus& script = report.scripts(order);
        if (files.insert(script.file_id()).second)
            m_scripts.add(client, report.fs_revision_id(), script.file_id(), order,
                          storableText(script.script_path()), script.activation_state(),
                          script.execution_date(), script.exit_code(), int(script.script_type()));
    }
}

void StatusBatch::changeStatus(ucgid_t client, quint32 revision, int status)
{
    // The three lists belong together by position, as unnest() pairs them up again in execute();
    // each call has to append to all of them. A row that doesn't exist is not created.
    m_changed.clients.push_back(client);
    m_changed.revisions.push_back(revision);
    m_newStatuses.push_back(status);
}

void StatusBatch::remove(ucgid_t client, quint32 revision)
{
    m_removed.clients.push_back(client);
    m_removed.revisions.push_back(revision);
}

// The order of the calls that filled the batch is not kept. Removals go first, so a pair that is
// both removed and written ends up written, whichever call came first. The lists aren't emptied,
// so a second call would send everything again.
void StatusBatch::execute(const ZT::DatabaseConnectionPtr& connection) const
{
    // A single time for all statements, so that the dates set by one batch agree.
    const QDateTime now = QDateTime::currentDateTimeUtc();
    if (!m_removed.clients.empty()) {
        ZT::DatabaseQuery query(
            connection,
            "DELETE FROM admin.user_status us "
            "USING unnest(?::bigint[], ?::bigint[]) AS v(user_id, fileset_revision_id) "
            "WHERE us.user_id = v.user_id AND us.fileset_revision_id = v.fileset_revision_id");
        query.bindValues(ZT::idArray(m_removed.clients), ZT::idArray(m_removed.revisions));
        query.exec();
    }
    if (!m_changed.clients.empty()) {
        // Sets install_date only if the new status is one of kInstallDateStatuses and no date is
        // stored yet; a later report of the same kind keeps the first date.
        ZT::DatabaseQuery query(
            connection,
            "UPDATE admin.user_status us SET last_status = v.status, status_date = ?, "
            "install_date = CASE WHEN v.status = ANY(?::integer[]) "
            "               THEN COALESCE(us.install_date, ?::timestamptz) ELSE us.install_date "
            "END "
            "FROM unnest(?::bigint[], ?::bigint[], ?::integer[]) "
            "AS v(user_id, fileset_revision_id, status) "
            "WHERE us.user_id = v.user_id AND us.fileset_revision_id = v.fileset_revision_id");
        // Bound by position, so the order has to follow the question marks in the text above.
        query.bindValues(now.toSecsSinceEpoch(), ZT::idArray(kInstallDateStatuses), now,
                         ZT::idArray(m_changed.clients), ZT::idArray(m_changed.revisions),
                         ZT::idArray(m_newStatuses));
        query.exec();
    }
    // The fallback sends all new rows again, which is right because a failed insert() has written
    // none of them.
    if (!m_new.empty() && !insert(connection, now))
        upsert(connection, now, m_new);
    if (!m_upserts.empty())
        upsert(connection, now, m_upserts);
}

// Straight into the table, which costs the server two thirds of an upsert. False when somebody else
// has written one of the rows meanwhile; then none is written.
bool StatusBatch::insert(const ZT::DatabaseConnectionPtr& connection, const QDateTime& now) const
{
    // A plain copy can't join admin.association as the upsert does, so the ids are looked up
    // beforehand. If 4 and 9 are reported and 9 has been deleted, the rows naming 9 get NULL.
    IDSet associations;
    for (const Row& row : m_new) {
        if (const quint32 id = row.report->trigger_association_id(); id != 0)
            associations.insert(id);
    }
    if (!associations.empty()) {
        ZT::DatabaseQuery query(connection,
                                "SELECT id FROM admin.association WHERE id = ANY(?::bigint[])");
        query.addBindValue(ZT::idArray(associations));
        // From here on the set holds the ids that exist instead of those asked for.
        associations.clear();
        while (query.next())
            associations.insert(query.valueUInt(0));
    }

    const std::string nowText = now.toUTC().toString(Qt::ISODateWithMs).toStdString();
    // Hands out a pointer into `nowText`, which therefore has to outlive the calls of rows.add().
    // Without a value the column becomes NULL.
    const auto nowIf = [&](bool applies) {
        return applies ? std::optional(nowText.c_str()) : std::nullopt;
    };
    ZT::CopyRows rows;
    for (const auto& [client, report, status, isSelectedByDefault] : m_new) {
        const quint32 association = report->trigger_association_id();
        // The values must stand in the order of the column list given to databaseFastCopy() below.
        // Mind the three similar ones: the percentage goes to status_value, the `status` passed to
        // write() to last_status, and the report's own status to status_from_user.
        rows.add(client, report->fs_revision_id(), report->percentage(), now.toSecsSinceEpoch(),
                 status, report->version(), report->installtype(), report->status(),
                 isSelectedByDefault,
                 associations.contains(association) ? std::optional(association) : std::nullopt,
                 nowIf(status == kStatusFilesetAssociated),
                 nowIf(std::ranges::count(kInstallDateStatuses, status)));
    }
    return ZT::logFailure(
        [&] {
            try {
                // After an error PostgreSQL refuses every further statement of a transaction until
                // it is rolled back to a savepoint. Without this one, the upsert that follows a
                // duplicate would fail too.
                ZT::DatabaseTransaction savepoint({}, connection);
                databaseFastCopy(connection,
                                 "admin.user_status (user_id, fileset_revision_id, status_value, "
                                 "status_date, last_status, fileset_version, install_type, "
                                 "status_from_user, revision_selected_by_default, "
                                 "trigger_assoc_id, deploy_date, install_date)",
                                 {rows.text()});
                savepoint.commit();
                return true;
            } catch (const ZT::DatabaseSQLException& exception) {
                // Only a duplicate is worth another try by upsert; any other error goes on to the
                // caller of this block.
                if (exception.error().nativeCode != kUniqueViolation)
                    throw;
                return false;
            }
        },
        kCopyFailed);
}

void StatusBatch::upsert(const ZT::DatabaseConnectionPtr& connection, const QDateTime& now,
                         std::span<const Row> rows) const
{
    ZT::CopyRows statuses;
    bool namesAssociations = false;
    for (const auto& [client, report, status, isSelectedByDefault] : rows) {
        // No value means that the report names no association, and the upsert then keeps the
        // stored one.
        std::optional<quint32> association;
        if (report->trigger_association_id() != 0) {
            association = report->trigger_association_id();
            namesAssociations = true;
        }
        statuses.add(client, report->fs_revision_id(), report->percentage(), status,
                     report->version(), report->installtype(), report->status(),
                     isSelectedByDefault, association);
    }
    // Needed before each copy, since execute() may come here twice in one transaction and the rows
    // of the first round would be merged again.
    connection->execute(QLatin1String(kEmptyTables));
    ZT::logFailure(
        [&] {
            databaseFastCopy(connection, "tt_user_status_bulk_upsert", {statuses.text()});
            // Always all scripts of the batch, even when `rows` are the new ones that have none.
            // The join with `written` drops those of other rows.
            databaseFastCopy(connection, "tt_user_status_scripts", {m_scripts.text()});
        },
        kCopyFailed);
    // Must run between the copy and the upsert. If the report names 9, which is gone, and 4 is
    // stored, the 4 is cleared here; otherwise the upsert would take the missing 9 for "nothing
    // reported" and keep the 4.
    if (namesAssociations)
        connection->execute(QLatin1String(kForgetAssociations));
    ZT::DatabaseQuery query(connection, QLatin1String(kUpsert));
    // Bound by name, because :now and :associated occur more than once in the statement.
    query.bindValue(":seconds", now.toSecsSinceEpoch());
    query.bindValue(":now", now);
    query.bindValue(":associated", kStatusFilesetAssociated);
    query.bindValue(":installed", ZT::idArray(kInstallDateStatuses));
    query.exec();
}
