/*
 * Makes an object on a worker thread, has it moved to the main thread and finds the one line about
 * it in the log.
 */
#include "runtime/singleton.h"

#include "runtime/log.h"

#include <QCoreApplication>
#include <QTemporaryDir>
#include <QThread>

#include <gtest/gtest.h>

#include <thread>

namespace {

class Service : public QObject {};

TEST(Singleton, ObjectMadeOnAWorkerMovesToTheMainThread)
{
    const QTemporaryDir folder;
    const QString logPath = folder.filePath("test.log");
    setupLogging(logPath, kLogWarn, false, "test");

    std::unique_ptr<Service> service;
    std::thread([&service] {
        QThread::currentThread()->setObjectName("worker");
        service = std::make_unique<Service>();
        // Qt lets an object be pushed to another thread only from the one it lives in, so the
        // worker has to make this call.
        moveSingletonToMainThread(service.get());
    }).join();

    EXPECT_EQ(service->thread(), QCoreApplication::instance()->thread());
    moveSingletonToMainThread(service.get()); // already there: no second line

    QFile log(logPath);
    ASSERT_TRUE(log.open(QIODevice::ReadOnly));
    EXPECT_EQ(log.readAll().count("Service singleton from QThread:worker to the main thread"), 1);
}

} // namespace
