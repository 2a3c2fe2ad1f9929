// What this process logs from now on, down to DEBUG.
#pragma once

#include "runtime/host/files.h"
#include "runtime/log.h"

#include <QTemporaryDir>

class CapturedLog {
public:
    CapturedLog() { setupLogging(m_folder.filePath("test.log"), kLogDebug, false, "TEST"); }

    QByteArray text() const { return readFileContents(m_folder.filePath("test.log")); }
    qsizetype count(const QByteArray& words) const { return text().count(words); }

private:
    const QTemporaryDir m_folder;
};
