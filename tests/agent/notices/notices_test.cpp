#include "agent/notices/autopkg_reader.h"
#include "agent/notices/notification_store.h"
#include "agent/notices/user_notifications.h"

#include "rest/json.h"
#include "runtime/clock.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/process/process_executor.h"
#include "support/captured_log.h"
#include "support/file_steps.h"
#include "support/nats_server.h"
#include "support/wait_for.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <gtest/gtest.h>

#include <thread>

using notifications::UserNotificationManager;

namespace {

const char* const kLate = "2100-01-01T00:00:00Z";

QString titlesFor(const UserNotificationManager& manager, const QString& user = "kim")
{
    QStringList titles;
    for (const notifications::Message& one : manager.notificationsFor(user))
        titles.append(one.message["title"].toString());
    return titles.join(' ');
}

QStringList stored(const QString& path)
{
    QStringList uuids;
    const auto store = UserNotificationStore::open(path);
    for (const auto& entry : store.entries())
        uuids += entry.uuid;
    return uuids;
}

class Notifications : public testing::Test {
protected:
    Notifications() { bus.createStream(nats_streams::kUserNotificationsStream, "notifications"); }

    void send(const QString& title, const QJsonArray& devices, const QString& uuid = {},
              const char* expiry = kLate)
    {
        publish(toJsonBytes(
            {{"title", title}, {"uuid", uuid}, {"device_ids", devices}, {"expires_at", expiry}}));
    }
    void publish(const QByteArray& payload)
    {
        controller->publish({"notifications", payload, nullptr});
    }
    QString path(const QString& name) const { return folder.filePath(name); }

    const CapturedLog log;
    const QTemporaryDir folder;
    NatsServer bus;
    const std::unique_ptr<msg::nats::MessagingController> controller = bus.connect();
};

// A catalogue whose latest version of "tool" is this one.
QByteArray catalogue(const QByteArray& latest)
{
    return R"({"any": {"publisher": "P", "versions": [{"name": "tool", "version": 1, "url": "old"},)"
           R"({"name": "tool", "version": ")" +
           latest + R"(", "url": "new", "latest": true}]}})";
}

QByteArray compressed(const QByteArray& text, bool statesItsSize = true)
{
    return runProcess({"zstd",
                       statesItsSize
                           ? QStringList{"-c", "--stream-size=" + QString::number(text.size())}
                           : QStringList{"-c"},
                       30000, text})
        .output;
}

QByteArray locationOf(const QString& path, const QByteArray& file)
{
    return toJsonBytes(
        {{"path", path},
         {"sha256", QString(QCryptographicHash::hash(file, QCryptographicHash::Sha256).toHex())}});
}

} // namespace

TEST(NotificationStore, HoldsWhatItHasTakenWhereverASaveIsCutOff)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("store");
    const auto save = [&](const char* uuid) {
        auto store = UserNotificationStore::open(path);
        store.insert({}, uuid, QDateTime::fromString(kLate, Qt::ISODate));
        return store.close();
    };
    const QStringList both{"old", "new"};
    atEveryStep(
        [&] {
            QFile::remove(path);
            EXPECT_TRUE(save("old"));
            return QStringList{folder.path()};
        },
        [&] {
            if (save("new")) {
                EXPECT_EQ(stored(path), both);
            }
        },
        [&] {
            if (stored(path) != both) { // then it comes again
                EXPECT_TRUE(save("new"));
            }
            EXPECT_EQ(stored(path), both);
        });
}

TEST_F(Notifications, ReachTheDevicesThatTheyName)
{
    constexpr qint64 kLargeId = (1LL << 53) + 1;
    auto seven = std::make_unique<UserNotificationManager>(*controller, path("7"), 7);
    UserNotificationManager eight(*controller, path("8"), 8);
    int signalled = 0;
    QObject::connect(seven.get(), &UserNotificationManager::messageReceived, [&] { ++signalled; });

    send("first", {5, 7}, "A");
    send("repeated", {7}, "A");
    publish("no JSON");
    send("undated", {7}, "B", "soon");
    send("nameless", {7});
    send("nameless", {7, 8});
    // The manager's thread handles no event meanwhile.
    for (QDeadlineTimer patience(30000);
         titlesFor(*seven) != "first nameless nameless" && !patience.hasExpired();)
        QThread::msleep(10);
    EXPECT_EQ(titlesFor(*seven), "first nameless nameless");
    EXPECT_EQ(signalled, 0);
    EXPECT_TRUE(waitFor([&] { return signalled == 3 && titlesFor(eight) == "nameless"; }));
    EXPECT_FALSE(seven->notificationsFor("kim").value(0).message.contains("device_ids"));

    seven.reset();
    send("meanwhile", {7});
    ASSERT_TRUE(waitFor([&] { return log.count("not in the list of recipients") == 4; })); // by 8
    seven = std::make_unique<UserNotificationManager>(*controller, path("7"), 7);
    EXPECT_TRUE(waitFor([&] { return titlesFor(*seven) == "first nameless nameless meanwhile"; }))
        << titlesFor(*seven).toStdString();

    eight.setClientId(kLargeId);
    send("not for it", {8, kLargeId - 1});
    send("renumbered", {kLargeId});
    EXPECT_TRUE(waitFor([&] { return titlesFor(eight) == "nameless renumbered"; }))
        << titlesFor(eight).toStdString();
}

