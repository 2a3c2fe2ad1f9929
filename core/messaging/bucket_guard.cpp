/*
 * Watches the keys of a bucket and undoes what the bus itself has stored under them. The watch
 * hands each message to follow(), which lets check() compare the newest one with the remembered
 * values, or replaces an answer under an unknown key by a deletion. put() and remove() change the
 * memory and the bucket under the mutex that follow() holds too, so a check never sees one without
 * the other. Repairs name the sequence they replace, so that they lose against a newer write.
 */
#include "messaging/bucket_guard.h"

#include "messaging/stream_answers.h"
#include "runtime/log_throttle.h"

namespace msg::nats {

namespace {

constexpr char kOperation[] = "KV-Operation"; // of a deletion
constexpr char kByGuard[] = "Zephtor-Guard";  // of one that stands in an answer's place

// What nobody has put, nor deleted. A device that asks for a receipt of its acknowledgement has the
// bus store an empty value.
bool isForeign(const Message& stored)
{
    // The guard's own deletions count as foreign, so they aren't mistaken for somebody's wish to
    // delete and don't make check() forget a value.
    return isWrittenByTheBus(stored) || !stored.header(kByGuard).isNull() ||
           (stored.data.isEmpty() && stored.header(kOperation).isNull());
}

// Nothing waits for the bus here, or a device would be faster.
void replaceByDeletion(const Session& session, const Message& stored, quint64 number)
{
    natsMsg* created = nullptr;
    if (natsMsg_Create(&created, stored.subject.constData(), nullptr, nullptr, 0) != NATS_OK)
        return;
    const NatsMessage deletion(created);
    natsMsgHeader_Set(created, kOperation, "DEL");
    natsMsgHeader_Set(created, kByGuard, "1");
    // The server refuses the message if the subject's last sequence is no longer this one. If 7
    // was the answer and somebody has put a value as 8, the value stays.
    natsMsgHeader_Set(created, "Nats-Expected-Last-Subject-Sequence",
                      QByteArray::number(number).constData());
    natsConnection_PublishMsg(session.connection(), created);
}

} // namespace

// For a bucket "cfg" the stream is "KV_cfg", and the key "a" has the subject "$KV.cfg.a". The
// watch may call follow() as soon as it exists, so the members that follow() uses must be
// initialized before it.
BucketGuard::BucketGuard(const std::shared_ptr<const Connection>& connection, const QString& bucket,
                         const QByteArray& keys)
    : m_bucket(connection, bucket, Bucket::IfMissing::Create),
      m_subjects("$KV." + bucket.toUtf8() + '.'),
      m_watch(connection, "KV_" + bucket.toUtf8(), m_subjects + keys,
              std::bind_front(&BucketGuard::follow, this))
{}

void BucketGuard::put(const QByteArray& key, const QByteArray& value)
{
    const std::lock_guard lock(m_mutex);
    // Remembered before it is sent, so that the value is at hand when its first replacement is
    // noticed.
    m_values.insert(key, value);
    m_bucket.put(key, value);
}

void BucketGuard::remove(const QByteArray& key)
{
    const std::lock_guard lock(m_mutex);
    // Forgotten under the lock, or a check could put the removed value back.
    m_values.remove(key);
    m_bucket.remove(key);
}

void BucketGuard::follow(const Session& session, const Message& stored, quint64 number)
{
    static LogThrottle throttle;
    const QByteArray key = stored.subject.sliced(m_subjects.size());
    const std::lock_guard lock(m_mutex);
    // A known key is checked whatever the message is, and a genuine message is how values put by
    // others become known. check() fetches the newest message, since this one may be outdated by
    // now.
    if (m_values.contains(key) || !isForeign(stored))
        return check(key);
    // Without this, a deletion by the guard would come back through the watch and be answered with
    // another one, endlessly.
    if (!isWrittenByTheBus(stored))
        return; // takes no room
    replaceByDeletion(session, stored, number);
    throttle.log(kLogWarn,
                 "[NATS] A device has had %1 bytes stored as %2; removing them. If there was a "
                 "value, it must be published again",
                 stored.data.size(), key);
}

void BucketGuard::check(const QByteArray& key)
{
    static LogThrottle throttle;
    const Bucket::Open bucket = m_bucket.open();
    const QByteArray name = m_bucket.name().toUtf8();
    natsMsg* found = nullptr;
    if (js_GetLastMsg(&found, bucket.session->jetStream(), ("KV_" + name).constData(),
                      (m_subjects + key).constData(), nullptr, nullptr) != NATS_OK)
        return; // deleted for good, or the next connection brings it again
    const Message stored = Message::fromNatsMsg(found);
    // Somebody's own write is the new truth: a value is remembered, a deletion forgets the key.
    if (!isForeign(stored)) {
        if (stored.header(kOperation).isNull())
            m_values.insert(key, stored.data);
        else
            m_values.remove(key);
        return;
    }
    const auto value = m_values.constFind(key);
    if (value == m_values.constEnd())
        return throttle.log(kLogWarn,
                            "[NATS] A device has had the value of %1 replaced, which isn't known "
                            "here: it must be published again",
                            key);
    // The update holds only if `found` is still the key's latest message. If it isn't, the newer
    // one stays, and the status in the log tells of the failure.
    const natsStatus status =
        kvStore_Update(nullptr, bucket.store.get(), key.constData(), value->constData(),
                       int(value->size()), natsMsg_GetSequence(found));
    throttle.log(kLogWarn, "[NATS] A device has had the value of %1 replaced; putting it back: %2",
                 key, natsText(status));
}

} // namespace msg::nats
