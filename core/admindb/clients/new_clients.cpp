/*
 * Creates clients, either one at a time on request or many at once for computers that have logged
 * on. A single desktop passes the checks for name, serial and platform, is matched with a row of
 * admin.user that may exist already, and then gets its item, its link to that row, its inherited
 * permissions and a queued inventory record. Phones and tablets take a separate path through the
 * device item functions. Computers enrolled in bulk already have their rows, so one statement
 * creates the items and links them. On each path the client context collects the records for the
 * inventory.
 */
#include "admindb/clients/new_clients.h"

#include "admindb/access/permissions.h"
#include "admindb/clients/client_lookups.h"
#include "admindb/clients/client_updates.h"
#include "admindb/clients/device_items.h"
#include "admindb/clients/inventory_record.h"
#include "admindb/clients/items.h"
#include "admindb/clients/serials.h"
#include "admindb/result_codes.h"
#include "admindb/settings/preferences.h"
#include "runtime/db/query.h"
#include "runtime/values.h"

#include <QRegularExpression>

#include <ranges>

namespace {

// A platform is stored as the one character with this code, so 65 becomes "A". Zero means that
// none is known and gives an empty text.
QString platformText(quint8 platform)
{
    return platform ? QString(QChar(platform)) : QString();
}

// A desktop on its way in: what was asked for, corrected by what it has reported already.
class ClientCreation {
public:
    // The machine id and serial start as the requested values and may be replaced by
    // findDesktopRow. The request itself is held by reference, so it must outlive this object.
    ClientCreation(ClientContext& context, const NewClient& client)
        : m_context(context), m_connection(context.connection()), m_client(client),
          m_deviceId(client.machineId), m_serial(client.serial)
    {}

    CreatedClient run()
    {
        // The search comes first because it can refuse, and nothing has been written by then. It
        // also settles the serial that insertItem stores. The later steps need the id that
        // insertItem sets.
        if (!findDesktopRow())
            return {.result = admin_result::kItemExists};
        insertItem();
        linkDesktopRow();
        dbUserInheritParentAdminPermissions(m_connection, m_id, m_client.parent);
        queueRecord();
        return {.id = m_id};
    }

private:
    struct DesktopRow {
        quint32 id = 0; // 0: the client gets one of its own
        // The item id that the row still carries although no such item exists, or 0 if the row has
        // none.
        ucgid_t goneItem = 0;
        QString machineId;
        QString serial;
        bool isNew = false;

        // A row that knows neither machine id nor serial can't contradict the request, so the name
        // is enough to match it while it waits.
        bool isBlank() const { return machineId.isEmpty() && serial.isEmpty(); }
    };

    template <typename... Values>
    ZT::DatabaseQuery run(const QString& statement, const Values&... values) const
    {
        // The values are bound in the order of the placeholders. The statement has run when the
        // query is returned, so callers can ignore the result or read the rows from it.
        ZT::DatabaseQuery query(m_connection, statement);
        query.bindValues(values...);
        query.exec();
        return query;
    }

