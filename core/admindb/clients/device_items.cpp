#include "admindb/clients/device_items.h"

#include "admindb/access/permissions.h"
#include "admindb/clients/inventory_record.h"
#include "admindb/clients/mobile_devices.h"
#include "admindb/clients/serials.h"
#include "admindb/result_codes.h"
#include "runtime/db/read_row.h"
#include "runtime/log_throttle.h"

#include <ranges>

namespace {

constexpr char kCreation[] = "dbObjectsNewUser"; // as the log has always named it

const char* kindName(int type)
{
    return type == ItemType::IosClient   ? "iOS"
           : type == ItemType::EmmClient ? "Android"
                                         : "ChromeOS";
}

class DeviceSearch {
public:
    DeviceSearch(const ZT::DatabaseConnectionPtr& connection, MobileDevices devices)
        : m_connection(connection), m_type(devices.front()->item.type)
    {
        for (MobileDevice* device : devices) {
            const QString& serial = device->item.serial_or_mac;
            m_entries.push_back({*device, isFillerSerial(serial) ? QString() : serial});
        }
    }

    void run()
    {
        if (m_type == ItemType::IosClient)
            readAppleRecords();
        findItems();
        sortOutEarlierEnrolments();
        prepareNewItems();
    }

private:
    struct Entry {
        MobileDevice& device;
        QString serial; // empty when it tells nothing

        QString presentId{}; // of the item that was found
        // What the web application has for an Apple device; 0 and empty when it has nothing
        ucgid_t recordedItem = 0;
        QString recordedName{};

        bool bringsAnotherId() const
        {
            return !presentId.isEmpty() && !device.id.isEmpty() && presentId != device.id;
        }
    };

    template <typename Get>
    QString textsOf(Get get) const
    {
        QStringList texts;
        for (const Entry& entry : m_entries)
            texts += std::invoke(get, entry);
        return ZT::textArray(texts);
    }
    QString ids() const
    {
        return textsOf([](const Entry& entry) { return entry.device.id; });
    }
    QString serials() const { return textsOf(&Entry::serial); }

    void readAppleRecords()
    {
        ZT::DatabaseQuery records(
            m_connection,
            "SELECT DISTINCT ON (d.place) d.place, gc.zephtor_id, "
            "coalesce(nullif(gc.zephtor_client_name, ''), gc.device_name), gc.device_id, os.type "
            "FROM unnest(?::text[], ?::text[]) WITH ORDINALITY AS d(id, serial, place) "
            "JOIN public.generic_genericclient gc "
            "  ON gc.serial_number = nullif(d.serial, '') AND NOT gc.deleted_from_admin "
            "LEFT JOIN public.generic_operatingsystem os ON os.id = gc.operating_system_id "
            "ORDER BY d.place, (gc.device_id = d.id) IS NOT TRUE, gc.last_check_in DESC NULLS LAST,"
            " gc.id");
        records.bindValues(ids(), serials());
        while (records.next()) {
            quint64 place = 0;
            ucgid_t item = 0;
            QString name, id, platform;
            ZT::readRow(records, place, item, name, id, platform);
            Entry& entry = m_entries.at(place - 1);
            entry.recordedItem = item;
            entry.recordedName = name;
            if (!platform.isEmpty())
                entry.device.platform = platform;
            // Before it enrols, the record has its serial in place of an id.
            if (entry.device.id.isEmpty() && id != entry.serial)
                entry.device.id = id;
        }
    }

