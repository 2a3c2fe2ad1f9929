// The inventory service: what the devices have reported about themselves, and how that is described
// (inventory/component_registry.h).
#pragma once

#include "rest/django_rest_client.h"
#include "runtime/try_again.h"

class InventoryClient : public DjangoRestClient {
    Q_OBJECT
public:
    InventoryClient();
    static InventoryClient& instance();

    // `className` is that of the records, without prefix, such as "DesktopClient". A computer's
    // record is made up for at its logon; those of other devices are sent again until the service
    // has answered.
    NetworkReply updateOrCreateClient(const QVariantList& records, const QString& className,
                                      const QString& iosType, bool alreadyLocked) const;

    // Fetches the description of all components, fields and reports anew. Happens by itself
    // whenever the service has come online, and again until it has succeeded. While the service is
    // offline it only takes note. Called on the object's thread.
    Q_INVOKABLE void buildMetadata();

signals:
    void buildMetadataFinished();

private:
    void onServiceAnswered() override;
    // Each puts its answer into place and asks for the next.
    void onComponentsReceived(const NetworkReply& reply);
    void onFieldTypesReceived(const NetworkReply& reply);
    void onReportMetadataReceived(const NetworkReply& reply);
    void onMetadataFailed(const char* what, const NetworkReply& reply);

    bool m_isMetadataWanted = true;
    bool m_isFetchingMetadata = false;
    TryAgain m_metadataRetry{this, [this] { onServiceAnswered(); }};
};
