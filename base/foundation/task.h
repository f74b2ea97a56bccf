// Tasks for the queues of runqueue.h. By default a task runs once, as soon as possible; override
// the members of QueueAble to delay it, repeat it or drop duplicates.
#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>

#include "safe/clock.h"

class Runnable {
public:
    virtual ~Runnable() = default;
    // Does the work, on the queue's thread. A std::exception that it throws is logged and doesn't
    // stop the queue.
    virtual void run() = 0;
};

namespace zorv {

class QueueAble : public Runnable {
public:
    // The key that names the task in the log and identifies duplicates. It must never change.
    virtual std::string_view getKey() const { return {}; }
    // Whether a queued task with the same key counts as a duplicate when this task is posted.
    virtual bool allowDeDup() const { return false; }
    // Called on the queued task when a duplicate is posted. True drops the new task, false drops
    // the queued task.
    virtual bool keepQueuedDuplicate(Clock::Monotonic /*startOfNewTask*/) const { return false; }

    // The time at which a time queue starts the task: a point in time, despite the name. The
    // default is "at once".
    virtual Clock::Monotonic getDelay() const { return {}; }
    virtual void setDelay(Clock::Monotonic) {}
    // A delay that a time queue adds to the start time at every post, so that many hosts don't ask
    // their servers at the same moment.
    virtual std::chrono::seconds computeRandomDelay() { return {}; }

    // After each run of a periodic task, a time queue calls `reschedule`, which must set the next
    // start time, and posts the task again.
    virtual bool isPeriodic() const { return false; }
    virtual void reschedule() {}

    // The time queue sets the name, and uses it as the thread's tag in the log while the task runs.
    void setName(std::string name) { m_name = std::move(name); }
    const std::string& getName() const { return m_name; }

private:
    std::string m_name;
};

// A task that starts after a random delay of up to `queueable.random.delay.interval`. All tasks of
// a process get the same delay, until that key changes.
class RandomDelayQueueAble : public QueueAble {
public:
    Clock::Monotonic getDelay() const override { return m_start; }
    void setDelay(Clock::Monotonic start) override { m_start = start; }
    std::chrono::seconds computeRandomDelay() override;

private:
    Clock::Monotonic m_start = monotonicNow();
};

// A task that calls a function after `interval`. A periodic event runs again `interval` after the
// end of each run.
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