    void findItems()
    {
        // An item that has never had an id may have been given its device's as a name.
        ZT::DatabaseQuery found(
            m_connection,
            "SELECT DISTINCT ON (d.place) d.place, i.id, m.udid "
            "FROM unnest(?::text[], ?::text[]) WITH ORDINALITY AS d(id, serial, place) "
            "CROSS JOIN LATERAL ("
            "  SELECT ucg_id AS id, 1 AS rank FROM admin.mobile_client_info "
            "  WHERE udid = nullif(d.id, '') "
            "  UNION ALL SELECT id, 2 FROM admin.user_clone_group "
            "  WHERE lower(serial_or_mac) = lower(nullif(d.serial, '')) "
            "  UNION ALL SELECT id, 3 FROM admin.user_clone_group "
            "  WHERE name = nullif(d.id, '') AND type = ?) f "
            "JOIN admin.user_clone_group i ON i.id = f.id "
            "LEFT JOIN admin.mobile_client_info m ON m.ucg_id = i.id "
            "WHERE f.rank < 3 OR coalesce(m.udid, '') = '' "
            "ORDER BY d.place, i.type <> ?, f.rank, i.id");
        found.bindValues(ids(), serials(), m_type, m_type);
        std::vector<std::pair<Entry*, ucgid_t>> items;
        while (found.next()) {
            Entry& entry = m_entries.at(found.valueULongLong(0) - 1);
            entry.presentId = found.valueString(2);
            items.emplace_back(&entry, found.valueULongLong(1));
        }
        const auto itemIds = std::views::values(items);
        const ItemsById stored = dbObjectsGetItems(m_connection, {itemIds.begin(), itemIds.end()});
        for (const auto& [entry, id] : items) {
            const auto item = stored.find(id);
            if (item == stored.end()) // deleted between the two statements
                continue;
            MobileDevice& device = entry->device;
            device.item = item->second;
            device.hasItem = device.item.type == m_type;
            if (!device.hasItem)
                device.refusal = admin_result::kSerialExists;
            if (device.item.serial_or_mac.isEmpty())
                device.item.serial_or_mac = entry->serial;
            if (device.id.isEmpty())
                device.id = entry->presentId;
        }
    }

    void sortOutEarlierEnrolments()
    {
        const std::unordered_set<const Entry*> later = laterEnrolments();
        std::unordered_set<ucgid_t> claimed;
        std::unordered_set<QString> newSerials;
        for (const bool isChange : {true, false}) {
            for (Entry& entry : m_entries) {
                MobileDevice& device = entry.device;
                if (entry.bringsAnotherId() != isChange || device.refusal != 0 || device.isOutdated)
                    continue;
                if (device.hasItem)
                    device.isOutdated = (isChange && !later.contains(&entry)) ||
                                        !claimed.insert(device.item.id).second;
                else if (!entry.serial.isEmpty())
                    device.isOutdated = !newSerials.insert(entry.serial.toLower()).second;
                if (!device.isOutdated)
                    continue;
                static LogThrottle throttle;
                throttle.log(kLogInfo,
                             "%1 is left out: the device with the serial %2 has enrolled later "
                             "under another id",
                             device.id, entry.serial);
                if (isChange)
                    device.id = entry.presentId;
            }
        }
    }

