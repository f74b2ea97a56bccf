/*
 * Starts POSIX threads with configured attributes and lets other threads cancel them
 * cooperatively. `start` passes the object to `main`, which publishes it in a thread-local
 * pointer, so that the static functions can find the object of the calling thread. `cancel` sets a
 * flag under the mutex and wakes `sleep`; the running function has to notice the flag and return
 * by itself. Since `main` works on the object through a raw pointer, the object must outlive the
 * thread. The processor binding is separate and touches no Thread object.
 */
#include "base/foundation/thread.h"

#include <sched.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/mutex.h"
#include "base/foundation/properties.h"

using namespace zorv;

static LogCategory logger("util.thread");

namespace {

std::atomic<int> threadCount{0};
std::atomic<int> processors{1};
thread_local Thread* currentThread = nullptr;

// The pthread functions return their error code instead of setting errno, so it is passed in.
void check(int error) {
    if (error != 0) throwSystemError("OS call failed", error);
}

bool wantsRealTime() { return Props().getBool(PN::QUORAD_CLIENTS_THREADS_PRIORITY, false); }

class Attributes final {
public:
    Attributes() { check(pthread_attr_init(&m_attributes)); }
    ~Attributes() { pthread_attr_destroy(&m_attributes); }
    Attributes(const Attributes&) = delete;
    Attributes& operator=(const Attributes&) = delete;

    void setStackSize(int size) {
        if (size <= 0) return;
        // A size that the system refuses, such as one below its minimum, doesn't stop the start:
        // the attributes keep the default.
        if (pthread_attr_setstacksize(&m_attributes, size) == 0)
            LOG(logger, DEBUG, "Set the pthread stack size to %d", size);
        else
            LOG(logger, DEBUG, "Failed to set the thread stack size, using system default");
    }

    void setRealTime(bool realTime) {
        sched_param priority{};
        // SCHED_OTHER accepts only priority 0, while SCHED_FIFO has a range of its own.
        priority.sched_priority = realTime ? sched_get_priority_min(SCHED_FIFO) : 0;
        // Without PTHREAD_EXPLICIT_SCHED the new thread would take over its creator's scheduling
        // and ignore the policy and priority set below.
        check(pthread_attr_setinheritsched(
            &m_attributes, realTime ? PTHREAD_EXPLICIT_SCHED : PTHREAD_INHERIT_SCHED));
        check(pthread_attr_setschedpolicy(&m_attributes, realTime ? SCHED_FIFO : SCHED_OTHER));
        check(pthread_attr_setschedparam(&m_attributes, &priority));
    }

    const pthread_attr_t* get() const { return &m_attributes; }

private:
    pthread_attr_t m_attributes;
};

}  // namespace

Thread::Thread() { ++threadCount; }

Thread::~Thread() {
    if (m_joinable) stop();
    --threadCount;
}

void Thread::start(std::string name, std::function<void()> function) {
    m_name = std::move(name);
    m_function = std::move(function);
    // Read once, so that the attributes and the EPERM test below agree even if the property
    // changes meanwhile.
    const bool realTime = wantsRealTime();
    Attributes attributes;
    attributes.setStackSize(Props().getInt(PN::QUORAD_CLIENTS_THREADS_STACKSIZE, 0));
    attributes.setRealTime(realTime);
    int error = pthread_create(&m_thread, attributes.get(), main, this);
    // EPERM means that the process may not use real-time scheduling. Only then is a second attempt
    // made; other errors go straight to `check`.
    if (error == EPERM && realTime) {
        LOG(logger, WARN, "Real-time priority is not permitted, starting thread %s without it",
            m_name.c_str());
        attributes.setRealTime(false);
        error = pthread_create(&m_thread, attributes.get(), main, this);
    }
    check(error);
    // Set only after success, so the destructor never joins a thread that wasn't created.
    m_joinable = true;
}

void* Thread::main(void* thread) {
    currentThread = static_cast<Thread*>(thread);
    currentThread->m_function();
    currentThread = nullptr;
    return nullptr;
}

void Thread::join() {
    // Joining a pthread twice is undefined, so a repeated call must end here. The flag has no
    // lock: don't call `join` and `detach` concurrently on one object.
    if (!m_joinable) return;
    check(pthread_join(m_thread, nullptr));
    m_joinable = false;
}

void Thread::detach() {
    if (!m_joinable) return;
    check(pthread_detach(m_thread));
    m_joinable = false;
}

void Thread::cancel() {
    const std::lock_guard hold(m_mutex);
    // Changed under the mutex, so a sleeper can't test the flag and then miss the wake-up. It is
    // never reset: later sleeps of this thread end at once.
    m_cancelled = true;
    m_wake.notify_all();
}

bool Thread::isCancelled() const {
    const std::lock_guard hold(m_mutex);
    return m_cancelled;
}

void Thread::stop() {
    // This must come before the join, which would otherwise wait out any sleep in progress.
    cancel();
    join();
}

Thread* Thread::current() { return currentThread; }

bool Thread::sleep(std::chrono::nanoseconds length) {
    if (!currentThread) {
        std::this_thread::sleep_for(length);
        return true;
    }
    std::unique_lock held(currentThread->m_mutex);
    // The predicate handles spurious wake-ups and a cancel that came before the sleep. `wait_for`
    // returns its value, so true means cancelled and is negated.
    return !currentThread->m_wake.wait_for(held, length, [] { return currentThread->m_cancelled; });
}

void Thread::changePriority(int delta) {
    if (!wantsRealTime()) return;
    int policy;
    sched_param priority{};
    if (const int error = pthread_getschedparam(pthread_self(), &policy, &priority)) {
        LOG(logger, DEBUG, "Can't determine previous thread priority: %d", error);
        return;
    }
    priority.sched_priority += delta;
    const char* direction = delta > 0 ? "Increase" : "Decrease";
    // With priority 1 and a delta of 5, this asks for 6. On failure the thread keeps its old
    // priority.
    if (const int error = pthread_setschedparam(pthread_self(), SCHED_FIFO, &priority))
        LOG(logger, DEBUG, "%s thread priority failed: %d", direction, error);
    else
        LOG(logger, DEBUG, "%s thread priority to %d", direction, priority.sched_priority);
}

int Thread::count() { return threadCount; }

void SetMonoProcessor(bool mono) {
    const int online = static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN));
    processors = mono ? 1 : online;
    cpu_set_t allowed;
    CPU_ZERO(&allowed);
    // Without `mono` every bit of the set is on; the kernel ignores those of processors that don't
    // exist.
    for (int cpu = 0; cpu < (mono ? 1 : CPU_SETSIZE); ++cpu) CPU_SET(cpu, &allowed);
    if (sched_setaffinity(0, sizeof allowed, &allowed) != 0) {
        // Fetched first, because logging may change errno.
        const std::string reason = safeStrerror(errno);
        if (mono) {
            LOG(logger, ERROR, "Unable to bind to processor 0: %s\n", reason.c_str());
            LOG(logger, WARN, "Continuing without setting processor affinity");
            // The binding didn't happen, so the count must not stay at 1.
            processors = online;
        } else {
            LOG(logger, WARN, "Unable to release binding to processor: %s", reason.c_str());
        }
    }
    LOG(logger, DEBUG, "quorad will use %d CPU core(s)", processors.load());
}

int processorsInUse() { return processors; }
