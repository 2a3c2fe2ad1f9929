#include "messaging/bucket_guard.h"

#include "messaging/stream_answers.h"
#include "runtime/log_throttle.h"

namespace msg::nats {

BucketGuard::BucketGuard(const std::shared_ptr<const Connection>& connection, const QString& bucket,
                         const QByteArray& keys)
    : m_bucket(connection, bucket, Bucket::IfMissing::Create), m_reader(connection, bucket)
{
    m_reader.watch(keys, [this](const QByteArray& key, const QByteArray&) { check(key); });
}

void BucketGuard::put(const QByteArray& key, const QByteArray& value)
{
    const std::lock_guard lock(m_mutex);
    m_values.insert(key, value);
    m_bucket.put(key, value);
}

void BucketGuard::remove(const QByteArray& key)
{
    const std::lock_guard lock(m_mutex);
    m_values.remove(key);
    m_bucket.remove(key);
}

void BucketGuard::check(const QByteArray& key)
{
    static LogThrottle throttle;
    const std::lock_guard lock(m_mutex);
    const Bucket::Open bucket = m_bucket.open();
    const QByteArray name = m_bucket.name().toUtf8();
    natsMsg* found = nullptr;
    if (js_GetLastMsg(&found, bucket.session->jetStream(), ("KV_" + name).constData(),
                      ("$KV." + name + '.' + key).constData(), nullptr, nullptr) != NATS_OK)
        return; // deleted for good, or the next connection brings it again
    const Message stored = Message::fromNatsMsg(found);
    const bool isDeletion = !stored.header("KV-Operation").isNull();
    // A device that asks for a receipt of its acknowledgement has the bus store an empty value.
    if (!isWrittenByTheBus(stored) && (isDeletion || !stored.data.isEmpty())) {
        if (isDeletion)
            m_values.remove(key);
        else
            m_values.insert(key, stored.data);
        return;
    }
    const auto value = m_values.constFind(key);
    if (value == m_values.constEnd())
        return throttle.log(kLogWarn,
                            "[NATS] A device has had the value of %1 replaced, which isn't known "
                            "here: it must be published again",
                            key);
    const natsStatus status =
        kvStore_Update(nullptr, bucket.store.get(), key.constData(), value->constData(),
                       int(value->size()), natsMsg_GetSequence(found));
    throttle.log(kLogWarn, "[NATS] A device has had the value of %1 replaced; putting it back: %2",
                 key, natsText(status));
}

} // namespace msg::nats
