#include "runtime/log.h"

#include "runtime/paths.h"
#include "runtime/text/control_characters.h"

#include <QDateTime>
#include <QDeadlineTimer>
#include <QDir>
#include <QFileInfo>
#include <QMutexLocker>
#include <QThread>

#include <climits>
#include <cstdio>
#include <cstdlib>

namespace log_detail {
std::atomic<int> enabledLevel{kLogDebug};
}

namespace {

constexpr qint64 kRotationRetryStep = 1024 * 1024;
constexpr int kReopenMs = 1000;
constexpr qsizetype kLongestMessage = 64 << 10; // in characters

std::atomic<int> threshold{kLogDebug};
std::atomic<bool> closed{false};
std::atomic<qint64> sizeLimit{52428800};
std::atomic<int> countLimit{10};
QDeadlineTimer nextOpen; // under the file's mutex
bool echoLines = false;
QByteArray& tag = *new QByteArray; // never destroyed, like the file: threads may log at exit

const char* levelWord(int level)
{
    switch (level) {
    case kLogFatal:
        return "FATAL";
    case kLogWarn:
        return "WARN";
    case kLogInfo:
        return "INFO";
    case kLogDebug:
        return "DEBUG";
    case kLogTrace:
        return "TRACE";
    }
    return "";
}

int roundedLevel(int level)
{
    for (const int known : {kLogTrace, kLogDebug, kLogInfo, kLogWarn, kLogFatal}) {
        if (level >= known)
            return known;
    }
    return 0;
}

// What a peer has sent can be hundreds of megabytes, and all threads that log would wait for them.
QString shortened(const QString& message)
{
    if (message.size() <= kLongestMessage)
        return message;
    return fillText("%1... (%2 characters in all)", message.left(kLongestMessage), message.size());
}

// Peers choose much of what is logged: none of it may look like a line of its own.
QString onIndentedLines(QString message)
{
    while (message.endsWith(QLatin1Char('\n')))
        message.chop(1);
    message.replace(QLatin1Char('\n'), QLatin1String("\n\t"));
    return escapeControlCharacters(message, true);
}

} // namespace

void setLogLevel(int level)
{
    threshold = roundedLevel(level);
    if (!closed)
        log_detail::enabledLevel = threshold.load();
}

int logLevel()
{
    return threshold;
}

void logMessage(int level, const QString& message)
{
    if (isLogLevelEnabled(level))
        logInFull(level, shortened(message));
}

void logInFull(int level, const QString& message)
{
    if (!isLogLevelEnabled(level))
        return;
    const QThread* thread = QThread::currentThread();
    const QByteArray line =
        fillText("%1|%2|%3|%4|%5\n",
                 QDateTime::currentDateTime().toString(QStringLiteral("yyyy-MM-dd h:mm:ss.zzz")),
                 thread ? thread->objectName() : QString(), levelWord(level), tag,
                 onIndentedLines(message))
            .toUtf8();
    // Once a process has a log, its errors go to standard error besides: the service manager shows
    // them to whoever asks why a service is deaf.
    if (echoLines || (level == kLogFatal && !tag.isEmpty())) {
        FILE* const stream = echoLines ? stdout : stderr;
        fwrite(line.constData(), 1, static_cast<size_t>(line.size()), stream);
        fflush(stream);
    }
    LogFile::instance().write(line);
}

void setupLogging(const QString& path, int level, bool echo, const QByteArray& processTag)
{
    tag = processTag;
    echoLines = echo;
    setLogLevel(level);
    if (!path.isEmpty())
        LogFile::instance().open(path);
}

const char* logProcessTag()
{
    return tag.constData();
}

void closeLog()
{
    if (!closed.exchange(true)) {
        log_detail::enabledLevel = INT_MIN;
        LogFile::instance().writeFooterAndClose();
    }
}

void setMaxLogFileSize(qint64 bytes)
{
    if (bytes < 1) {
        logMessage(kLogWarn, "A log file size limit of %1 is not possible, keeping %2", bytes,
                   maxLogFileSize());
        return;
    }
    sizeLimit = bytes;
}

qint64 maxLogFileSize()
{
    return sizeLimit;
}

void setMaxLogFileCount(int count)
{
    if (count < 1) {
        logMessage(kLogWarn, "%1 rotated log files are not possible, keeping %2", count,
                   maxLogFileCount());
        return;
    }
    countLimit = count;
}

int maxLogFileCount()
{
    return countLimit;
}

QString rotatedLogFileName(const QString& basePath, int number)
{
    return fillText("%1.%2", basePath, number);
}

