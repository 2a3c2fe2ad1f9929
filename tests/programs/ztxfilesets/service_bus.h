// The fileset service as the others on the message bus see it.
#pragma once

#include "messaging/messaging_controller.h"
#include "runtime/names/nats_subjects.h"
#include "support/wait_for.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <gtest/gtest.h>

inline const QByteArray kSucceeded = R"({"status": "0"})";
inline const QByteArray kFailed = R"({"status": "-1"})";

// Spells the record byte for byte as recordBecomes() compares it: progress(4, 0) gives
// {"retryCount":0,"status":4}. The status comes first among the parameters but second in the text.
inline QByteArray progress(int status, int retryCount)
{
    return QString(R"({"retryCount":%1,"status":%2})").arg(retryCount).arg(status).toUtf8();
}

class ServiceBus : public QObject {
public:
    ServiceBus()
    {
        msg::nats::subscribe(m_bus, {{}, {}, nats_subjects::kServerHttpsFilesetsFinished}, this,
                             [this](const msg::Message& message) { finished += message.data; });
        msg::nats::loadNatsConfiguration(m_bus, "test");
        EXPECT_TRUE(waitFor([&] { return m_bus.isConnected(); }));
        m_writer = m_bus.createKeyValueWriter(nats_bucket::kName);
    }
    // ~QObject would delete the children only after the members, m_bus among them, are gone, so
    // they are deleted here while the bus still exists. The list is copied because each deletion
    // changes children().
    ~ServiceBus() override { qDeleteAll(QObjectList(children())); }

    void announce(const char* subject) { m_bus.publish({subject, {}, nullptr}); }
    void announceModelUpdate() { announce(nats_subjects::kServerUpdateModelFinishedFilesetsBuild); }
    void setRecord(const QByteArray& json)
    {
        m_writer->put(nats_bucket::kFilesetsSyncProgress, json);
    }
    QByteArray record()
    try {
        return m_reader->get(nats_bucket::kFilesetsSyncProgress).value;
    } catch (const std::logic_error&) { // there is none, or the bus isn't back yet
        return {};
    }
    bool recordBecomes(int status, int retryCount)
    {
        return waitFor([&] { return record() == progress(status, retryCount); }, 60'000);
    }
    bool hears(const QByteArrayList& all)
    {
        // Waits for the number of messages and then compares them in order, so a wrong or surplus
        // one fails at once instead of after a minute. Messages pile up in `finished` until a test
        // clears it.
        return waitFor([&] { return finished.size() >= all.size(); }, 60'000) && finished == all;
    }

    QByteArrayList finished;

private:
    msg::nats::MessagingController m_bus{nullptr};
    const std::unique_ptr<msg::KeyValueReaderBase> m_reader =
        m_bus.createKeyValueReader(nats_bucket::kName);
    std::unique_ptr<msg::KeyValueWriterBase> m_writer;
};
