#include "admindb/result_codes.h"

#include "runtime/text.h"

#include <QCoreApplication>

namespace {

struct ResultText {
    int code;
    const char* text;
};

constexpr ResultText kTexts[] = {
    {admin_result::kIllegalRequest, "Illegal admin request."},
    {admin_result::kUnknownSession, "Unknown admin session"},
    {admin_result::kBusy, "Admin busy: action already in progress."},
    {admin_result::kPermissionDenied, "Permission denied."},
    {admin_result::kLockFailed, "Lock or unlock command failed."},
    {admin_result::kModelReverted, "Revert model occurred."},
    {admin_result::kInvalidCrc, "Invalid CRC."},
    {admin_result::kNoDiskSpace, "Not enough disk space."},
    {admin_result::kModelUpdateRunning, "Model update running."},
    {admin_result::kUnknownAdmin, "Unknown admin."},
    {admin_result::kInvalidMobileAssociation, "Invalid mobile association."},
    {admin_result::kWrongParameter, "One of the parameters of the request is wrong."},
    {admin_result::kItemExists, "The same item (or an item with the same name) already exists."},
    {admin_result::kItemNotFound, "Item not found."},
    {admin_result::kFilesetIncomplete, "Fileset is not complete."},
    {admin_result::kNoSmartGroup, "The group is not a smart group."},
    {admin_result::kInvalidFilesetContainer, "Invalid Fileset container"},
    {admin_result::kManagedByDeployment, "The smart group cannot be deleted/modified because is "
                                         "managed by a deployment."},
    {admin_result::kDatabaseError, "Database Exception occurred."},
    {admin_result::kApacheRestartTimedOut, "Restarting apache timed out."},
    {admin_result::kInventoryOffline, "Inventory server seems to be offline."},
    {admin_result::kInvalidParameter, "One of the parameters is invalid."},
};

QString translate(const char* text)
{
    return QCoreApplication::translate("AdminError", text);
}

} // namespace

QString adminErrorText(int code)
{
    for (const ResultText& row : kTexts) {
        if (row.code == code)
            return translate(row.text);
    }
    return fillText(translate("Internal error (%1)."), code);
}
