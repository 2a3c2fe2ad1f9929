// What an answer's `result` says to a console. The data layer refuses with the same codes.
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
    kImagingRefused = -112,
    kManagedByDeployment = -118,
    kSerialExists = -119,
    kNameOfNewClient = -121,      // on another platform, and not yet in the model
    kNameOfEnrolledClient = -122, // on another platform
    kUnexpectedError = -199,
    kDatabaseError = -200,
    kApacheRestartTimedOut = -301,
    kInventoryOffline = -302,
    kRevertRunning = -400,
    kInvalidParameter = -1000,
    kNotApplicable = -1001, // to an item of this kind, or while another one is marked
};

} // namespace admin_result

// The translated text of a result code, for people.
QString adminErrorText(int code);
