#pragma once

#include "messaging/connection.h"
#include "messaging/key_value.h"

#include <list>

namespace msg::nats {

// The bucket on the current connection. Opened for each use: whoever keeps it open keeps a
// connection that has been replaced.
class Bucket {
public:
    enum class IfMissing { Create, Fail };

    Bucket(std::shared_ptr<const Connection> connection, const QString& name, IfMissing ifMissing)
        : m_connection(std::move(connection)), m_name(name), m_ifMissing(ifMissing)
    {}

    struct Open {
        SessionPtr session; // the store needs its connection
        std::shared_ptr<kvStore> store;
    };
    // These throw std::logic_error.
    Open open() const;
    void put(const QByteArray& key, const QByteArray& value) const;
    void remove(const QByteArray& key) const; // a missing key is no failure
    SessionPtr session() const { return m_connection->session(); }
    const QString& name() const { return m_name; }

private:
    const std::shared_ptr<const Connection> m_connection;
    const QString m_name;
    const IfMissing m_ifMissing;
};

class KeyValueWriter : public KeyValueWriterBase {
public:
    // Throws when the bucket can be neither opened nor created.
    KeyValueWriter(std::shared_ptr<const Connection> connection, const QString& bucket);
    void put(const QByteArray& key, const QByteArray& value) override { m_bucket.put(key, value); }
    void remove(const QByteArray& key) override { m_bucket.remove(key); }

private:
    Bucket m_bucket;
};

class KeyValueReader : public KeyValueReaderBase {
public:
    KeyValueReader(std::shared_ptr<const Connection> connection, const QString& bucket);
    ~KeyValueReader() override;
    KeyValueEntry get(const QByteArray& key) override;
    void watch(const QByteArray& key, Changed changed) override;

private:
    struct Problem; // as last logged

    void runWatch(const QByteArray& key, const Changed& changed);
    void followOnce(const QByteArray& key, const Changed& changed, Problem& problem);
    bool pause(std::chrono::milliseconds duration);

    Bucket m_bucket;
    std::mutex m_mutex;
    std::condition_variable m_wake;
    bool m_stop = false;
    std::list<std::thread> m_watches;
};

} // namespace msg::nats