    // The row of the machine that this client is for: one that has logged on and waits, else that
    // of the same machine's item before, which is gone. The name alone says nothing about a row
    // that has had an item: names there change only with the model. Nor does it about a machine
    // that is a client by now, under another name. False when it isn't clear which.
    bool findDesktopRow()
    {
        // Candidates have the requested name and no existing item. The second NOT EXISTS drops a
        // row if another with the same machine id belongs to an existing item, unless both serials
        // are known and differ: one machine id with serials A1 and B2 counts as two machines. A
        // null machine id equals nothing, so it excludes nothing.
        ZT::DatabaseQuery rows =
            run("SELECT id, ucg_id, unique_machine_id, serial_or_mac, new_user_flag "
                "FROM admin.user u WHERE name = ? AND NOT EXISTS ("
                "  SELECT FROM admin.user_clone_group i WHERE i.id = u.ucg_id) AND NOT EXISTS ("
                "  SELECT FROM admin.user o JOIN admin.user_clone_group i ON i.id = o.ucg_id "
                "  WHERE o.unique_machine_id = u.unique_machine_id "
                "  AND (coalesce(o.serial_or_mac, '') IN ('', u.serial_or_mac) "
                "       OR coalesce(u.serial_or_mac, '') = '')) ORDER BY id",
                m_client.name);
        const QString typedSerial = comparableSerial(m_client.serial);
        int waitingCount = 0;
        while (rows.next()) {
            // The fields are filled by position, so the order of the columns in the statement must
            // match the order in DesktopRow.
            const DesktopRow row{rows.valueUInt(0), rows.valueULongLong(1), rows.valueString(2),
                                 rows.valueString(3), rows.valueBool(4)};
            logMessage(kLogInfo, "[updateUser]: name=%1, id=%2, ucg_id=%3", m_client.name, row.id,
                       row.goneItem);
            // A waiting row takes precedence over one whose item is gone, wherever it comes in the
            // order. Suppose row 5 has a gone item and the typed serial, row 8 waits blank, and
            // row 9 is like row 5. Row 5 is chosen first, row 8 replaces it, and row 9 is skipped
            // because waitingCount is 1.
            if (row.goneItem == 0 && (row.isBlank() || isEnteredFor(m_client.serial, row.serial))) {
                m_row = row;
                ++waitingCount;
            } else if (waitingCount == 0 && !typedSerial.isEmpty() &&
                       typedSerial == comparableSerial(row.serial)) {
                m_row = row;
            }
        }
        // Two waiting rows fit equally well, and picking one could tie the item to the wrong
        // machine. The caller then reports kItemExists and writes nothing.
        if (waitingCount > 1) {
            logMessage(kLogInfo, "[updateUser]: skipping update, count=%1, name=%2, serialOrMac=%3",
                       waitingCount, m_client.name, m_serial);
            return false;
        }
        if (m_row.id != 0) {
            // From here on the row's machine id counts. Both the choice of serial below and the
            // enrollment state in queueRecord depend on it.
            m_deviceId = m_row.machineId;
            logMessage(kLogDebug, "serial from request: %1, admin.user serial: %2", m_serial,
                       m_row.serial);
            // A typed serial is kept. An empty one is filled from the row, except when a platform
            // was requested and the row has no machine id: then linkDesktopRow overwrites the
            // row's platform and serial with the requested ones, so the serial stays empty here
            // too.
            if (m_serial.isEmpty() && (!m_deviceId.isEmpty() || m_client.platform == 0))
                m_serial = m_row.serial;
            // An administrator has taken in a machine that was waiting.
            m_acceptsCertificate =
                m_client.machineId.isEmpty() && m_row.isNew && !m_deviceId.isEmpty();
        }
        return true;
    }

    void insertItem()
    {
        // One reading of the clock serves both columns, so a new item has equal creation and
        // modification dates.
        const qint64 now = QDateTime::currentSecsSinceEpoch();
        m_id =
            run("INSERT INTO admin.user_clone_group (type, name, comment, parent_id, "
                "date_created, date_modified, flags, serial_or_mac, state) "
                "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING id",
                m_client.type, m_client.name, m_client.comment, nullableIdVariant(m_client.parent),
                now, now, m_client.flags, m_serial, ucgStateToDbValue(m_client.state))
                .nextULongLong();
    }

    void linkDesktopRow() const
    {
        // Without a matching row a new one is added, and if no platform was requested it is
        // derived from the serial. An existing row takes the requested platform and serial only
        // while it has no machine id.
        if (m_row.id == 0)
            return dbUsersAddNewUserWithUCGID(m_connection, m_client.name, m_serial, m_id,
                                              m_client.platform ? m_client.platform
                                                                : platformFromSerial(m_serial));
        // What a machine has reported itself weighs more than what was typed in for it.
        if (m_client.platform != 0 && m_row.machineId.isEmpty())
            run("UPDATE admin.user SET platform = ?, serial_or_mac = ? WHERE id = ?",
                platformText(m_client.platform), m_serial, m_row.id);
        // The row belonged to an item that is gone. The identity stored under the old item id and
        // the row's old status and prior name are cleared, so that the new client doesn't start
        // with them.
        if (m_row.goneItem != 0) {
            run("DELETE FROM admin.user_identity WHERE ucg_id = ?", m_row.goneItem);
            run("UPDATE admin.user SET status = 0, prior_name = NULL WHERE id = ?", m_row.id);
        }
        // This replaces the id of a gone item too, so the row is no longer a candidate for
        // findDesktopRow while the new item exists.
        run("UPDATE admin.user SET new_user_flag = 1, needs_inventory_client = 1, ucg_id = ? "
            "WHERE id = ?",
            m_id, m_row.id);
    }

