// Recursive mutexes that come with a condition variable. Use std::mutex where you need neither
// recursion nor the condition.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "safe/deadline.h"

namespace zorv {

// Waits on `condition` until the deadline. Returns false when the deadline passed. The wait may
// also end spuriously, so test in a loop what you are waiting for.
inline bool waitForSignal(std::condition_variable& condition, std::unique_lock<std::mutex>& held,
                          Deadline deadline) {
    if (!deadline.isNever())
        return condition.wait_for(held, deadline.remaining()) == std::cv_status::no_timeout;
    condition.wait(held);
    return true;
}

class Mutex {
public:
    Mutex() = default;
    virtual ~Mutex() = default;
    Mutex(const Mutex&) = delete;
    Mutex& operator=(const Mutex&) = delete;

    virtual void lock();
    // Takes the mutex without waiting. Returns false when another thread holds it.
    virtual bool tryLock();
    void unlock();

    // Releases all holds of the calling thread, waits for a signal, and takes the holds again.
    // Returns false when the deadline passed. The caller must hold the mutex.
    bool wait(Deadline deadline = Deadline::never());
    void signalOne() { m_condition.notify_one(); }
    void signalAll() { m_condition.notify_all(); }

protected:
    // A relaxed load is enough: only the calling thread itself ever stores its id as the owner.
    bool isHeldByCaller() const {
        return m_owner.load(std::memory_order_relaxed) == std::this_thread::get_id();
    }

private:
    void setOwner(std::thread::id owner) { m_owner.store(owner, std::memory_order_relaxed); }

    std::mutex m_mutex;
    std::condition_variable m_condition;
    std::atomic<std::thread::id> m_owner;
    int m_holds = 0;
};

// A mutex for which at most `maximum` threads may wait at a time; 0 means no limit.
class MaxWaitMutex final : public Mutex {
public:
    explicit MaxWaitMutex(int maximum) : m_maximum(maximum) {}

    // Both throw TryAgainException when `maximum` threads are waiting already.
    void lock() override;
    bool tryLock() override;

private:
    class Place;

    const int m_maximum;
    std::atomic<int> m_waiters{0};
};

// Holds a mutex until the end of the scope.
class Lock final {
public:
    explicit Lock(Mutex& mutex) : m_mutex(mutex) { doLock(); }
    // Throws TryAgainException when another thread holds the mutex.
    Lock(Mutex& mutex, std::try_to_lock_t);
    ~Lock() { unLock(); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

    // Take and release the mutex within the scope. Each does nothing when the lock is in that state
    // already.
    void doLock();
    void unLock();

    bool wait(Deadline deadline = Deadline::never()) { return m_mutex.wait(deadline); }
    void signalOne() { m_mutex.signalOne(); }
    void signalAll() { m_mutex.signalAll(); }

private:
    Mutex& m_mutex;
    bool m_locked = false;
};

}  // namespace zorv
