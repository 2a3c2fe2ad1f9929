// Notices when the web application's list of Apple devices changes, by a digest that it reads
// regularly. It lives on the main thread, which doesn't wait for the database; any thread may call.
#pragma once

#include "runtime/try_again.h"

#include <QThreadPool>
#include <QTimer>

#include <atomic>
#include <chrono>
#include <optional>

namespace ZT {

class IOSExpressionDataRetrieval : public QObject {
    Q_OBJECT
public:
    static IOSExpressionDataRetrieval& instance();
    explicit IOSExpressionDataRetrieval(
        std::chrono::milliseconds interval = std::chrono::seconds(20));

    // Whether the list has changed since the flag was last cleared.
    bool takeDeviceListChanged(bool clear = true);

signals:
    void newDeviceList();
    // Emit them. It reads nothing until it is started.
    void stopTimerRequested();
    void startTimerRequested(bool immediately);

private:
    void start(bool immediately);
    void read();
    void onRead(const std::optional<QString>& digest);
    void setDeviceList(const QString& digest);

    const std::chrono::milliseconds m_interval;
    QTimer m_timer{this};
    RetryPause m_retryPause;
    bool m_isReading = false;
    QString m_digest;
    std::atomic<bool> m_hasChanged{false};
    QThreadPool m_reader{this}; // the last: it waits for what it runs
};

} // namespace ZT