    void queueRecord()
    {
        // The pattern is built once and must match the whole text. "00:1a:2B:3c:4D:5e" fits, while
        // the same digits without colons don't.
        static const QRegularExpression kMacAddress(
            QRegularExpression::anchoredPattern("([a-fA-F0-9]{2}:){5}[a-fA-F0-9]{2}"));
        using Enrollment = ZTIClient::EnrollmentState;
        // With a machine id the machine is known and counts as enrolled after the next model
        // update. Without one the client is only pre-enrolled.
        PendingClients::Client client = inventoryRecord(
            {.id = m_id,
             .name = m_client.name,
             .type = m_client.type,
             .serial_or_mac = m_serial,
             .state = m_client.state},
            m_deviceId,
            m_deviceId.isEmpty() ? Enrollment::PreEnrolled : Enrollment::EnrolledAfterModelUpdate);
        // A MAC address typed as the serial is also recorded for imaging, but only while no
        // machine id is known.
        if (m_deviceId.isEmpty() && kMacAddress.match(m_serial).hasMatch())
            client.record.setValue("imaging_mac_address", m_serial);
        client.acceptsCertificate = m_acceptsCertificate;
        m_context.addClient(std::move(client));
    }

    ClientContext& m_context;
    const ZT::DatabaseConnectionPtr& m_connection;
    // A reference to the caller's request; the object is made and run within one expression in
    // createClient.
    const NewClient& m_client;

    ucgid_t m_id = 0;
    QString m_deviceId;
    QString m_serial;
    DesktopRow m_row;
    // Becomes true only if the request named no machine id and the matched row is flagged as new
    // and has one.
    bool m_acceptsCertificate = false;
};

CreatedClient createDevice(ClientContext& context, const NewClient& client)
{
    MobileDevice device{.id = client.machineId,
                        .item = {.name = client.name,
                                 .comment = client.comment,
                                 .parent_id = client.parent,
                                 .type = client.type,
                                 .flags = client.flags,
                                 .serial_or_mac = client.serial,
                                 .state = client.state}};
    // The device functions work on lists of pointers. They write their findings into `device`
    // itself, which is why its fields are read after each call.
    MobileDevice* const only[] = {&device};
    dbFindDeviceItems(context.connection(), only);
    // The search must come before the write: it sets the refusal, and a refused device is not
    // written.
    if (device.refusal != 0)
        return {.result = device.refusal};
    dbWriteDeviceItems(context, only, false);
    // The id is read only after the write, when a new item has received one. An item that existed
    // before is reported as readopted.
    return {.id = device.item.id, .isReadopted = device.hasItem};
}

} // namespace

int checkNewClient(const ZT::DatabaseConnectionPtr& connection, const NewClient& client)
{
    // A name or serial that is taken ends the check with its own code. Only when both are free
    // does the result for the platform count, and 0 means that the client may be created.
    if (const int taken = dbFindClientsByNameOrSerial(connection, client.name, client.serial))
        return taken;
    return dbUserGetPlatformAndNewFlag(connection, client.name, client.platform);
}

CreatedClient createClient(ClientContext& context, const NewClient& client)
{
    return ZT::logFailure(
        [&] {
            // Other types skip checkNewClient; for them dbFindDeviceItems decides on a refusal.
            if (client.type != ItemType::Client)
                return createDevice(context, client);
            // The type is spelled out because a lambda can't deduce its return type from a bare
            // braced list.
            if (const int refusal = checkNewClient(context.connection(), client))
                return CreatedClient{.result = refusal};
            return ClientCreation(context, client).run();
        },
        "[dbObjectsNewUser]: unable to insert new user_clone_group with parent %1, name %2, of "
        "type %3, reason = %4",
        client.parent, client.name, client.type);
}

