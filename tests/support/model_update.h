// What the web application does when an administrator updates the model: tools/ztmodel. It works on
// the fixed folders, so only in a test with folders of its own; the message bus is optional.
#pragma once

#include "support/locations.h"

#include <QProcess>

#include <stdexcept>

// The new model number. Throws std::runtime_error with the reason when the update fails.
inline int updateModel()
{
    QProcess process;
    process.start(buildPath("bin/ztmodel"), {"update"});
    if (!process.waitForFinished(90000) || process.exitStatus() != QProcess::NormalExit ||
        process.exitCode() != 0)
        throw std::runtime_error("the model update failed: " +
                                 process.readAllStandardError().toStdString());
    return process.readAllStandardOutput().trimmed().toInt();
}
