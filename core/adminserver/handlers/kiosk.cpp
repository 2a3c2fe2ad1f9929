/*
 * Reads and replaces the kiosk's categories as one whole list.
 */
#include "adminserver/handlers/kiosk.h"

#include "admindb/settings/kiosk.h"
#include "adminserver/handlers/toolkit.h"

using namespace admin_result;

void listAllKioskCategories(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr&)
{
    const gpb_kiosk::KioskCategoryResponse list = loadKioskCategories();
    // An empty list yields kIllegalRequest, but the message is attached all the same.
    request.reply.set_result(list.categories().empty() ? kIllegalRequest : kDone);
    request.setReplyMessage(list);
}

void setKioskCategories(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    // A missing or unreadable payload has to end here, before the stored list is touched.
    const auto list = requiredPayload<gpb_kiosk::KioskCategoryResponse>(request, kIllegalRequest);
    if (!storeKioskCategories(connection, list))
        throw ZT::RequestFailure(kIllegalRequest);
}