void readLogLevelFile(const QString& path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return;
    const int level = file.readLine().trimmed().toInt();
    // Compared as rounded, or a value such as 50 would be applied again at every poll.
    if (level < kLogInfo || level > kLogTrace || roundedLevel(level) == logLevel())
        return;
    setLogLevel(level);
    logMessage(kLogInfo, "changing log level threshold to: %1", level);
}

void checkLogLevelFile()
{
    readLogLevelFile(serverPaths().logLevelFile);
}

void qtMessageHandler(QtMsgType type, const QMessageLogContext& context, const QString& message)
{
    if (message.contains(
            QLatin1String("qt.network.ssl: Error receiving trust for a CA certificate")))
        return;
    int level = kLogTrace;
    QString text = message;
    switch (type) {
    case QtWarningMsg:
        level = kLogWarn;
        if (QString::fromUtf8(context.category)
                .contains(QLatin1String("psql"), Qt::CaseInsensitive) &&
            message.contains(
                QLatin1String("This version of PostgreSQL is not supported and may not work.")))
            text =
                QStringLiteral("Qt QPSQL warning while connecting to PostgreSQL. This may indicate "
                               "pgbouncer accepted the connection while the actual PostgreSQL db "
                               "connection is unavailable.");
        break;
    case QtDebugMsg:
        level = kLogDebug;
        break;
    case QtCriticalMsg:
    case QtFatalMsg:
        level = kLogFatal;
        break;
    case QtInfoMsg:
        level = kLogInfo;
        break;
    }
    logMessage(level, "Qt: %1", text);
    if (type == QtFatalMsg)
        abort();
}

LogFile& LogFile::instance()
{
    // Never destroyed: threads that are still running at exit may log. The footer is written by an
    // exit routine instead.
    static LogFile* const file = [] {
        std::atexit(closeLog);
        return new LogFile;
    }();
    return *file;
}

bool LogFile::reopen(const QString& path)
{
    setFileName(path);
    const bool opened = QFile::open(QIODevice::WriteOnly | QIODevice::Append);
    m_descriptor = opened ? handle() : -1;
    return opened;
}

void LogFile::open(const QString& path)
{
    QMutexLocker lock(&m_mutex);
    if (path != fileName())
        m_retryRotationAbove = 0; // was the former file's
    if (!path.isEmpty() && !reopen(path)) {
        QDir().mkpath(QFileInfo(path).absolutePath());
        if (!reopen(path))
            fprintf(stderr, "Could not open log file %s\n", path.toLocal8Bit().constData());
    }
    rotateIfNeeded();
    if (closed || !isOpen())
        return;
    // Not through write(): a limit below the header's size would rotate for ever.
    QFile::write("============= HEADER =============\n");
    flush();
}

void LogFile::write(const QByteArray& bytes)
{
    if (closed)
        return;
    QMutexLocker lock(&m_mutex);
    if (!isOpen() && !fileName().isEmpty() && nextOpen.hasExpired()) {
        nextOpen.setRemainingTime(kReopenMs); // the disk may have been full
        open(fileName());
    }
    if (!isOpen())
        return;
    QFile::write(bytes);
    static std::atomic<bool> hasFailed{false};
    // On a full disk the first call may write a part, and only the second one learns why not all.
    if (const bool fails = !flush() && !flush(); hasFailed.exchange(fails) != fails && fails)
        fprintf(stderr, "Could not write log file %s: %s\n", fileName().toLocal8Bit().constData(),
                errorString().toLocal8Bit().constData());
    rotateIfNeeded();
}

void LogFile::rotateIfNeeded()
{
    if (!isOpen() || size() <= maxLogFileSize() || size() <= m_retryRotationAbove)
        return;
    const QString base = fileName();
    const int count = maxLogFileCount();
    // The files move up to the first free number; without one, the oldest goes.
    int last = 1;
    while (last < count && QFile::exists(rotatedLogFileName(base, last)))
        ++last;
    QFile::remove(rotatedLogFileName(base, last));
    for (int i = last; i > 1; --i)
        QFile::rename(rotatedLogFileName(base, i - 1), rotatedLogFileName(base, i));
    m_descriptor = -1;
    const bool moved = rename(rotatedLogFileName(base, 1));
    close();
    // Where the move fails, the file goes on growing and is tried again a little later, not at
    // every line.
    if (!moved)
        m_retryRotationAbove = QFileInfo(base).size() + kRotationRetryStep;
    open(base);
}

void LogFile::writeFooterAndClose()
{
    QMutexLocker lock(&m_mutex);
    if (!isOpen())
        return;
    QFile::write("============= FOOTER =============\n\n");
    m_descriptor = -1;
    close();
}
