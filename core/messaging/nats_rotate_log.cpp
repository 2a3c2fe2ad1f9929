/*
 * Deletes old NATS logs at each local midnight: start() arms a single-shot timer, whose handler
 * arms it for the next night and then calls rotate().
 */
#include "messaging/nats_rotate_log.h"

#include "runtime/log.h"
#include "runtime/singleton.h"

#include <QDateTime>
#include <QDir>

namespace {

constexpr int kKept = 9;

// Not every file system knows when a file was made.
QDateTime birth(const QFileInfo& file)
{
    const QDateTime time = file.birthTime();
    return time.isValid() ? time : file.lastModified();
}

} // namespace

NatsRotateLog::NatsRotateLog() : m_midnight(this)
{
    m_midnight.setSingleShot(true);
    m_midnight.setTimerType(Qt::VeryCoarseTimer); // to the second; the usual type is up to 5% late
    connect(&m_midnight, &QTimer::timeout, this, [this] {
        start();
        rotate();
    });
}

NatsRotateLog& NatsRotateLog::instance()
{
    return mainThreadSingleton<NatsRotateLog>();
}

void NatsRotateLog::start()
{
    const QDateTime now = QDateTime::currentDateTime();
    // Computed anew each night, as a day can have 23 or 25 hours. At 22:30 it is usually 5,400,000
    // ms, and even 25 hours fit an int.
    m_midnight.start(int(now.msecsTo(now.date().addDays(1).startOfDay())));
}

void NatsRotateLog::rotate()
{
    QFileInfoList files = QDir(m_directory)
                              .entryInfoList({"nats-server.log.*", "nats-booster.log.*"},
                                             QDir::Files | QDir::NoSymLinks);
    std::stable_sort(files.begin(), files.end(),
                     [](const QFileInfo& a, const QFileInfo& b) { return birth(a) > birth(b); });
    logMessage(kLogDebug, "Rotating old nats logs.");
    // Both kinds of log are counted together, newest first: of 12 files those at 9, 10 and 11 go.
    // One that can't be removed comes up again the next night.
    for (qsizetype i = kKept; i < files.size(); ++i)
        QFile::remove(files[i].absoluteFilePath());
}