void enrolComputers(ClientContext& context, ucgid_t parent, ZTIClient::State state,
                    std::span<ClientLogon* const> computers)
{
    std::vector<quint32> rows;
    for (const ClientLogon* computer : computers)
        rows.push_back(computer->row);
    const qint64 now = QDateTime::currentSecsSinceEpoch();
    std::unordered_map<quint32, ucgid_t> ids; // by row
    // The first part locks the chosen rows and draws one item id for each, so the insert and the
    // update use the same number. Rows that already have an item are left out, so a computer isn't
    // enrolled twice. PostgreSQL runs the insert although nothing reads from it. Unlike a client
    // added by hand, these rows get new_user_flag 0.
    const auto write = [&] {
        ZT::DatabaseQuery query(
            context.connection(),
            "WITH computers AS MATERIALIZED ("
            "  SELECT id, name::text, serial_or_mac, "
            "  nextval('admin.user_clone_group_id_seq') AS item FROM admin.user "
            "  WHERE id = ANY(?::bigint[]) AND ucg_id IS NULL FOR UPDATE), "
            "items AS ("
            "  INSERT INTO admin.user_clone_group (id, type, name, comment, parent_id, "
            "  date_created, date_modified, flags, serial_or_mac, state) "
            "  SELECT item, ?, name, '', ?, ?, ?, 0, serial_or_mac, ? FROM computers) "
            "UPDATE admin.user u SET ucg_id = item, new_user_flag = 0, needs_inventory_client = 1 "
            "FROM computers WHERE u.id = computers.id "
            "RETURNING u.id, u.ucg_id");
        query.bindValues(ZT::idArray(rows), int(ItemType::Client), nullableIdVariant(parent), now,
                         now, ucgStateToDbValue(state));
        // Only rows that were really linked come back, so `ids` can be smaller than the list of
        // computers.
        while (query.next())
            ids[query.valueUInt(0)] = query.valueULongLong(1);
    };
    ZT::logFailure(write, "[%1]: unable to insert %2 new clients with parent %3, reason = %4",
                   __func__, rows.size(), parent);
    const auto newItems = std::views::values(ids);
    // The items exist by now, and only the newly made ones are passed on.
    dbUsersInheritParentAdminPermissions(context.connection(), {newItems.begin(), newItems.end()});

    for (ClientLogon* computer : computers) {
        const auto id = ids.find(computer->row);
        // The row had an item already or doesn't exist. The computer's ucgId stays as it was, and
        // no record is queued.
        if (id == ids.end())
            continue;
        computer->ucgId = id->second;
        // The record takes the name, serial and machine id from the computer's report, whereas the
        // item took its name and serial from the row in admin.user. The machine has logged on, so
        // it counts as enrolled at once.
        const ClientReport& report = computer->report;
        context.addClient(inventoryRecord({.id = id->second,
                                           .name = report.name,
                                           .type = ItemType::Client,
                                           .serial_or_mac = report.serialOrMac,
                                           .state = state},
                                          report.machineId, ZTIClient::EnrollmentState::Enrolled));
    }
}

void dbUsersAddNewUserWithUCGID(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                                const QString& serial, ucgid_t id, quint8 platform)
{
    ZT::logFailure(
        [&] {
            // No machine id is written here, so the row says nothing about the actual machine yet.
            // Both flags start at 1, as they do for an existing row that linkDesktopRow takes
            // over.
            ZT::DatabaseQuery query(connection,
                                    "INSERT INTO admin.user (name, serial_or_mac, ucg_id, "
                                    "platform, new_user_flag, needs_inventory_client) "
                                    "VALUES (?, ?, ?, ?, 1, 1)");
            query.bindValues(name, serial, nullableIdVariant(id), platformText(platform));
            query.exec();
        },
        "[%1]: failed to add or update ucgID %2 for user %3, reason = %4", __func__, id, name);
}

void dbAutoEnrollCreate(const ZT::DatabaseConnectionPtr& connection,
                        const std::vector<std::pair<ucgid_t, ucgid_t>>& devicesAndGroups)
{
    if (devicesAndGroups.empty())
        return;
    ZT::logFailure(
        [&] {
            // The two arrays are paired by position, and a parent of 0, the root, is stored as
            // null. The pairs (7, 0) and (8, 3) become the rows (7, null) and (8, 3).
            ZT::DatabaseQuery query(connection,
                                    "INSERT INTO admin.auto_enrolled_device (ucg_id, "
                                    "parent_ucg_id) SELECT device, nullif(parent, 0) "
                                    "FROM unnest(?::bigint[], ?::bigint[]) d(device, parent)");
            query.bindValues(ZT::idArray(std::views::keys(devicesAndGroups)),
                             ZT::idArray(std::views::values(devicesAndGroups)));
            query.exec();
        },
        "[%1] Error inserting auto_enrolled_device: %2", __func__);
}

ZTIClient::State dbDefaultClientState(const ZT::DatabaseConnectionPtr& connection)
{
    // `stored` counts only if the call reports success. Otherwise new clients are untracked, which
    // differs from the default of a bare DB_UserCloneGroupItem.
    gpb_server::DeviceState stored{};
    return DB_Preferences::getDefaultDeviceState(connection, stored) ? ucgStateFromDbValue(stored)
                                                                     : ZTIClient::State::Untracked;
}
