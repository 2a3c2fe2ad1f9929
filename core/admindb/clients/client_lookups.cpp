/*
 * Derives what a name, platform column, serial or class name tells about a client; only the check
 * for a name that is in use on another platform asks the database.
 */
#include "admindb/clients/client_lookups.h"

#include "admindb/clients/serials.h"
#include "admindb/result_codes.h"
#include "inventory/ZTIAndroidClient.h"
#include "inventory/ZTIDesktopClient.h"
#include "inventory/ZTIIOSClient.h"
#include "inventory/query.h"
#include "runtime/db/query.h"
#include "runtime/names/platforms.h"

#include <QRegularExpression>

int dbUserGetPlatformAndNewFlag(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                                quint8 platform)
{
    if (!isDesktopPlatform(platform))
        return 0;
    ZT::DatabaseQuery query(connection, "SELECT platform, new_user_flag FROM admin.user "
                                        "WHERE name = ? AND unique_machine_id <> '' "
                                        "AND coalesce(ucg_id, 0) = 0 ORDER BY id");
    query.addBindValue(name);
    // The rows come by ascending id, so with several matches the lowest row id decides which of
    // the two codes is returned.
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
    // Only the first character counts, and one outside Latin-1 becomes 0.
    return column.isEmpty() ? 0 : quint8(column.front().toLatin1());
}

quint8 platformFromSerial(const QString& serialOrMac)
{
    static const QRegularExpression kSerial(QRegularExpression::anchoredPattern("[A-Z0-9]+"));
    // The MAC test has to come first, since an address written without separators could fit the
    // serial pattern too. "C02AB1" is no MAC but fits the pattern, so it counts as a Mac's;
    // "lab-1" fits neither and gives 0.
    if (isMacAddress(serialOrMac))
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
