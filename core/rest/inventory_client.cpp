#include "rest/inventory_client.h"

#include "runtime/singleton.h"
#include "runtime/text.h"

InventoryClient::InventoryClient() : DjangoRestClient("127.0.0.1", 20445, "inv/api/v1") {}

InventoryClient& InventoryClient::instance()
{
    return mainThreadSingleton<InventoryClient>();
}

NetworkReply InventoryClient::updateOrCreateClient(const QVariantList& records,
                                                   const QString& className, const QString& iosType,
                                                   bool alreadyLocked) const
{
    const QString path =
        fillText("client/update_or_create/?model_name=%1&ios_type=%2&already_locked=%3",
                 encodeForUrl(className), encodeForUrl(iosType), int(alreadyLocked));
    return blockingPostJson(path, toRestVariant(records));
}
