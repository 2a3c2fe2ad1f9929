#include "adminserver/handlers/kiosk.h"

#include "admindb/settings/kiosk.h"

using namespace admin_result;

void listAllKioskCategories(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr&)
{
    const gpb_kiosk::KioskCategoryResponse list = loadKioskCategories();
    request.reply.set_result(list.categories().empty() ? kIllegalRequest : kDone);
    request.setReplyMessage(list);
}

void setKioskCategories(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    gpb_kiosk::KioskCategoryResponse list;
    const bool isStored =
        request.parseRequestMessage(list) && storeKioskCategories(connection, list);
    request.reply.set_result(isStored ? kDone : kIllegalRequest);
}
