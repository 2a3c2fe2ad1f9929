#include "admindb/settings/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "rest/clients.h"
#include "rest/django_service.h"
#include "rest/inventory_client.h"
#include "runtime/log.h"

void ServerDBCache::setMDMPreferences(const gpb_server::Preferences& preferences)
{
    logMessage(kLogDebug, "[%1] copying prefs and changing MDM/Inventory Client settings",
               Q_FUNC_INFO);
    CompanionServers servers;
    const gpb_server::MdmServerConfiguration& mdm = preferences.mdm();
    // Defaults as well: those of the record that devices get are the inventory service's.
    servers.mdm.set_host(mdm.host());
    servers.mdm.set_server_ssl_port(mdm.server_ssl_port());
    if (mdm.has_shared_secret())
        servers.mdm.set_shared_secret(mdm.shared_secret());

    // The secret may have changed since it was stored; the client has the one that works.
    InventoryClient& inventory = InventoryClient::instance();
    gpb_server::Preferences adapted = preferences;
    adapted.mutable_inventorysettings()->set_shared_secret(inventory.sharedSecret().toStdString());
    servers.inventory = adapted.inventorysettings();
    m_companionServers.set(std::move(servers));

    inventory.configureFromPreferences(adapted, true);
    AuthRestClient::instance();
    ZT::DjangoService::instance().pushMdmServerConfiguration(preferences);
}

gpb_server::Preferences
ServerDBCache::applyPreferencesFromDatabase(const ZT::DatabaseConnectionPtr& connection)
{
    gpb_server::Preferences preferences = DB_Preferences::getPreferences(connection, true);
    setMDMPreferences(preferences);
    return preferences;
}
