#include "admindb/clients/new_clients.h"

#include "admindb/access/permissions.h"
#include "admindb/clients/client_lookups.h"
#include "admindb/clients/client_updates.h"
#include "admindb/clients/items.h"
#include "admindb/clients/serials.h"
#include "admindb/result_codes.h"
#include "admindb/settings/preferences.h"
#include "inventory/ZTIAndroidClient.h"
#include "inventory/ZTIChromebookClient.h"
#include "inventory/ZTIDesktopClient.h"
#include "inventory/ZTIIOSClient.h"
#include "runtime/db/query.h"
#include "runtime/values.h"

#include <QRegularExpression>

#include <ranges>

namespace {

constexpr char kCreation[] = "dbObjectsNewUser";

QString platformText(quint8 platform)
{
    return platform ? QString(QChar(platform)) : QString();
}

QString inventoryClassOf(int type)
{
    switch (type) {
    case ItemType::IosClient:
        return ZTIIOSClient::className();
    case ItemType::ChromebookClient:
        return ZTIChromebookClient::className();
    case ItemType::EmmClient:
        return ZTIAndroidClient::className();
    }
    return ZTIDesktopClient::className();
}

void describeNewClient(ZTIClient& record, ucgid_t id, const QString& name, const QString& deviceId,
                       const QString& serial, ZTIClient::State state,
                       ZTIClient::EnrollmentState enrollment)
{
    if (!deviceId.isEmpty())
        record.setDeviceId(deviceId);
    record.setDeviceName(name);
    record.setZephtorClientName(name);
    record.setZephtorId(qint64(id));
    record.setSerialNumber(serial);
    record.setState(state);
    record.setManagementMode(ZTIClient::ManagementMode::Managed);
    record.setDeletedFromAdmin(false);
    record.setEnrollmentState(enrollment);
}

// One client on its way in: what was asked for, corrected by what is known of the device already.
class ClientCreation {
public:
    ClientCreation(ClientContext& context, const NewClient& client)
        : m_context(context), m_connection(context.connection()), m_client(client),
          m_name(client.name), m_deviceId(client.machineId), m_serial(client.serial)
    {}

    CreatedClient run(bool isChecked)
    {
        return ZT::logFailure(
            [&] { return create(isChecked); },
            "[%1]: unable to insert new user_clone_group with parent %2, name %3, of type %4, "
            "reason = %5",
            kCreation, m_client.parent, m_client.name, m_client.type);
    }

private:
    struct DesktopRow {
        quint32 id = 0; // 0: the client gets one of its own
        ucgid_t goneItem = 0;
        QString machineId;
        QString serial;
        bool isNew = false;

        bool isBlank() const { return machineId.isEmpty() && serial.isEmpty(); }
    };

    CreatedClient create(bool isChecked)
    {
        if (m_client.type == ItemType::IosClient && !m_serial.isEmpty())
            readAppleDevice();
        if (DB_UserCloneGroupItem item; m_id && dbObjectsGetItem(m_connection, m_id, item) == 0)
            return readopt(item);
        if (const int refusal = isChecked ? checkNewClient(m_connection, m_client) : 0)
            return {.result = refusal};

        const bool isDesktop = m_client.type == ItemType::Client;
        if (isDesktop && !findDesktopRow())
            return {.result = admin_result::kItemExists};
        insertItem();
        if (isDesktop)
            linkDesktopRow();
        dbUserInheritParentAdminPermissions(m_connection, m_id, m_client.parent);
        queueRecord();
        return {.id = m_id};
    }

    template <typename... Values>
    ZT::DatabaseQuery run(const QString& statement, const Values&... values) const
    {
        ZT::DatabaseQuery query(m_connection, statement);
        query.bindValues(values...);
        query.exec();
        return query;
    }

