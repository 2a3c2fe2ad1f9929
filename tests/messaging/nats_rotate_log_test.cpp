#include "messaging/nats_rotate_log.h"

#include <QDir>
#include <QTemporaryDir>
#include <QThread>

#include <gtest/gtest.h>

TEST(NatsRotateLog, KeepsTheNineNewestOfBothKinds)
{
    const QTemporaryDir folder;
    const auto create = [&](const QString& name) {
        QFile(folder.filePath(name)).open(QIODevice::WriteOnly);
        QThread::msleep(5); // what a file system tells apart
    };
    create("nats-server.log"); // in use
    create("other.log.1");
    QStringList expected{"nats-server.log", "other.log.1"};
    for (int i = 0; i < 12; ++i) {
        const QString name = QString(i % 2 ? "nats-server.log.%1" : "nats-booster.log.%1").arg(i);
        create(name);
        if (i >= 3)
            expected.append(name);
    }
    NatsRotateLog log;
    log.setDirectory(folder.path());
    log.rotate();
    QStringList left = QDir(folder.path()).entryList(QDir::Files);
    left.sort();
    expected.sort();
    EXPECT_EQ(left, expected);
}
