#include "adminserver/handlers/preferences.h"

#include "adminserver/answer_blocks.h"
#include "runtime/names/permission_keys.h"

void getPreferences(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    gpb_server::Preferences preferences;
    fillPreferencesAnswer(connection, preferences);
    if (!request.session.mayUse(permission_keys::kGeneralChangePreferences))
        blankPasswords(preferences);
    request.reply.set_result(admin_result::kDone);
    request.setReplyMessage(preferences);
}