    void readAppleDevice()
    {
        ZT::DatabaseQuery device =
            run("SELECT gc.zephtor_id, coalesce(nullif(gc.zephtor_client_name, ''), "
                "gc.device_name), gc.device_id, os.type FROM public.generic_genericclient gc "
                "LEFT JOIN public.generic_operatingsystem os ON os.id = gc.operating_system_id "
                "WHERE gc.serial_number = ? AND NOT gc.deleted_from_admin ORDER BY gc.id",
                m_serial);
        m_deviceId = m_serial;
        if (device.next()) {
            m_id = device.valueULongLong(0);
            if (const QString name = device.valueString(1); !name.isEmpty())
                m_name = name;
            m_deviceId = device.valueString(2);
            if (m_client.consoleItem) {
                gpb_server::MobileClientInfo& info = *m_client.consoleItem->mutable_mobile_info();
                info.set_device_id(device.valueStdString(2));
                info.set_platform(device.valueStdString(3));
            }
        }
        m_lacksMachineId = m_deviceId == m_serial;
    }

    CreatedClient readopt(const DB_UserCloneGroupItem& item)
    {
        if (item.type != ItemType::IosClient || item.serial_or_mac != m_serial) {
            logMessage(kLogFatal,
                       "[%1]: generic client for serial=%2 points at user_clone_group id=%3 which "
                       "belongs to a different item (type=%4, serial=%5); skipping this device to "
                       "avoid a duplicate-id collision",
                       kCreation, m_serial, m_id, item.type, item.serial_or_mac);
            return {.result = admin_result::kItemExists};
        }
        logMessage(kLogWarn,
                   "[%1]: re-adopting existing iOS user_clone_group id=%2 for serial=%3 "
                   "(stale/re-enrolled device); skipping insert to avoid a duplicate-id collision",
                   kCreation, m_id, m_serial);
        queueRecord();
        return {.id = m_id, .isReadopted = true};
    }

    // The row of the machine that this client is for: one that has logged on and waits, else that
    // of the same machine's item before, which is gone. The name alone says nothing about a row
    // that has had an item: names there change only with the model. Nor does it about a machine
    // that is a client by now, under another name. False when it isn't clear which.
    bool findDesktopRow()
    {
        ZT::DatabaseQuery rows =
            run("SELECT id, ucg_id, unique_machine_id, serial_or_mac, new_user_flag "
                "FROM admin.user u WHERE name = ? AND NOT EXISTS ("
                "  SELECT FROM admin.user_clone_group i WHERE i.id = u.ucg_id) AND NOT EXISTS ("
                "  SELECT FROM admin.user o JOIN admin.user_clone_group i ON i.id = o.ucg_id "
                "  WHERE o.unique_machine_id = u.unique_machine_id "
                "  AND (coalesce(o.serial_or_mac, '') IN ('', u.serial_or_mac) "
                "       OR coalesce(u.serial_or_mac, '') = '')) ORDER BY id",
                m_name);
        int waitingCount = 0;
        while (rows.next()) {
            const DesktopRow row{rows.valueUInt(0), rows.valueULongLong(1), rows.valueString(2),
                                 rows.valueString(3), rows.valueBool(4)};
            logMessage(kLogInfo, "[updateUser]: name=%1, id=%2, ucg_id=%3", m_name, row.id,
                       row.goneItem);
            if (row.goneItem == 0 && (row.isBlank() || isEnteredFor(m_client.serial, row.serial))) {
                m_row = row;
                ++waitingCount;
            } else if (waitingCount == 0 && !m_client.serial.isEmpty() &&
                       comparableSerial(m_client.serial) == comparableSerial(row.serial)) {
                m_row = row;
            }
        }
        if (waitingCount > 1) {
            logMessage(kLogInfo, "[updateUser]: skipping update, count=%1, name=%2, serialOrMac=%3",
                       waitingCount, m_name, m_serial);
            return false;
        }
        if (m_row.id != 0) {
            m_deviceId = m_row.machineId;
            logMessage(kLogDebug, "serial from request: %1, admin.user serial: %2", m_serial,
                       m_row.serial);
            if (m_serial.isEmpty() && (!m_deviceId.isEmpty() || m_client.platform == 0))
                m_serial = m_row.serial;
            // An administrator has taken in a machine that was waiting.
            m_acceptsCertificate =
                m_client.machineId.isEmpty() && m_row.isNew && !m_deviceId.isEmpty();
        }
        m_lacksMachineId = m_deviceId.isEmpty();
        return true;
    }

