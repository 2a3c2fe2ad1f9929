// Keeps what the servers have put into a bucket. Any device may ask the bus about its streams and
// name a key as the subject for the answer, which the bus then stores there: devices would encrypt
// no more, or find no packages.
//
// Such an answer can be told from a value. It is replaced by the last value that was seen, unless
// somebody has put a new one meanwhile. Any thread may call, and waits for the bus.
#pragma once

#include "messaging/nats_key_value.h"

#include <QHash>

namespace msg::nats {

class BucketGuard : public KeyValueWriterBase {
public:
    // The keys are one, or a pattern with "*" and ">". Needs no connection yet, and no bucket.
    BucketGuard(const std::shared_ptr<const Connection>& connection, const QString& bucket,
                const QByteArray& keys);

    // What is put here is guarded from the first moment on.
    void put(const QByteArray& key, const QByteArray& value) override;
    void remove(const QByteArray& key) override;

private:
    void check(const QByteArray& key);

    const Bucket m_bucket;
    std::mutex m_mutex; // held while a key is checked or written
    QHash<QByteArray, QByteArray> m_values;
    KeyValueReader m_reader; // last: it calls back
};

} // namespace msg::nats
