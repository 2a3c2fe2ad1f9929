#include "admindb/directories/directory_extract.h"

#include "proto/list_writer.h"
#include "runtime/db/row_stream.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

QByteArray DB_LDAPExtract::getAll(const ZT::DatabaseConnectionPtr& connection)
{
    ListWriter writer;
    ZT::logFailure(
        [&] {
            ZT::DatabaseRowStream rows(
                connection, "SELECT id, server_id, parent_id, original_id, dn, rdn, uid_part, "
                            "pretty_name, type, flags, last_modified_date FROM admin.ldap_extract");
            gpb_server::LDAPExtractResponse list;
            gpb_server::LDAPExtract& entry = *list.add_extract();
            while (rows.next()) {
                entry.Clear();
                entry.set_id(rows.valueUInt(0));
                entry.set_serverid(rows.valueUInt(1));
                entry.set_parentid(rows.valueUInt(2));
                entry.set_originalid(rows.valueUInt(3));
                entry.set_dn(rows.valueStdString(4));
                entry.set_rdn(rows.valueStdString(5));
                entry.set_uidpart(rows.valueStdString(6));
                entry.set_prettyname(rows.valueStdString(7));
                if (const int type = rows.valueInt(8); gpb_server::LDAPExtractType_IsValid(type))
                    entry.set_type(gpb_server::LDAPExtractType(type));
                entry.set_flags(rows.valueUInt(9));
                entry.set_lastmodifieddate(rows.valueUInt(10));
                writer.append(list);
            }
        },
        "DB_LDAPExtract::getAll() error while fetching all records, reason = %1");
    return writer.bytes();
}

std::vector<ZT::LDAPExtractInformation>
DB_LDAPExtract::getAllInformation(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::logFailure(
        [&] {
            ZT::DatabaseRowStream rows(
                connection, "SELECT id, parent_id, flags, type, original_id, dn, uid_part, "
                            "pretty_name, server_id IN (SELECT id FROM admin.ldap_server WHERE "
                            "last_extraction_status > 0) FROM admin.ldap_extract ORDER BY id");
            std::vector<ZT::LDAPExtractInformation> entries;
            while (rows.next())
                entries.push_back({rows.valueUInt(0), rows.valueUInt(1), rows.valueUInt(2),
                                   rows.valueUInt(3), rows.valueUInt(4), rows.valueString(5),
                                   rows.valueString(6), rows.valueString(7), rows.valueBool(8)});
            return entries;
        },
        "DB_LDAPExtract::getAllInformation() error while fetching all records, reason = %1");
}

void DB_LDAPExtract::deleteRowsOfRemovedServers(const ZT::DatabaseConnectionPtr& connection,
                                                const QList<qint64>& keptServerIds, bool mainTable)
{
    if (keptServerIds.isEmpty())
        return;
    const QString kept = ZT::idArray(keptServerIds);
    ZT::DatabaseQuery query(
        connection, mainTable
                        ? "DELETE FROM admin.ldap_extract WHERE server_id <> ALL(?::bigint[]) "
                          "AND EXISTS (SELECT FROM admin.ldap_extract "
                          "WHERE server_id = ANY(?::bigint[]))"
                        : "DELETE FROM admin.ldap_extract_tmp "
                          "WHERE server_id <> ALL(?::bigint[])");
    query.addBindValue(kept);
    if (mainTable)
        query.addBindValue(kept);
    ZT::logFailure([&] { query.exec(); },
                   "DB_LDAPExtract::deleteRowsOfRemovedServers() error, reason = %1");
}

void dbLdapExtractSetFlags(const ZT::DatabaseConnectionPtr& connection)
{
    constexpr quint32 kOrphanSeen = 0x10;
    connection->execute(fillText("UPDATE admin.ldap_extract SET flags = flags | %1 "
                                 "WHERE (flags & %2) <> 0 AND (flags & %1) = 0",
                                 kOrphanSeen, ZT::LDAPExtractInformation::kOrphan));
}