    void insertItem()
    {
        const qint64 now = QDateTime::currentSecsSinceEpoch();
        m_id = run(fillText("INSERT INTO admin.user_clone_group (id, type, name, comment, "
                            "parent_id, date_created, date_modified, flags, serial_or_mac, state) "
                            "VALUES (%1, ?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING id",
                            m_id ? toText(m_id) : QStringLiteral("DEFAULT")),
                   m_client.type, m_name, m_client.comment, nullableIdVariant(m_client.parent), now,
                   now, m_client.flags, m_serial, ucgStateToDbValue(m_client.state))
                   .nextULongLong();
    }

    void linkDesktopRow() const
    {
        if (m_row.id == 0)
            return dbUsersAddNewUserWithUCGID(m_connection, m_name, m_serial, m_id,
                                              m_client.platform ? m_client.platform
                                                                : platformFromSerial(m_serial));
        // What a machine has reported itself weighs more than what was typed in for it.
        if (m_client.platform != 0 && m_row.machineId.isEmpty())
            run("UPDATE admin.user SET platform = ?, serial_or_mac = ? WHERE id = ?",
                platformText(m_client.platform), m_serial, m_row.id);
        if (m_row.goneItem != 0) {
            run("DELETE FROM admin.user_identity WHERE ucg_id = ?", m_row.goneItem);
            run("UPDATE admin.user SET status = 0, prior_name = NULL WHERE id = ?", m_row.id);
        }
        run("UPDATE admin.user SET new_user_flag = 1, needs_inventory_client = 1, ucg_id = ? "
            "WHERE id = ?",
            m_id, m_row.id);
    }

    void queueRecord()
    {
        static const QRegularExpression kMacAddress(
            QRegularExpression::anchoredPattern("([a-fA-F0-9]{2}:){5}[a-fA-F0-9]{2}"));
        ZTIClient record;
        QString iosType;
        if (m_client.type == ItemType::Client && m_lacksMachineId &&
            kMacAddress.match(m_serial).hasMatch())
            record.setValue("imaging_mac_address", m_serial);
        if (m_client.type == ItemType::IosClient && m_lacksMachineId && m_client.consoleItem) {
            iosType = toText(m_client.consoleItem->mobile_info().platform());
            if (m_name.isEmpty())
                m_name = m_serial;
        }
        if (m_client.type == ItemType::EmmClient)
            m_deviceId = m_name;

        using Enrollment = ZTIClient::EnrollmentState;
        describeNewClient(record, m_id, m_name, m_deviceId, m_serial, m_client.state,
                          m_client.isEnrolled ? Enrollment::Enrolled
                          : m_lacksMachineId  ? Enrollment::PreEnrolled
                                              : Enrollment::EnrolledAfterModelUpdate);
        m_context.addClient(
            {std::move(record), inventoryClassOf(m_client.type), iosType, m_acceptsCertificate});
    }

    ClientContext& m_context;
    const ZT::DatabaseConnectionPtr& m_connection;
    const NewClient& m_client;

    ucgid_t m_id = 0;
    QString m_name;
    QString m_deviceId;
    QString m_serial;
    DesktopRow m_row;
    bool m_lacksMachineId = false; // the device itself has never been heard of
    bool m_acceptsCertificate = false;
};

} // namespace

CreatedClient dbObjectsNewUser(ClientContext& context, const NewClient& client)
{
    return ClientCreation(context, client).run(false);
}

