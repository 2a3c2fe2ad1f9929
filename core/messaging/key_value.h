// Small shared state between the programs, in a key/value bucket on the message bus. Readers and
// writers outlive connections: they open the bucket on whatever connection is current. Any thread
// may call. Failures throw std::logic_error.
#pragma once

#include <QByteArray>
#include <QDateTime>

#include <functional>

namespace msg {

struct KeyValueEntry {
    QByteArray value;
    QDateTime created; // UTC
};

class KeyValueWriterBase {
public:
    virtual ~KeyValueWriterBase() = default;
    virtual void put(const QByteArray& key, const QByteArray& value) = 0;
    virtual void remove(const QByteArray& key) = 0; // a missing key is no failure
};

class KeyValueReaderBase {
public:
    virtual ~KeyValueReaderBase() = default;
    // A missing key throws std::out_of_range.
    virtual KeyValueEntry get(const QByteArray& key) = 0;

    // Calls back with the present value and then with every change, on a thread of its own; a
    // deleted key has an empty value. Ends with the reader, whose end waits for a callback in
    // progress.
    using Changed = std::function<void(const QByteArray& key, const QByteArray& value)>;
    virtual void watch(const QByteArray& key, Changed changed) = 0;
};

} // namespace msg
