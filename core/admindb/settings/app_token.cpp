#include "admindb/settings/app_token.h"

#include "rest/django_service.h"
#include "rest/inventory_client.h"
#include "runtime/db/attempt.h"
#include "runtime/db/database_mgr.h"
#include "runtime/log.h"
#include "runtime/paths.h"
#include "transport/crypto/database_key.h"

#include <atomic>

namespace {

// Asked every half minute, and told once.
QByteArray decryptToken(const QByteArray& stored)
{
    static std::atomic<bool> isKnownUnreadable{false};
    try {
        const QByteArray plain = decryptUsingDBEncryptionKeyFile(symmetricKeyFilePath(), stored);
        isKnownUnreadable = false;
        return plain;
    } catch (const std::runtime_error& error) {
        if (!isKnownUnreadable.exchange(true))
            logMessage(kLogWarn, "Cannot decrypt the web application's token: %1", error.what());
        return {};
    }
}

} // namespace

bool getInvSharedSecret(const ZT::DatabaseConnectionPtr& connection, QString& token)
{
    QByteArray stored;
    const bool read = ZT::attempt(
        connection,
        [&] {
            ZT::DatabaseQuery query(connection,
                                    "SELECT token FROM public.ztauth_apptoken t "
                                    "LEFT JOIN public.ztauth_user u ON u.id = t.user_id "
                                    "WHERE u.is_superuser AND t.is_default "
                                    "ORDER BY (u.username = 'ztadmin') DESC, u.id, t.id LIMIT 1");
            if (query.next())
                stored = query.valueByteArray(0);
        },
        "getInvSharedSecret: unable to get default token, reason: %1 ");
    if (!read || stored.isEmpty())
        return read;
    const QByteArray plain = decryptToken(stored);
    if (plain.isEmpty())
        return false;
    token = QString::fromUtf8(plain);
    return true;
}

bool renewOwnToken()
{
    QString token;
    try {
        if (!getInvSharedSecret(ZT::DatabaseMgr::getConnection(), token))
            return false;
    } catch (const ZT::DatabaseMgrException& exception) {
        logMessage(kLogFatal, "[%1] %2", __func__, exception.what());
        return false;
    }
    if (!token.isEmpty()) {
        InventoryClient::instance().setSharedSecret(token);
        ZT::DjangoService::instance().setSharedSecret(token);
    }
    return true;
}