TEST_F(Notifications, OneThatCantBeSavedIsNotAnnouncedAndComesAgain)
{
    qputenv("ZTCLD_NATS_CONSUMER_ACK_WAIT_MS", "500");
    const auto impatient = bus.connect();
    qunsetenv("ZTCLD_NATS_CONSUMER_ACK_WAIT_MS");
    UserNotificationManager manager(*impatient, path("missing/store"), 7);
    int signalled = 0;
    QObject::connect(&manager, &UserNotificationManager::messageReceived, [&] { ++signalled; });
    send("kept back", {7});
    send("for another", {8});
    ASSERT_TRUE(waitFor([&] {
        return log.count("not in the list of recipients") &&
               log.count("Cannot open file for writing") > 1;
    }));
    QCoreApplication::processEvents();
    EXPECT_EQ(signalled, 0);
    EXPECT_EQ(log.count("Message saved"), 0);

    QDir(folder.path()).mkdir("missing");
    EXPECT_TRUE(waitFor([&] { return signalled == 1; }));
    EXPECT_EQ(titlesFor(manager), "kept back");
}

TEST_F(Notifications, AreShownToEachUserUntilAcknowledgedOrExpired)
{
    QFile file(path("store"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(
        R"({"messages": [{"message_id": 3, "message": {"title": "old"}, "expires_at": "2030-01-01T00:00:00Z"},
                                {"message_id": 1, "message": {"title": "undated"}}]})");
    file.close();
    auto store = UserNotificationStore::open(file.fileName());
    EXPECT_EQ(store.insert({{"title", "new"}}, "N", QDateTime::fromString(kLate, Qt::ISODate)), 4);
    ASSERT_TRUE(store.close());

    UserNotificationManager manager(*controller, file.fileName(), 0);
    int deletions = 0;
    QObject::connect(&manager, &UserNotificationManager::notificationsDeleted,
                     [&] { ++deletions; });
    const qint64 expiry =
        QDateTime::fromString("2030-01-01T00:00:00Z", Qt::ISODate).toSecsSinceEpoch();
    setCurrentTimeOverride(expiry);
    manager.removeExpired();
    for (const qint32 id : {4, 4, 99})
        manager.acknowledge(id, "kim");
    EXPECT_EQ(titlesFor(manager, "kim") + ", " + titlesFor(manager, "Kim"), "old, old new");
    setCurrentTimeOverride(expiry + 1);
    EXPECT_EQ(titlesFor(manager, "Kim"), "new");
    manager.removeExpired();
    setCurrentTimeOverride(0);
    EXPECT_EQ(deletions, 1);
    EXPECT_EQ(
        readFileContents(file.fileName()),
        R"({"messages":[{"acked_users":["kim"],"expires_at":"2100-01-01T00:00:00Z","message":{"title":"new"},)"
        R"("message_id":4,"message_uuid":"N"}],"next_message_id":5})");
}

TEST(Autopkg, TheCatalogueComesFromTheBestSourceThatWorks)
{
    NatsServer bus;
    const auto controller = bus.connect();
    const auto bucket = controller->createKeyValueWriter(nats_bucket::kName);
    QMap<QString, QByteArray> files;
    std::atomic<int> downloads = 0;
    struct Reader : AutopkgReader {
        using AutopkgReader::AutopkgReader;
        qint64 now() const override { return time; }
        qint64 time = 0;
    } reader([&](const QString& path) {
        ++downloads;
        QThread::msleep(50); // long enough for others to come
        return files.contains(path) ? files.value(path) : throw std::runtime_error("not found");
    });
    const auto latest = [&] { return reader.find(*controller, "tool", "1", true).second; };

    EXPECT_EQ(latest(), "");
    bucket->put(nats_bucket::kAutopkgData, catalogue("plain"));
    EXPECT_EQ(latest(), "plain");
    EXPECT_EQ(reader.find(*controller, "tool", "1", false),
              (std::pair<QString, QString>("old", "1")));
    bucket->put(nats_bucket::kAutopkgDataZstd, compressed(catalogue("piped"), false));
    EXPECT_EQ(latest(), "") << "a damaged one doesn't lead on to the plain one";
    bucket->put(nats_bucket::kAutopkgDataZstd, compressed(catalogue("stored")));
    bucket->put(nats_bucket::kAutopkgCatalog, "no record");
    EXPECT_EQ(latest(), "stored");

    const QByteArray file = compressed(catalogue("downloaded"));
    files["first"] = compressed(catalogue("forged"));
    bucket->put(nats_bucket::kAutopkgCatalog, locationOf("first", file));
    EXPECT_EQ(latest(), "stored");
    files["first"] = file;
    reader.time = 3'599'999'999'999;
    EXPECT_EQ(latest(), "stored");
    EXPECT_EQ(downloads, 1);
    ++reader.time;
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&] { EXPECT_EQ(latest(), "downloaded"); });
    }
    EXPECT_EQ(downloads, 2);
    EXPECT_EQ(AutopkgReader().find(*controller, "tool", {}, true).second, "stored");
    AutopkgReader::resetCatalogues();
    EXPECT_EQ(latest(), "downloaded");
    EXPECT_EQ(downloads, 3);

    bucket->put(nats_bucket::kAutopkgCatalog, locationOf("missing", "anything"));
    EXPECT_EQ(latest(), "stored");
    files["next"] = compressed(catalogue("next"));
    bucket->put(nats_bucket::kAutopkgCatalog, locationOf("next", files["next"]));
    EXPECT_EQ(latest(), "next");

    msg::nats::MessagingController unconnected(nullptr);
    EXPECT_EQ(reader.find(unconnected, "tool", {}, true), (std::pair<QString, QString>()));
}
