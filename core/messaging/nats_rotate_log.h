// Keeps the message bus server's old logs from filling the disk: every night all but the newest go.
#pragma once

#include <QObject>
#include <QTimer>

class NatsRotateLog : public QObject {
public:
    NatsRotateLog();
    static NatsRotateLog& instance(); // lives on the main thread

    void setDirectory(const QString& directory) { m_directory = directory; }
    void start(); // the first clean-up comes at the next local midnight
    void rotate();

private:
    QTimer m_midnight;
    QString m_directory;
};
