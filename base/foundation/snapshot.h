// A value that many threads read and few change. A reader gets an immutable copy, which stays valid
// for as long as the reader holds the pointer; a change replaces the copy that later readers get.
#pragma once

#include <memory>
#include <mutex>
#include <utility>

namespace zorv {

template <class Value>
class Snapshot final {
public:
    using Pointer = std::shared_ptr<const Value>;

    Snapshot() = default;
    explicit Snapshot(Value value) { set(std::move(value)); }

    // The current value; null when no value is set.
    Pointer get() const {
        const std::lock_guard hold(m_mutex);
        return m_value;
    }

    void set(Value value) { exchange(std::make_shared<const Value>(std::move(value))); }
    void reset() { exchange(nullptr); }

    // Lets `change` edit a copy of the value, which then takes its place. `change` runs under the
    // lock, so it must not wait for anything. Does nothing when there is no value.
    template <class Change>
    void update(Change&& change) {
        const std::lock_guard hold(m_mutex);
        if (!m_value) return;
        auto next = std::make_shared<Value>(*m_value);
        change(*next);
        m_value = std::move(next);
    }

private:
    void exchange(Pointer next) {
        const std::lock_guard hold(m_mutex);
        m_value.swap(next);
    }

    mutable std::mutex m_mutex;
    Pointer m_value;
};

}  // namespace zorv
