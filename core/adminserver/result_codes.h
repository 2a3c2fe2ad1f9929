// What an answer's `result` says to a console.
#pragma once

#include <QString>

namespace admin_result {

enum : int {
    kDone = 0,
    kLoggedOn = 1,
    kIllegalRequest = -1,
    kUnknownSession = -2,
    kBusy = -3,
    kPermissionDenied = -4,
    kLockFailed = -6,
    kModelReverted = -7,
    kInvalidCrc = -8,
    kNoDiskSpace = -10,
    kModelUpdateRunning = -12,
    kUnknownAdmin = -101,
    kInvalidMobileAssociation = -104,
    kWrongParameter = -105,
    kItemExists = -106,
    kItemNotFound = -107,
    kFilesetIncomplete = -109,
    kNoSmartGroup = -110,
    kInvalidFilesetContainer = -111,
    kManagedByDeployment = -118,
    kUnexpectedError = -199,
    kDatabaseError = -200,
    kApacheRestartTimedOut = -301,
    kInventoryOffline = -302,
    kInvalidParameter = -1000,
};

} // namespace admin_result

// The translated text of a result code, for people.
QString adminErrorText(int code);
