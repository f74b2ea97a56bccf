// Queues of tasks, each served by one thread that calls `run`. Any thread may post.
#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>

#include "base/foundation/task.h"
#include "safe/deadline.h"

class Thread;

namespace zorv {

using TaskPtr = std::shared_ptr<QueueAble>;

// Runs its tasks in the order in which they were posted.
class RunQueue {
public:
    // A quiet queue logs nothing about its tasks. The log's own queue must be quiet, or writing a
    // line would cause more lines.
    enum class Noise { normal, quiet };

    // `maximum` limits the number of queued tasks; 0 means no limit. From half of it on every post
    // is slowed down, and a post to a full queue waits up to 49.5 s for room.
    explicit RunQueue(std::string name, unsigned maximum = 0, Noise noise = Noise::normal);
    virtual ~RunQueue() = default;
    RunQueue(const RunQueue&) = delete;
    RunQueue& operator=(const RunQueue&) = delete;

    // Queues a task. Throws EndOfFileException when the queue is shutting down, and
    // BufferFullException when it stays full (a quiet queue throws std::out_of_range instead).
    virtual void post(TaskPtr task);

    // Runs tasks until `interrupt` is called, and then throws QueueInterrupted.
    void run() { runQueue(Deadline::never()); }
    // Runs tasks until the deadline, or until `interrupt`. A run queue continues past the deadline
    // until it is empty. A time queue checks the deadline after each task, so it runs at most one
    // task when the deadline has passed already.
    void runQueue(Deadline deadline);
    void interrupt();

    // Refuses further posts, interrupts and joins the thread `consumer`, and then runs the
    // remaining tasks on the calling thread (in a time queue, at most one task that is due).
    void shutdown(Thread& consumer);
    bool isShuttingDown() const;

    bool isEmpty() const;
    // Drops the task posted last.
    void removeLast();
    const std::string& name() const { return m_name; }

protected:
    // Queues the task to run at `start` + `randomDelay`, unless a queued duplicate is kept in its
    // place.
    void enqueue(TaskPtr task, Clock::Monotonic start, std::chrono::seconds randomDelay = {});
    virtual void execute(const TaskPtr& task);
    virtual bool finishesBacklog() const { return true; }

private:
    struct Entry {
        TaskPtr task;
        std::string key;
    };
    using Tasks = std::multimap<Clock::Monotonic, Entry>;

    Tasks::iterator findEqual(std::string_view key);
    TaskPtr take(Tasks::iterator entry);
    void waitForRoom(std::unique_lock<std::mutex>& held);
    bool isLimited() const { return m_maximum != 0; }

    const std::string m_name;
    const size_t m_maximum;
    const bool m_quiet;

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    // Ordered by start time; tasks with the same start time are in the order of their posts.
    Tasks m_tasks;
    std::multimap<std::string_view, Tasks::iterator> m_byKey;
    std::thread::id m_consumer;
    bool m_interrupted = false;
    bool m_shuttingDown = false;
    bool m_throttled = false;
    // The time until which producers wait for room. It is set when a producer finds the queue full,
    // and cleared when the consumer comes back for a task.
    std::optional<Deadline> m_backOff;
};

// Runs each task at its start time, and posts periodic tasks again after each run.
class TimeQueue final : public RunQueue {
public:
    explicit TimeQueue(std::string name) : RunQueue(std::move(name)) {}
    void post(TaskPtr task) override;

private:
    void execute(const TaskPtr& task) override;
    bool finishesBacklog() const override { return false; }
};

// Look up one of the process's queues by name. The result is null when there is no such queue,
// unless `create` is set; the caller that creates a queue must provide the thread that runs it.
// `getRunQueue` also finds time queues, but `getTimeQueue` finds no plain run queue.
std::shared_ptr<RunQueue> getRunQueue(std::string_view name, bool create = false,
                                      unsigned maximum = 0);
std::shared_ptr<TimeQueue> getTimeQueue(std::string_view name, bool create = false);
// Removes the named queue and shuts it down. `consumer` is the thread that runs it.
void delRunQueue(std::string_view name, Thread& consumer);

// Has the time queue `queue` call `callback` after `delay`, and with `periodic` again `delay` after
// each run. With `deDup` the event replaces a queued event of the same key. Returns false when
// there is no such queue or it is shutting down.
bool postEvent(std::string key, std::chrono::seconds delay, std::function<void()> callback,
               bool deDup, bool periodic, std::string_view queue);

}  // namespace zorv
