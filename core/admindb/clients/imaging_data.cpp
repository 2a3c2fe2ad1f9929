#include "admindb/clients/imaging_data.h"

#include "admindb/locks.h"
#include "runtime/db/query.h"

ImagingInformationById imagingInventoryData(const ZT::DatabaseConnectionPtr& connection,
                                            const std::vector<ucgid_t>& ids)
{
    ZT::DatabaseQuery query(
        connection,
        fillText("SELECT c.zephtor_id, c.serial_number, "
                 "STRING_AGG(DISTINCT n.mac_address, ',' ORDER BY n.mac_address) AS mac_addresses, "
                 "os.type, d.imaging_mac_address FROM generic_genericdesktopclient d "
                 "JOIN generic_genericclient c ON d.genericclient_ptr_id = c.id "
                 "LEFT JOIN generic_networkinterface n ON c.id = n.client_id "
                 "LEFT JOIN generic_operatingsystem os ON c.operating_system_id = os.id "
                 "WHERE NOT c.deleted_from_admin AND c.zephtor_id %1 "
                 "GROUP BY c.zephtor_id, c.serial_number, os.type, d.imaging_mac_address",
                 ids.empty() ? "IS NOT NULL" : "= ANY(?::bigint[])"));
    if (!ids.empty())
        query.addBindValue(ZT::idArray(ids));

    ImagingInformationById found;
    while (query.next()) {
        ImagingInformation& client = found[query.valueULongLong(0)];
        QStringList addresses;
        if (const QString system = query.valueString(3); system == QLatin1String("WIN"))
            addresses = query.valueString(2).split(u',', Qt::SkipEmptyParts);
        else if (system == QLatin1String("OSX"))
            client.serial = query.valueString(1);
        if (const QString forImaging = query.valueString(4); !forImaging.isEmpty())
            addresses.append(forImaging);
        addresses.removeDuplicates();
        addresses.sort();
        client.macAddresses = addresses;
    }
    return found;
}

std::vector<ucgid_t> dbUpdateSerials(const ZT::DatabaseConnectionPtr& connection,
                                     const std::map<ucgid_t, QString>& serials)
{
    if (serials.empty())
        return {};
    std::vector<ucgid_t> ids;
    QStringList texts;
    for (const auto& [id, serial] : serials) {
        ids.push_back(id);
        texts.append(serial);
    }
    ZT::DatabaseQuery items(connection,
                            "WITH rows AS MATERIALIZED ("
                            "  SELECT i.id, s.serial FROM admin.user_clone_group i "
                            "  JOIN unnest(?::bigint[], ?::text[]) s (id, serial) USING (id) "
                            "  WHERE i.serial_or_mac IS DISTINCT FROM s.serial "
                            "  ORDER BY i.id FOR NO KEY UPDATE OF i) "
                            "UPDATE admin.user_clone_group i SET serial_or_mac = rows.serial "
                            "FROM rows WHERE i.id = rows.id RETURNING i.id");
    items.bindValues(ZT::idArray(ids), ZT::textArray(texts));
    std::vector<qint64> changed;
    while (items.next())
        changed.push_back(items.valueLongLong(0));
    std::ranges::sort(changed);

    lockClientRows(connection, changed);
    ZT::DatabaseQuery clients(connection, "UPDATE admin.user u SET serial_or_mac = i.serial_or_mac "
                                          "FROM admin.user_clone_group i "
                                          "WHERE i.id = u.ucg_id AND u.ucg_id = ANY(?::bigint[])");
    clients.addBindValue(ZT::idArray(changed));
    clients.exec();
    return {changed.begin(), changed.end()};
}