int checkNewClient(const ZT::DatabaseConnectionPtr& connection, const NewClient& client)
{
    const auto name = client.mayShareName ? std::nullopt : std::optional(client.name);
    if (const int taken = dbFindClientsByNameOrSerial(connection, name, client.serial))
        return taken;
    if (client.type != ItemType::Client)
        return 0;
    return dbUserGetPlatformAndNewFlag(connection, client.name, client.platform);
}

CreatedClient createClient(ClientContext& context, const NewClient& client)
{
    return ClientCreation(context, client).run(true);
}

ucgid_t dbNewAutoUser(ClientContext& context, ucgid_t parent, const ClientReport& device, int type,
                      ZTIClient::State state)
{
    const CreatedClient created = createClient(context, {.parent = parent,
                                                         .type = type,
                                                         .name = device.name,
                                                         .machineId = device.machineId,
                                                         .serial = device.serialOrMac,
                                                         .state = state,
                                                         .isEnrolled = true});
    if (created.result == admin_result::kItemExists)
        return dbObjectsGetIDByName(context.connection(), device.name);
    return created.id;
}

void enrolComputers(ClientContext& context, ucgid_t parent, ZTIClient::State state,
                    std::span<ClientLogon* const> computers)
{
    std::vector<quint32> rows;
    for (const ClientLogon* computer : computers)
        rows.push_back(computer->row);
    const qint64 now = QDateTime::currentSecsSinceEpoch();
    std::unordered_map<quint32, ucgid_t> ids; // by row
    const auto write = [&] {
        ZT::DatabaseQuery query(
            context.connection(),
            "WITH computers AS MATERIALIZED ("
            "  SELECT id, name::text, serial_or_mac FROM admin.user "
            "  WHERE id = ANY(?::bigint[]) AND ucg_id IS NULL FOR UPDATE), "
            "items AS ("
            "  INSERT INTO admin.user_clone_group (type, name, comment, parent_id, date_created, "
            "  date_modified, flags, serial_or_mac, state) "
            "  SELECT ?, name, '', ?, ?, ?, 0, serial_or_mac, ? FROM computers RETURNING id, name) "
            "UPDATE admin.user u SET ucg_id = items.id, new_user_flag = 0, "
            "needs_inventory_client = 1 "
            "FROM computers JOIN items USING (name) WHERE u.id = computers.id "
            "RETURNING u.id, u.ucg_id");
        query.bindValues(ZT::idArray(rows), int(ItemType::Client), nullableIdVariant(parent), now,
                         now, ucgStateToDbValue(state));
        while (query.next())
            ids[query.valueUInt(0)] = query.valueULongLong(1);
    };
    ZT::logFailure(write, "[%1]: unable to insert %2 new clients with parent %3, reason = %4",
                   __func__, rows.size(), parent);
    const auto newItems = std::views::values(ids);
    dbUsersInheritParentAdminPermissions(context.connection(), {newItems.begin(), newItems.end()});

    for (ClientLogon* computer : computers) {
        const auto id = ids.find(computer->row);
        if (id == ids.end())
            continue;
        computer->ucgId = id->second;
        const ClientReport& report = computer->report;
        ZTIClient record;
        describeNewClient(record, id->second, report.name, report.machineId, report.serialOrMac,
                          state, ZTIClient::EnrollmentState::Enrolled);
        context.addClient({std::move(record), inventoryClassOf(ItemType::Client), {}, false});
    }
}

void dbUsersAddNewUserWithUCGID(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                                const QString& serial, ucgid_t id, quint8 platform)
{
    ZT::logFailure(
        [&] {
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
    gpb_server::DeviceState stored{};
    return DB_Preferences::getDefaultDeviceState(connection, stored) ? ucgStateFromDbValue(stored)
                                                                     : ZTIClient::State::Untracked;
}