    // Those that give their item another id. An Android device is announced before the web
    // application has a record of it: then it is the later one, unless both are announced, or the
    // present one has been seen since. Ten minutes are left for clocks that differ.
    std::unordered_set<const Entry*> laterEnrolments() const
    {
        std::vector<quint64> places;
        std::vector<qint64> announced;
        QStringList newIds, presentIds, serials;
        for (size_t place = 0; place < m_entries.size(); ++place) {
            const Entry& entry = m_entries[place];
            if (!entry.device.hasItem || !entry.bringsAnotherId())
                continue;
            places.push_back(place);
            announced.push_back(entry.device.firstAnnounced);
            newIds += entry.device.id;
            presentIds += entry.presentId;
            serials += entry.serial;
        }
        if (places.empty())
            return {};
        ZT::DatabaseQuery later(
            m_connection,
            "SELECT d.place "
            "FROM unnest(?::bigint[], ?::bigint[], ?::text[], ?::text[], ?::text[]) "
            "  AS d(place, announced, id, present, serial) "
            "CROSS JOIN LATERAL ("
            "  SELECT bool_or(device_id = d.id) AS is_recorded, "
            "  bool_and(deleted_from_admin) FILTER (WHERE device_id = d.present) AS is_gone, "
            "  max(last_check_in) FILTER (WHERE device_id = d.id) AS seen, "
            "  max(last_check_in) FILTER (WHERE device_id = d.present) AS present_seen "
            "  FROM public.generic_genericclient WHERE serial_number = d.serial) r "
            "WHERE r.seen > coalesce(r.present_seen, '-infinity') OR CASE WHEN ? "
            "  THEN r.is_gone IS TRUE OR NOT EXISTS ("
            "    SELECT FROM public.ios_device_expression_list_view v "
            "    WHERE v.udid = d.present AND v.deleted_from_admin IS NOT TRUE) "
            "  ELSE d.present <> ALL(?::text[]) "
            "    AND (r.is_gone IS NOT FALSE OR r.is_recorded IS NOT TRUE "
            "      AND (d.announced = 0 OR r.present_seen < to_timestamp(d.announced + 600)) "
            "        IS NOT FALSE) END");
        later.bindValues(ZT::idArray(places), ZT::idArray(announced), ZT::textArray(newIds),
                         ZT::textArray(presentIds), ZT::textArray(serials),
                         m_type == ItemType::IosClient, ids());
        std::unordered_set<const Entry*> entries;
        while (later.next())
            entries.insert(&m_entries.at(later.valueULongLong(0)));
        return entries;
    }

    void prepareNewItems()
    {
        std::vector<ucgid_t> recorded;
        for (const Entry& entry : m_entries) {
            if (!entry.device.hasItem && entry.recordedItem != 0)
                recorded.push_back(entry.recordedItem);
        }
        const ItemsById others = dbObjectsGetItems(m_connection, recorded);
        for (Entry& entry : m_entries) {
            MobileDevice& device = entry.device;
            if (device.hasItem || device.refusal != 0)
                continue;
            if (const auto other = others.find(entry.recordedItem); other != others.end()) {
                static LogThrottle throttle;
                throttle.log(kLogFatal,
                             "[%1]: generic client for serial=%2 points at user_clone_group id=%3 "
                             "which belongs to a different item (type=%4, serial=%5); skipping "
                             "this device to avoid a duplicate-id collision",
                             kCreation, entry.serial, entry.recordedItem, other->second.type,
                             other->second.serial_or_mac);
                device.refusal = admin_result::kItemExists;
                continue;
            }
            device.item.id = entry.recordedItem;
            if (!entry.recordedName.isEmpty())
                device.item.name = entry.recordedName;
            if (device.item.name.isEmpty())
                device.item.name = device.item.serial_or_mac;
        }
    }

