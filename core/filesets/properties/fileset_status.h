// What the status codes say that clients report for their filesets.
#pragma once

#include <QString>

namespace gpb_client {
class FilesetStatus;
}

// Every code that isn't known to be good counts as an error, 0 included. This is not the same as
// the categories Error and Warning.
bool isFilesetErrorStatus(qint32 status);

// Neither unset nor skipped by the client's requirements.
constexpr bool isStatusSetAndNotSkipped(qint32 status)
{
    return status != 0 && status != 210;
}

enum class FilesetStatusCategory {
    Unknown = 0,
    Error = 1,
    Warning = 2,
    Done = 3,
    Inactive = 4,
    InProgress = 5,
    Excluded = 6,
};
FilesetStatusCategory filesetStatusCategory(qint32 status);

// Translated. `installType` (1 through the kiosk, 2 as a dependency) matters to an active fileset.
// `withPercentage` leaves a "%1" in the text of a download, for the caller to fill.
QString filesetStatusText(qint32 status, qint32 installType, bool withPercentage);
// With the progress of a download, where the client has told it.
QString filesetStatusDisplayText(const gpb_client::FilesetStatus& status);
