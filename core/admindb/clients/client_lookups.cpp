#include "admindb/clients/client_lookups.h"

#include "admindb/result_codes.h"
#include "inventory/ZTIAndroidClient.h"
#include "inventory/ZTIDesktopClient.h"
#include "inventory/ZTIIOSClient.h"
#include "inventory/query.h"
#include "runtime/db/query.h"
#include "runtime/names/platforms.h"

#include <QRegularExpression>

namespace {

template <typename... Values>
ZT::DatabaseQuery selectUsers(const ZT::DatabaseConnectionPtr& connection, const char* columns,
                              const QString& condition, const Values&... values)
{
    ZT::DatabaseQuery query(
        connection, fillText("SELECT %1 FROM admin.user WHERE %2 ORDER BY id", columns, condition));
    query.bindValues(values...);
    return query;
}

QStringList textsOf(ZT::DatabaseQuery query)
{
    QStringList texts;
    while (query.next())
        texts += query.valueString(0);
    return texts;
}

TextPairs pairsOf(ZT::DatabaseQuery query)
{
    TextPairs pairs;
    while (query.next())
        pairs.emplaceBack(query.valueString(0), query.valueString(1));
    return pairs;
}

} // namespace

QString dbUserGetUniqueMachineId(const ZT::DatabaseConnectionPtr& connection, const QString& name)
{
    return textsOf(selectUsers(connection, "unique_machine_id", "name = ?", name)).value(0);
}

quint32 dbUserFindByNameAndMachineId(const ZT::DatabaseConnectionPtr& connection,
                                     const QString& name, const QString& machineId,
                                     const QString& serial)
{
    return selectUsers(connection, "id",
                       "name = ? AND new_user_flag = 0 AND coalesce(unique_machine_id, '') = ? "
                       "AND ? IN ('', serial_or_mac)",
                       name, machineId, serial)
        .nextUInt();
}

QStringList dbUserGetSerialByNameAndMachineId(const ZT::DatabaseConnectionPtr& connection,
                                              const QString& name, const QString& machineId)
{
    return textsOf(selectUsers(connection, "serial_or_mac", "name = ? AND unique_machine_id = ?",
                               name, machineId));
}

QStringList dbUserNamesByMachineId(const ZT::DatabaseConnectionPtr& connection,
                                   const QString& machineId)
{
    return textsOf(selectUsers(connection, "name", "unique_machine_id = ?", machineId));
}

TextPairs dbUserGetSerialAndMachineIdByName(const ZT::DatabaseConnectionPtr& connection,
                                            const QString& name)
{
    return pairsOf(selectUsers(connection, "serial_or_mac, unique_machine_id", "name = ?", name));
}

TextPairs dbUserGetNameAndMachineIdBySerial(const ZT::DatabaseConnectionPtr& connection,
                                            const QString& serial)
{
    return pairsOf(selectUsers(connection, "name, unique_machine_id", "serial_or_mac = ?", serial));
}

int dbUserGetPlatformAndNewFlag(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                                quint8 platform)
{
    if (!isDesktopPlatform(platform))
        return 0;
    ZT::DatabaseQuery query = selectUsers(connection, "platform, new_user_flag",
                                          "name = ? AND unique_machine_id <> ''", name);
    while (query.next()) {
        const quint8 other = platformFromColumn(query.valueString(0));
        if (isDesktopPlatform(other) && !isSameDesktopPlatformType(other, platform))
            return query.valueBool(1) ? admin_result::kNameOfNewClient
                                      : admin_result::kNameOfEnrolledClient;
    }
    return 0;
}

quint8 platformFromColumn(const QString& column)
{
    return column.isEmpty() ? 0 : quint8(column.front().toLatin1());
}

quint8 platformFromSerial(const QString& serialOrMac)
{
    static const QRegularExpression kAddress(QRegularExpression::anchoredPattern(
        "([a-fA-F0-9]{2}[:-]){5}[a-fA-F0-9]{2}|([a-fA-F0-9]{4}\\.){2}[a-fA-F0-9]{4}|"
        "([a-fA-F0-9]{2}[:-]){7}[a-fA-F0-9]{2} - ([a-fA-F0-9]{2}[:-]){5}[a-fA-F0-9]{2}"));
    static const QRegularExpression kSerial(QRegularExpression::anchoredPattern("[A-Z0-9]+"));
    if (kAddress.match(serialOrMac).hasMatch())
        return kAnyWindowsPlatform;
    return kSerial.match(serialOrMac).hasMatch() ? kAnyMacPlatform : 0;
}

bool clientClassNames(const QString& className)
{
    static const QStringList kNames{ZTIClient::className(), ZTIDesktopClient::className(),
                                    ZTIIOSClient::className(), ZTIAndroidClient::className()};
    return kNames.contains(className);
}

bool buildClientQuery(const QVariantMap& query)
{
    return clientClassNames(Query::fromVariantMap(query).mainComponent);
}