    const ZT::DatabaseConnectionPtr& m_connection;
    const int m_type;
    std::vector<Entry> m_entries;
};

void addItems(const ZT::DatabaseConnectionPtr& connection, MobileDevices devices)
{
    std::vector<MobileDevice*> added;
    std::vector<quint64> ids, parents, flags;
    QStringList names, comments, serials;
    for (MobileDevice* device : devices) {
        if (device->hasItem)
            continue;
        const DB_UserCloneGroupItem& item = device->item;
        added.push_back(device);
        ids.push_back(item.id);
        parents.push_back(item.parent_id);
        flags.push_back(item.flags);
        names += item.name;
        comments += item.comment;
        serials += item.serial_or_mac;
    }
    if (added.empty())
        return;
    const qint64 now = QDateTime::currentSecsSinceEpoch();
    const DB_UserCloneGroupItem& model = added.front()->item;
    ZT::DatabaseQuery query(
        connection,
        "WITH device AS MATERIALIZED ("
        "  SELECT coalesce(nullif(id, 0), nextval('admin.user_clone_group_id_seq')) AS id, "
        "  name, comment, nullif(parent, 0) AS parent, flags, serial, place "
        "  FROM unnest(?::bigint[], ?::text[], ?::text[], ?::bigint[], ?::bigint[], ?::text[]) "
        "  WITH ORDINALITY AS d(id, name, comment, parent, flags, serial, place)), "
        "added AS ("
        "  INSERT INTO admin.user_clone_group (id, type, name, comment, parent_id, date_created, "
        "  date_modified, flags, serial_or_mac, state) "
        "  SELECT id, ?, name, comment, parent, ?, ?, flags, serial, ? FROM device) "
        "SELECT place, id FROM device");
    query.bindValues(ZT::idArray(ids), ZT::textArray(names), ZT::textArray(comments),
                     ZT::idArray(parents), ZT::idArray(flags), ZT::textArray(serials), model.type,
                     now, now, ucgStateToDbValue(model.state));
    ids.clear();
    while (query.next()) {
        ids.push_back(query.valueULongLong(1));
        added.at(query.valueULongLong(0) - 1)->item.id = ids.back();
    }
    dbUsersInheritParentAdminPermissions(connection, ids);
}

// Those of an item that was entered without one.
void addMissingSerials(const ZT::DatabaseConnectionPtr& connection, MobileDevices devices)
{
    std::vector<ucgid_t> ids;
    QStringList serials;
    for (const MobileDevice* device : devices) {
        if (!device->hasItem || device->item.serial_or_mac.isEmpty())
            continue;
        ids.push_back(device->item.id);
        serials += device->item.serial_or_mac;
    }
    if (ids.empty())
        return;
    ZT::DatabaseQuery query(connection,
                            "UPDATE admin.user_clone_group i SET serial_or_mac = d.serial "
                            "FROM unnest(?::bigint[], ?::text[]) AS d(id, serial) "
                            "WHERE i.id = d.id AND coalesce(i.serial_or_mac, '') = ''");
    query.bindValues(ZT::idArray(ids), ZT::textArray(serials));
    query.exec();
}

} // namespace

void dbFindDeviceItems(const ZT::DatabaseConnectionPtr& connection, MobileDevices devices)
{
    if (!devices.empty())
        DeviceSearch(connection, devices).run();
}

void dbWriteDeviceItems(ClientContext& context, MobileDevices devices, bool areEnrolled)
{
    const ZT::DatabaseConnectionPtr& connection = context.connection();
    addItems(connection, devices);
    addMissingSerials(connection, devices);
    std::map<ucgid_t, QString> ids;
    for (const MobileDevice* device : devices) {
        if (!device->id.isEmpty())
            ids[device->item.id] = device->id;
    }
    addOrUpdateMobileDevices(connection, ids);
    dbUsersAddOrUpdateMobileUsers(connection, ids, areEnrolled);

    for (MobileDevice* device : devices) {
        device->isWritten = true;
        if (device->hasItem) {
            static LogThrottle throttle;
            throttle.log(kLogWarn,
                         "[%1]: re-adopting existing %2 user_clone_group id=%3 for serial=%4 "
                         "(stale/re-enrolled device); skipping insert to avoid a duplicate-id "
                         "collision",
                         kCreation, kindName(device->item.type), device->item.id,
                         device->item.serial_or_mac);
        }
        PendingClients::Client record = deviceRecord(device->item, device->id, areEnrolled);
        if (device->item.type == ItemType::IosClient && device->id.isEmpty())
            record.iosType = device->platform;
        context.addClient(std::move(record));
    }
}

PendingClients::Client deviceRecord(const DB_UserCloneGroupItem& item, const QString& id,
                                    bool isEnrolled)
{
    using Enrollment = ZTIClient::EnrollmentState;
    const bool isAwaited =
        item.type == ItemType::IosClient && id.isEmpty() && !item.serial_or_mac.isEmpty();
    const QString knownAs = !id.isEmpty()                      ? id
                            : isAwaited                        ? item.serial_or_mac
                            : item.type == ItemType::EmmClient ? item.name
                                                               : QString();
    return inventoryRecord(item, knownAs,
                           isEnrolled  ? Enrollment::Enrolled
                           : isAwaited ? Enrollment::PreEnrolled
                                       : Enrollment::EnrolledAfterModelUpdate);
}
