// What the status codes say that clients report for their filesets.
#pragma once

#include <QtGlobal>

// Every code that isn't known to be good counts as an error, 0 included.
bool isFilesetErrorStatus(qint32 status);

// Neither unset nor skipped by the client's requirements.
constexpr bool isStatusSetAndNotSkipped(qint32 status)
{
    return status != 0 && status != 210;
}
