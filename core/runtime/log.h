// The process-wide log: one threshold, one rotating file, one line a message.
//
//     logMessage(kLogInfo, "ztxserver log level is: %1", logLevel());
//
// A level that is off costs one comparison; nothing is formatted before the test. Guard a call
// whose arguments are costly to compute with isLogLevelEnabled. Any thread may log.
#pragma once

#include "runtime/text.h"

#include <QFile>
#include <QRecursiveMutex>

#include <atomic>

constexpr int kLogFatal = 5; // errors
constexpr int kLogWarn = 7;
constexpr int kLogInfo = 10;
constexpr int kLogDebug = 99;
constexpr int kLogTrace = 101;

namespace log_detail {
// The threshold, or less than every level once the log has been closed.
extern std::atomic<int> enabledLevel;
} // namespace log_detail

// Rounds down to one of 0 (nothing is logged), 5, 7, 10, 99, 101.
void setLogLevel(int level);
int logLevel();
inline bool isLogLevelEnabled(int level)
{
    return log_detail::enabledLevel.load(std::memory_order_relaxed) >= level;
}

void logMessage(int level, const QString& message);

template <typename... Values>
void logMessage(int level, const char* pattern, const Values&... values)
{
    if (!isLogLevelEnabled(level))
        return;
    if constexpr (sizeof...(Values) == 0)
        logMessage(level, QString::fromUtf8(pattern));
    else
        logMessage(level, fillText(pattern, values...));
}

// Past the cut that keeps what peers send from filling the log: for commands that print something.
void logInFull(int level, const QString& message);

// Called once a process, right after its paths are known. An empty path opens no file; `echo` also
// writes each line to standard output; `processTag` is the fourth field of every line.
void setupLogging(const QString& path, int level, bool echo, const QByteArray& processTag);

const char* logProcessTag(); // valid for the life of the process

// Writes the footer and ends all logging. Runs by itself at process exit.
void closeLog();

// The file rotates when it is larger than the size limit; `count` older files stay beside it.
// A size or count below 1 is refused and leaves the value as it was.
void setMaxLogFileSize(qint64 bytes);
qint64 maxLogFileSize();
void setMaxLogFileCount(int count);
int maxLogFileCount();
QString rotatedLogFileName(const QString& basePath, int number);

// Applies the level that the first line of the file names, when it is one from 10 to 101. The level
// can therefore be raised and lowered in a running server, but errors can't be silenced.
void readLogLevelFile(const QString& path);
void checkLogLevelFile();

// Routes Qt's own messages into the log; a fatal one ends the process.
void qtMessageHandler(QtMsgType type, const QMessageLogContext& context, const QString& message);

class LogFile : public QFile {
public:
    static LogFile& instance();

    void open(const QString& path);
    void write(const QByteArray& bytes);
    void rotateIfNeeded();
    void writeFooterAndClose();

    // For the crash handler, which may not wait for the mutex; -1 without an open file.
    int descriptor() const { return m_descriptor.load(std::memory_order_relaxed); }

private:
    LogFile() = default;
    bool reopen(const QString& path);

    QRecursiveMutex m_mutex;
    std::atomic<int> m_descriptor{-1};
    qint64 m_retryRotationAbove = 0; // set after a failed rotation
};
