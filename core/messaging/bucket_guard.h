// Keeps what the servers have put into a bucket. Any device may ask the bus about its streams and
// name a key as the subject for the answer, which the bus then stores there: devices would encrypt
// no more, or find no packages.
//
// Such an answer can be told from a value. It is replaced by the last value that was seen, or by
// the note that there is none, unless somebody has put a new one meanwhile: under names of its own,
// a device could have as much stored as the disk holds. Any thread may call, and waits for the bus.
#pragma once

#include "messaging/nats_key_value.h"
#include "messaging/stream_watch.h"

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
    void follow(const Session& session, const Message& stored, quint64 number);
    void check(const QByteArray& key); // with the mutex held

    const Bucket m_bucket;
    const QByteArray m_subjects; // what the bus has before each key
    std::mutex m_mutex;          // held while a key is checked or written
    QHash<QByteArray, QByteArray> m_values;
    const StreamWatch m_watch; // last: it calls back
};

} // namespace msg::nats
