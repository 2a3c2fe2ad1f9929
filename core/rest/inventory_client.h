// The inventory service: what the devices have reported about themselves.
#pragma once

#include "rest/django_rest_client.h"

class InventoryClient : public DjangoRestClient {
    Q_OBJECT
public:
    InventoryClient();
    static InventoryClient& instance();

    // `className` is that of the records, without prefix, such as "DesktopClient".
    NetworkReply updateOrCreateClient(const QVariantList& records, const QString& className,
                                      const QString& iosType, bool alreadyLocked) const;
};
