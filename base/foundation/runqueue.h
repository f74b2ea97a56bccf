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

// First in, first out.
class RunQueue {
public:
    // The log's own queue is quiet: its errors must not write to the log.
    enum class Noise { normal, quiet };

    // Above half of `maximum` tasks posting slows down, at `maximum` it fails; 0 is no limit.
    explicit RunQueue(std::string name, unsigned maximum = 0, Noise noise = Noise::normal);
    virtual ~RunQueue() = default;
    RunQueue(const RunQueue&) = delete;
    RunQueue& operator=(const RunQueue&) = delete;

    // Throws EndOfFileException when the queue shuts down and BufferFullException when it stays
    // full, a quiet queue std::out_of_range instead.
    virtual void post(TaskPtr task);

    // Serves the queue until `interrupt`, which ends it with QueueInterrupted.
    void run() { runQueue(Deadline::never()); }
    // Serves the queue until the deadline. A run queue goes on beyond it until it is empty. A time
    // queue looks at the deadline after each task, so with one that has passed it runs one task.
    void runQueue(Deadline deadline);
    void interrupt();

    // Takes no more posts, ends the consumer, and calls `runQueue` with a deadline that has passed.
    void shutdown(Thread& consumer);
    bool isShuttingDown() const;

    bool isEmpty() const;
    // Drops the task posted last.
    void removeLast();
    const std::string& name() const { return m_name; }

protected:
    // Queues the task for `start`, later by `randomDelay`, unless an equal one is kept.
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
    // By start, equal ones in the order of their posts.
    Tasks m_tasks;
    std::multimap<std::string_view, Tasks::iterator> m_byKey;
    std::thread::id m_consumer;
    bool m_interrupted = false;
    bool m_shuttingDown = false;
    bool m_throttled = false;
    // Set when the queue was found full and the consumer has not been back since: until then
    // producers wait for it.
    std::optional<Deadline> m_backOff;
};

// Runs each task at its time, and periodic ones again.
class TimeQueue final : public RunQueue {
public:
    explicit TimeQueue(std::string name) : RunQueue(std::move(name)) {}
    void post(TaskPtr task) override;

private:
    void execute(const TaskPtr& task) override;
    bool finishesBacklog() const override { return false; }
};

// The process's queues by name. Null when there is none, unless `create` is set; who creates a
// queue serves it. A time queue is a run queue too, but not the other way round.
std::shared_ptr<RunQueue> getRunQueue(std::string_view name, bool create = false,
                                      unsigned maximum = 0);
std::shared_ptr<TimeQueue> getTimeQueue(std::string_view name, bool create = false);
// Shuts the queue down; `consumer` is the thread that serves it.
void delRunQueue(std::string_view name, Thread& consumer);

// Calls `callback` on a time queue in `delay` seconds, a periodic event again and again. With
// `deDup` it replaces a queued event of that key. False when there is no such queue.
bool postEvent(std::string key, std::chrono::seconds delay, std::function<void()> callback,
               bool deDup, bool periodic, std::string_view queue);

}  // namespace zorv
