#include "base/foundation/runqueue.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/mutex.h"
#include "base/foundation/thread.h"

using namespace std::chrono_literals;

namespace zorv {

static LogCategory logger("util.runqueue");

namespace {

// How long a full queue makes producers wait before it refuses their tasks. When the consumer
// hangs, the wait happens once; later producers are refused at once.
constexpr auto LONGEST_BACK_OFF = 49500ms;
constexpr auto THROTTLE_PAUSE = 10ms;

struct Queues {
    std::mutex mutex;
    std::map<std::string, std::shared_ptr<RunQueue>, std::less<>> byName;
};

Queues& gQueues() {
    static Queues& queues = *new Queues;
    return queues;
}

template <class Queue, class... Limit>
std::shared_ptr<Queue> findOrCreate(const char* kind, std::string_view name, bool create,
                                    Limit... limit) {
    std::shared_ptr<Queue> made;
    {
        Queues& queues = gQueues();
        const std::lock_guard hold(queues.mutex);
        const auto found = queues.byName.find(name);
        if (found != queues.byName.end()) return std::dynamic_pointer_cast<Queue>(found->second);
        if (!create) return nullptr;
        made = std::make_shared<Queue>(std::string(name), limit...);
        queues.byName.emplace(name, made);
    }
    LOG(logger, DEBUG, "Created new %s %s", kind, made->name().c_str());
    return made;
}

}  // namespace

RunQueue::RunQueue(std::string name, unsigned maximum, Noise noise)
    : m_name(std::move(name)), m_maximum(maximum), m_quiet(noise == Noise::quiet) {}

void RunQueue::post(TaskPtr task) {
    if (!m_quiet && dynamic_cast<RandomDelayQueueAble*>(task.get()))
        LOG(logger, DEBUG,
            "This RandomDelayQueueAble task (ID: %s) should post to TimeQueue, not RunQueue",
            std::string(task->getKey()).c_str());

    enqueue(std::move(task), {});
}

void RunQueue::enqueue(TaskPtr task, Clock::Monotonic start, std::chrono::seconds randomDelay) {
    // Destroyed only after the lock is released, since a task's destructor may run any code.
    TaskPtr replaced;
    std::unique_lock held(m_mutex);
    const bool fromConsumer = m_consumer == std::this_thread::get_id();
    if (isLimited() && !fromConsumer) waitForRoom(held);
    if (m_shuttingDown) throw EndOfFileException("Queue is shutting down");

    if (task->allowDeDup()) {
        const auto equal = findEqual(task->getKey());
        if (equal != m_tasks.end()) {
            if (equal->second.task->keepQueuedDuplicate(start)) return;
            replaced = take(equal);
        }
    }
    if (randomDelay != 0s) task->setDelay(start += randomDelay);
    const std::string key(task->getKey());
    const auto entry = m_tasks.emplace(start, Entry{std::move(task), key});
    if (!key.empty()) m_byKey.emplace(entry->second.key, entry);
    m_changed.notify_all();

    const bool slowDown = isLimited() && m_tasks.size() >= m_maximum / 2;
    if (slowDown) m_throttled = true;
    held.unlock();

    if (replaced && !m_quiet) LOG(logger, DEBUG, "removed duplicate request %s", key.c_str());
    if (randomDelay != 0s)
        LOG(logger, DEBUG, "Added random delay %ld seconds to the task (ID: %s)",
            long{randomDelay.count()}, key.c_str());
    if (slowDown && !fromConsumer) std::this_thread::sleep_for(THROTTLE_PAUSE);
}

void RunQueue::waitForRoom(std::unique_lock<std::mutex>& held) {
    if (m_tasks.size() < m_maximum) return;
    if (!m_backOff) m_backOff = Deadline::after(LONGEST_BACK_OFF);
    const Deadline deadline = *m_backOff;
    while (m_throttled && !m_shuttingDown && !deadline.hasPassed())
        waitForSignal(m_changed, held, deadline);
    if (m_tasks.size() < m_maximum || m_shuttingDown) return;

    const std::string text = "runqueue full " + std::to_string(m_tasks.size());
    held.unlock();
    if (m_quiet) throw std::out_of_range(text);
    throw BufferFullException(text);
}

RunQueue::Tasks::iterator RunQueue::findEqual(std::string_view key) {
    const auto [begin, end] = m_byKey.equal_range(key);
    const auto first = std::min_element(
        begin, end, [](auto& a, auto& b) { return a.second->first < b.second->first; });
    return first == end ? m_tasks.end() : first->second;
}

TaskPtr RunQueue::take(Tasks::iterator entry) {
    const auto [begin, end] = m_byKey.equal_range(entry->second.key);
    const auto indexed = std::find_if(begin, end, [&](auto& key) { return key.second == entry; });
    if (indexed != end) m_byKey.erase(indexed);
    TaskPtr task = std::move(entry->second.task);
    m_tasks.erase(entry);
    return task;
}

void RunQueue::runQueue(Deadline deadline) {
    const Clock::Monotonic end =
        deadline.isNever() ? Clock::Monotonic::max() : monotonicNow() + deadline.remaining();
    std::unique_lock held(m_mutex);
    m_consumer = std::this_thread::get_id();
    for (;;) {
        if (std::exchange(m_backOff, std::nullopt)) {
            held.unlock();
            LOG(logger, WARN,
                "%s queue is full.  You may need to increase the value of logger.queue.size in "
                "velmorix.conf.",
                m_name.c_str());
            held.lock();
        }
        if (m_throttled && m_tasks.size() <= m_maximum / 3) {
            m_throttled = false;
            m_changed.notify_all();
        }
        if (std::exchange(m_interrupted, false)) throw QueueInterrupted();

        const auto first = m_tasks.begin();
        const Clock::Monotonic now = monotonicNow();
        if (first != m_tasks.end() && first->first <= std::min(now, end)) {
            TaskPtr task = take(first);
            held.unlock();
            execute(task);
            task.reset();
            if (!finishesBacklog() && deadline.hasPassed()) return;
            held.lock();
        } else if (now >= end) {
            return;
        } else {
            const auto next = first == m_tasks.end() ? end : std::min(end, first->first);
            waitForSignal(m_changed, held, Deadline::after(next - now));
        }
    }
}

void RunQueue::execute(const TaskPtr& task) {
    try {
        task->run();
    } catch (const std::exception& e) {
        if (!m_quiet) LOG(logger, DEBUG, "unhandled exception %s", e.what());
    }
}

void RunQueue::interrupt() {
    const std::lock_guard hold(m_mutex);
    m_interrupted = true;
    m_changed.notify_all();
}

void RunQueue::shutdown(Thread& consumer) {
    {
        const std::lock_guard hold(m_mutex);
        m_shuttingDown = true;
    }
    interrupt();
    consumer.join();
    {
        const std::lock_guard hold(m_mutex);
        m_interrupted = false;
    }
    runQueue(Deadline::after(0s));
}

bool RunQueue::isShuttingDown() const {
    const std::lock_guard hold(m_mutex);
    return m_shuttingDown;
}

bool RunQueue::isEmpty() const {
    const std::lock_guard hold(m_mutex);
    return m_tasks.empty();
}

void RunQueue::removeLast() {
    TaskPtr removed;
    const std::lock_guard hold(m_mutex);
    if (!m_tasks.empty()) removed = take(std::prev(m_tasks.end()));
}

void TimeQueue::post(TaskPtr task) {
    task->setName(name() + ":" + std::string(task->getKey()));
    // Reads the configuration, so it comes before the queue's lock.
    const std::chrono::seconds randomDelay = task->computeRandomDelay();
    const Clock::Monotonic start = task->getDelay();
    enqueue(std::move(task), start, randomDelay);
}

void TimeQueue::execute(const TaskPtr& task) {
    const std::string tag = Logger::setThreadTag(task->getName().c_str());
    try {
        RunQueue::execute(task);
    } catch (...) {
        LOG(logger, DEBUG, "Timequeue::runQueue: got unknown exception");
    }
    Logger::setThreadTag(tag.empty() ? nullptr : tag.c_str());

    if (!task->isPeriodic()) return;
    try {
        task->reschedule();
        post(task);
    } catch (const EndOfFileException&) {
        // The queue ends, and its tasks with it.
    } catch (const std::exception& e) {
        LOG(logger, ERROR, "Timequeue::runQueue: (post periodic) %s", e.what());
    }
}

std::shared_ptr<RunQueue> getRunQueue(std::string_view name, bool create, unsigned maximum) {
    return findOrCreate<RunQueue>("RunQueue", name, create, maximum);
}

std::shared_ptr<TimeQueue> getTimeQueue(std::string_view name, bool create) {
    return findOrCreate<TimeQueue>("TimeQueue", name, create);
}

void delRunQueue(std::string_view name, Thread& consumer) {
    const std::string shown(name);
    Queues& queues = gQueues();
    std::unique_lock held(queues.mutex);
    const size_t count = queues.byName.size();
    auto removed = queues.byName.extract(shown);
    held.unlock();

    LOG(logger, DEBUG, "delRunQueue %s: start. gQueues Size=%lu.", shown.c_str(), count);
    if (removed.empty()) {
        LOG(logger, DEBUG, "delRunQueue %s: Not found.", shown.c_str());
        return;
    }
    LOG(logger, DEBUG, "delRunQueue %s: Removing from gQueues", shown.c_str());
    LOG(logger, DEBUG, "delRunQueue %s: Shutting down", shown.c_str());
    removed.mapped()->shutdown(consumer);
    LOG(logger, DEBUG, "delRunQueue %s: Deleting", shown.c_str());
}

bool postEvent(std::string key, std::chrono::seconds delay, std::function<void()> callback,
               bool deDup, bool periodic, std::string_view queue) {
    const auto found = getTimeQueue(queue);
    if (!found) return false;
    try {
        found->post(std::make_shared<TimedEvent>(std::move(key), delay, std::move(callback), deDup,
                                                 periodic));
        return true;
    } catch (const EndOfFileException&) {
        return false;
    } catch (const std::exception& e) {
        LOG(logger, ERROR, "postEvent: %s", e.what());
        return false;
    }
}

}  // namespace zorv
