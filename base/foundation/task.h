// Work for the queues of runqueue.h. A task says what it does and, where that differs from "once,
// at once", when: override what applies.
#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>

#include "safe/clock.h"

class Runnable {
public:
    virtual ~Runnable() = default;
    // Runs on the queue's thread. What it throws is logged and ends only this run.
    virtual void run() = 0;
};

namespace zorv {

class QueueAble : public Runnable {
public:
    // Names the task in the log, and tells equal requests from others. It never changes.
    virtual std::string_view getKey() const { return {}; }
    // Whether this task and a queued one with the same key are one request too many.
    virtual bool allowDeDup() const { return false; }
    // Asked of the queued task then: true drops the new one, false the queued one.
    virtual bool keepQueuedDuplicate(Clock::Monotonic /*startOfNewTask*/) const { return false; }

    // When a time queue starts the task. The default is at once.
    virtual Clock::Monotonic getDelay() const { return {}; }
    virtual void setDelay(Clock::Monotonic) {}
    // Added to the start whenever the task is posted, so that many hosts don't ask at once.
    virtual std::chrono::seconds computeRandomDelay() { return {}; }

    // A periodic task sets its next start in `reschedule`, after each run.
    virtual bool isPeriodic() const { return false; }
    virtual void reschedule() {}

    // Given by the time queue; the thread's tag in the log while the task runs.
    void setName(std::string name) { m_name = std::move(name); }
    const std::string& getName() const { return m_name; }

private:
    std::string m_name;
};

// Starts after a random time up to `queueable.random.delay.interval`. It is drawn once for the
// whole process.
class RandomDelayQueueAble : public QueueAble {
public:
    Clock::Monotonic getDelay() const override { return m_start; }
    void setDelay(Clock::Monotonic start) override { m_start = start; }
    std::chrono::seconds computeRandomDelay() override;

private:
    Clock::Monotonic m_start = monotonicNow();
};

// Calls a function after `interval`; a periodic one again, `interval` after each run's end.
class TimedEvent final : public QueueAble {
public:
    TimedEvent(std::string key, std::chrono::seconds interval, std::function<void()> callback,
               bool deDup, bool periodic)
        : m_key(std::move(key)),
          m_interval(interval),
          m_callback(std::move(callback)),
          m_deDup(deDup),
          m_periodic(periodic) {
        reschedule();
    }

    void run() override { m_callback(); }
    std::string_view getKey() const override { return m_key; }
    bool allowDeDup() const override { return m_deDup; }
    Clock::Monotonic getDelay() const override { return m_start; }
    bool isPeriodic() const override { return m_periodic; }
    void reschedule() override { m_start = monotonicNow() + m_interval; }

private:
    const std::string m_key;
    const std::chrono::seconds m_interval;
    const std::function<void()> m_callback;
    const bool m_deDup;
    const bool m_periodic;
    Clock::Monotonic m_start;
};

}  // namespace zorv
