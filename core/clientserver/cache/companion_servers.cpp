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
    // First: a token that can't be read at present leaves them theirs, and devices get the same.
    InventoryClient& inventory = InventoryClient::instance();
    ZT::DjangoService& webApplication = ZT::DjangoService::instance();
    inventory.configureFromPreferences(preferences, true);
    AuthRestClient::instance();
    webApplication.pushMdmServerConfiguration(preferences);

    CompanionServers servers;
    const gpb_server::MdmServerConfiguration& mdm = preferences.mdm();
    // Defaults as well: those of the record that devices get are the inventory service's.
    servers.mdm.set_host(mdm.host());
    servers.mdm.set_server_ssl_port(mdm.server_ssl_port());
    servers.mdm.set_shared_secret(webApplication.sharedSecret().toStdString());
    servers.inventory = preferences.inventorysettings();
    servers.inventory.set_shared_secret(inventory.sharedSecret().toStdString());
    m_companionServers.set(std::move(servers));
}

gpb_server::Preferences
ServerDBCache::applyPreferencesFromDatabase(const ZT::DatabaseConnectionPtr& connection)
{
    gpb_server::Preferences preferences = DB_Preferences::getPreferences(connection, true);
    setMDMPreferences(preferences);
    return preferences;
}
