// A value that readers hold on to while a writer replaces it whole.
//
// get() never returns null and never waits for more than a pointer's copy. What a reader got stays
// as it is until the reader lets go of it.
#pragma once

#include <memory>
#include <mutex>
#include <utility>

template <typename Value>
class Snapshot {
public:
    Snapshot() = default;
    explicit Snapshot(Value value) : m_value(std::make_shared<const Value>(std::move(value))) {}

    std::shared_ptr<const Value> get() const
    {
        const std::lock_guard lock(m_mutex);
        return m_value;
    }

    void set(Value value)
    {
        auto next = std::make_shared<const Value>(std::move(value));
        const std::lock_guard lock(m_mutex);
        m_value.swap(next); // the old value goes after the lock
    }

private:
    mutable std::mutex m_mutex;
    std::shared_ptr<const Value> m_value = std::make_shared<const Value>();
};
